#include "row_language/row_programs.h"
#include "host/api/interruption.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "host/api/missing.h"
#include "host/kernel/journal.h"
#include "tests/host/small_stack.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr double kLargest = std::numeric_limits<double>::max();

std::string LinesOf(const QJJournal& journal) {
  std::string all;
  for (const JournalLine& line : journal.Lines()) all += ToUtf8(line.text) + "\n";
  return all;
}

// A program whose numeric inputs are read from a row of doubles.
class Rows {
 public:
  using Result = RowProgram::Result;

  explicit Rows(std::string_view text, std::vector<TextView> inputs = {}, std::int64_t mostJumps = 1'000'000,
                const Transcoder& encoding = Utf8())
      : compiler(CreateCompiler({&encoding, &journal, mostJumps})), row(inputs.size()) {
    const std::size_t area = compiler->DeclareArray();
    for (std::size_t i = 0; i < inputs.size(); ++i) {
      compiler->BindNumeric(area, inputs[i], static_cast<std::int64_t>(8 * i))->isInput = true;
    }
    compiler->AddSource(Utf8().Decode(text));
    status = compiler->ParseProgram();
    if (status.Ok()) status = compiler->GenerateCode();
    if (status.Ok()) program = compiler->CreateProgram({&journal, [this] { return ++outputs < 100; }});
  }

  Result Run(std::vector<double> values = {}) {
    row = std::move(values);
    char* const areas[] = {reinterpret_cast<char*>(row.data())};
    return program->Run(areas);
  }

  double operator[](TextView name) const {
    const ProgramSymbol* symbol = compiler->FindSymbol(name);
    return symbol != nullptr && !symbol->isText ? program->Number(*symbol) : std::nan("");
  }
  std::string TextOf(TextView name) const {
    const ProgramSymbol* symbol = compiler->FindSymbol(name);
    return symbol != nullptr && symbol->isText ? std::string(program->GetString(*symbol)) : "no text";
  }

  static const Transcoder& Utf8() { return *CreateTranscoder(kUtf8); }

  Journal journal;
  std::unique_ptr<ProgramCompiler> compiler;
  std::unique_ptr<RowProgram> program;
  std::vector<double> row;
  Status status;
  int outputs = 0;
};

TEST(Programs, RangesOfNamesMayEndAtTheLargestNumber) {
  const Rows rows("length x2147483646-x2147483647 y2147483647-y2147483647 8;");
  ASSERT_TRUE(rows.status.Ok());
  EXPECT_EQ(rows.compiler->Symbols().size(), 3u);
}

TEST(Programs, RangesContainAtMostAMillionNames) {
  EXPECT_TRUE(Rows("length x1-x600000 8; drop x1-x300000;").status.Ok());
  EXPECT_EQ(Rows("length x1-x600000 8; drop x1-x600000;").status, ZOLT_E_PROGRAM_INVALID);
}

TEST(Programs, ShortTextsGenerateNoHugeCode) {
  std::string constants = "t = ''";
  for (int i = 0; i < 3000; ++i) constants += "||put(" + std::to_string(i) + ", F32767.)";
  EXPECT_EQ(Rows(constants).status, ZOLT_E_PROGRAM_FAILED);

  std::vector<Text> columns;
  for (int i = 1; i <= 2000; ++i) columns.push_back(U"x" + FromAscii(std::to_string(i)));
  std::string outputs = "array x{2000} x1-x2000; k = 1; x{k} = 1;";
  for (int i = 0; i < 2600; ++i) outputs += "output;";
  EXPECT_EQ(Rows(outputs, {columns.begin(), columns.end()}).status, ZOLT_E_PROGRAM_FAILED);
}

// As for column names, a dotless i is a separate letter, although both have the same upper case.
TEST(Programs, NamesOfColumnsAreDistinguished) {
  Rows rows("t = 10 * k\u0131sa + 'KISA 'n;", {U"kisa", U"k\u0131sa"});
  ASSERT_TRUE(rows.status.Ok());
  rows.Run({1, 2});
  EXPECT_EQ(rows[U"t"], 21);
}

TEST(Programs, AnyWordMayBeAName) {
  Rows rows(R"(
    array v{2} length or;
    'DT_my target'n_std = 2 * or;
    k = 1;
    n = v{k};
  )",
            {U"length", U"or"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_EQ(rows.Run({2, 3}), Rows::Result::Normal);
  EXPECT_EQ(rows[U"DT_my target_std"], 6);
  EXPECT_EQ(rows[U"n"], 2);
  for (const TextView name : {U"length", U"or"}) {
    EXPECT_TRUE(rows.compiler->FindSymbol(name)->isRead);
    EXPECT_FALSE(rows.compiler->FindSymbol(name)->isAssigned);
  }
  EXPECT_EQ(rows.compiler->FindSymbol(U"x"), nullptr);
}

TEST(Programs, ListsContainSignedLiterals) {
  Rows rows(
      "array b{4} _temporary_ ( -1.797693135E308 \n-5 .5 .);\n"
      "p = b{1}; q = b{2} - -2; r = b{3}; s = b{4};");
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  rows.Run();
  EXPECT_EQ(rows[U"p"], -kLargest);
  EXPECT_EQ(rows[U"q"], -3);
  EXPECT_EQ(rows[U"r"], 0.5);
  EXPECT_TRUE(IsMissing(rows[U"s"]));
}

constexpr std::string_view kTreeStart = R"(
  _node_id_ =  0;
  _new_id_  = -1;
  nextnode_7:
  if _node_id_ eq 0 then do;
     if (x ge 1 and x lt 5) then do; _new_id_ = 1; end;
     else do; _new_id_ = 2; end;
  end;
)";
constexpr std::string_view kTreeEnd = R"(
  if _new_id_ >= 0 then do;
     _node_id_ = _new_id_;
     goto nextnode_7;
  end;
  drop _node_id_; drop _new_id_;
)";

std::string Tree(int leaves) {
  std::string text(kTreeStart);
  for (int leaf = 1; leaf <= leaves; ++leaf) {
    const std::string id = std::to_string(leaf);
    text += "else if _node_id_ eq " + id + " then do; _leaf_id_ = " + id + "; _new_id_ = -1; end;\n";
  }
  return text.append(kTreeEnd);
}

void ExpectTree(const std::string& text) {
  Rows rows(text, {U"x"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  for (const auto& [x, leaf] : {std::pair{1.0, 1}, {5.0, 2}, {kMissing, 2}}) {
    EXPECT_EQ(rows.Run({x}), Rows::Result::Normal);
    EXPECT_EQ(rows[U"_leaf_id_"], leaf);
  }
  std::vector<Text> outputs;
  for (const ProgramSymbol* symbol : rows.compiler->Symbols()) {
    if (symbol->isAssigned && !symbol->isDropped) outputs.push_back(symbol->name);
  }
  EXPECT_THAT(outputs, ElementsAre(U"_leaf_id_"));
}

TEST(Programs, EvaluateTreesOfAnySize) {
  ExpectTree(Tree(2));
  RunOnSmallStack([] { ExpectTree(Tree(20000)); });
}

TEST(Programs, SumStatementsRetainTheirVariables) {
  Rows rows("n + 1; s + x; m = s + x;\nif x > 2 then f = 1;", {U"x"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  for (int pass = 0; pass < 2; ++pass) {
    rows.program->StartPass();
    const double expected[][5] = {
        {2, 1, 2, 4, kMissing}, {kMissing, 2, 2, kMissing, kMissing}, {5, 3, 7, 12, 1}};
    for (const auto& [x, n, s, m, f] : expected) {
      rows.Run({x});
      EXPECT_EQ(CompareNumbers(rows[U"n"], n), 0);
      EXPECT_EQ(CompareNumbers(rows[U"s"], s), 0);
      EXPECT_EQ(CompareNumbers(rows[U"m"], m), 0);
      EXPECT_EQ(CompareNumbers(rows[U"f"], f), 0);
    }
  }
}

// An update's changes of a column must not accumulate over the rows.
TEST(Programs, ColumnsAreNotRetained) {
  Rows rows("retain x y 5; x + 1; z = 1 + y;", {U"x", U"y"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_TRUE(rows.compiler->FindSymbol(U"x")->isRead);
  for (const auto& [x, y] : {std::pair{2.0, 3.0}, {7.0, 1.0}, {kMissing, 4.0}}) {
    rows.Run({x, y});
    const double sum = (IsMissing(x) ? 0 : x) + 1;
    EXPECT_EQ(rows.row[0], sum);
    EXPECT_EQ(rows[U"z"], 1 + y);
  }
}

TEST(Programs, ObjectiveMustBeTheirOwnNumericVariable) {
  Rows column("x = _objfnc_ + 1; if x > 5 then _objfnc_ = 0;", {U"_objfnc_", U"x"});
  ASSERT_TRUE(column.status.Ok()) << LinesOf(column.journal);
  column.Run({4, 0});
  EXPECT_THAT(column.row, ElementsAre(4, 5));
  Rows text("_objfnc_ = 'abc';");
  ASSERT_TRUE(text.status.Ok()) << LinesOf(text.journal);
  text.Run();
  EXPECT_EQ(text.TextOf(U"_objfnc_"), "abc");
}

TEST(Programs, TextsAreTruncatedAndCompared) {
  Rows rows(
      "length c $4; length d $6;\nc = 'abcdef'; d = 'ab';\n"
      "p = (c = 'abcd  '); q = ('New\nYork' = 'New York'); r = ('' = ' '); s = ('a' < 'B');\n"
      "t = 'Ann ' || 'x'; u = d || 'x';");
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  rows.Run();
  EXPECT_EQ(rows.TextOf(U"c"), "abcd");
  EXPECT_EQ(rows[U"p"], 1);
  EXPECT_EQ(rows[U"q"], 1);
  EXPECT_EQ(rows[U"r"], 1);
  EXPECT_EQ(rows[U"s"], 0);
  EXPECT_EQ(rows.TextOf(U"t"), "Ann x");
  EXPECT_EQ(rows.TextOf(U"u"), "abx");
}

// The length of a text is determined by all assignments, wherever they are. Texts that grow from their own
// old value get some extra space.
TEST(Programs, AllocateTextsForAllAssignments) {
  constexpr struct {
    const char* text;
    const char* expected;  // value of c
    int length;
  } kCases[] = {
      {"c = 'ab'; do i = 1 to 3; c = c || '-' || 'ab'; end;", "ab-ab-ab-ab", 1024},
      {"c = 'a'; if x > 0 then c = 'longer';", "longer", 6},
      {"c = 'a'; do i = 1 to 2; c = d; d = 'late'; end;", "late", 4},
      {"do i = 1 to 2; c = d; d = e; e = 'last'; end; c = e;", "last", 4},
      {"length c $3; do i = 1 to 3; c = trim(c) || 'xy'; end;", "xyx", 3},
      {"c = 'a'; d = 'b'; array t{2} c d; k = 1; t{k} = 'longer'; d = t{k} || '!';", "longer", 6},
      {"length d $3; array t{2} d c; c = 'longer than it';", "longer than it", 14},
      {"length d $3; array t{2} $4 d c; c = 'longer than it';", "long", 4},
  };
  for (const auto& [text, expected, length] : kCases) {
    Rows rows(text, {U"x"});
    ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
    rows.Run({1});
    EXPECT_EQ(rows.TextOf(U"c"), expected) << text;
    EXPECT_EQ(rows.compiler->FindSymbol(U"c")->length, length) << text;
  }
}

TEST(Programs, WriteNumbersAsTexts) {
  constexpr struct {
    double x;
    std::string_view cut, whole;
  } kCases[] = {
      {1'700'000'000'001, "1.7E12", "1700000000001"},
      {-122.41941551, "-122.4194155", "-122.41941551"},
      {0.1 + 0.2, "0.3", "0.3"},
      {1.0 / 3, "0.3333333333", "0.333333333333333"},
      {-0x1p53, "-9.007199E15", "-9007199254740992"},
      {kMissing, ".", ""},
      {MissingOfRank(2), ".A", ""},
  };
  for (const auto& [x, cut, whole] : kCases) {
    for (const bool cutsTexts : {true, false}) {
      const auto compiler = CreateCompiler({.encoding = &Rows::Utf8(), .cutsTexts = cutsTexts});
      char row[sizeof x + 3 * 24];
      std::memcpy(row, &x, sizeof x);
      const std::size_t area = compiler->DeclareArray();
      compiler->BindNumeric(area, U"x", 0)->isInput = true;
      compiler->BindString(area, U"c", sizeof x, 24);
      compiler->BindString(area, U"d", sizeof x + 24, 24);
      compiler->BindString(area, U"e", sizeof x + 48, 24);
      // In generated programs, formulas of tables have the same results as in the tables.
      compiler->AddSource(
          U"c = x; /*- Permanent Computed column e -*/ /*--- Model ---*/ e = x || ''; "
          U"/*-------------------------------------------*/ d = '<' || x || '>';");
      ASSERT_TRUE(compiler->ParseProgram().Ok());
      ASSERT_TRUE(compiler->GenerateCode().Ok());
      char* const areas[] = {row};
      ASSERT_EQ(compiler->CreateProgram()->Run(areas), Rows::Result::Normal);
      const std::string_view c = TrimRight(std::string_view(row + sizeof x, 24)),
                             d = TrimRight(std::string_view(row + sizeof x + 24, 24)),
                             e = TrimRight(std::string_view(row + sizeof x + 48, 24)),
                             expected = cutsTexts ? cut : whole;
      EXPECT_EQ(c, expected);
      EXPECT_EQ(d, '<' + std::string(expected) + '>');
      EXPECT_EQ(e, cut);
    }
  }
}

// Numbers are never truncated, and texts only if requested. In this case invalid numbers become missing.
TEST(Programs, FailWhenValuesDontFit) {
  struct Row {
    double x = 1'500'000;
    char code[2] = {'a', ' '}, street[6] = {'M', 'a', 'i', 'n', ' ', ' '};
  };
  constexpr struct {
    TextView text;
    bool failsWhenCut, failsOtherwise;
  } kCases[] = {
      {U"code = x;", true, true},
      {U"code = x / 100000;", false, false},
      {U"street = 'Old ' || street;", false, true},
      {U"street = 'A ' || street;", false, false},
      {U"street = put(street, $20.);", false, false},
      {U"length short $2; short = street;", false, false},
      {U"length short $2; short = x;", true, true},
      {U"c = 'a'; do i = 1 to 2000; c = c || 'a'; end;", false, true},
      {U"if x < 0 then code = x;", false, false},
      {U"array t{2} street code; i = 1; t{i} = 'Main 5';", false, false},
      {U"array t{2} street code; i = 2; t{i} = 'Main 5';", false, true},
      {U"array t{2} street code; i = 1; t{i} = x / 1000;", false, false},
      {U"array t{2} street code; i = 2; t{i} = x / 1000;", true, true},
      {U"length short $2; array t{2} short code; i = 1; t{i} = 'Main';", false, false},
      {U"length short $2; array t{2} short code; i = 2; t{i} = 'Main';", false, true},
      {U"x = code;", false, true},
      {U"x = upper(code);", false, true},
      {U"x = 2 * code + 1;", false, true},
      {U"x + code;", false, true},
      {U"street = street + 1;", false, true},
      {U"array t{2} street code; i = 2; t{i} = -code;", false, true},
      {U"street = x / 1000 + ' 12 ' + ' ';", false, false},
      {U"length z 8; array t{2} x z; i = 1; t{i} = code;", false, true},
      {U"x = ' 12 '; x = ' '; x = '.';", false, false},
      {U"x = (code = 3) + length(code);", false, false},
      {U"x = missing(code + 0) + (3 > 2 * code) + (not -code or x);", false, false},
      {U"street = substr('okbad', 1 + 2 * missing(code + 0), 3);", false, false},
      {U"x = missing(code + 0) + code;", false, true},
      {U"y = code * 2; if y then x = code;", false, false},
  };
  for (const bool cutsTexts : {false, true}) {
    for (const auto& [text, failsWhenCut, failsOtherwise] : kCases) {
      Journal journal;
      const auto compiler =
          CreateCompiler({.encoding = &Rows::Utf8(), .journal = &journal, .cutsTexts = cutsTexts});
      const std::size_t area = compiler->DeclareArray();
      compiler->BindNumeric(area, U"x", offsetof(Row, x))->isInput = true;
      compiler->BindString(area, U"code", offsetof(Row, code), sizeof(Row::code))->isInput = true;
      compiler->BindString(area, U"street", offsetof(Row, street), sizeof(Row::street))->isInput = true;
      compiler->AddSource(text);
      ASSERT_TRUE(compiler->ParseProgram().Ok()) << LinesOf(journal);
      ASSERT_TRUE(compiler->GenerateCode().Ok());
      const auto expected =
          (cutsTexts ? failsWhenCut : failsOtherwise) ? Rows::Result::Error : Rows::Result::Normal;
      for (const std::size_t count : {1, 100}) {
        std::vector<Row> rows(count);
        const ProgramArea areas[] = {{reinterpret_cast<char*>(rows.data()), sizeof(Row)}};
        const auto program = compiler->CreateProgram({&journal, {}});
        EXPECT_EQ(program->RunRows(areas, count), expected) << ToUtf8(text) << cutsTexts;
        const std::string lines = LinesOf(journal);
        const bool isExplained = lines.find("doesn't fit into ") != lines.npos ||
                                 lines.find("can't be stored in ") != lines.npos ||
                                 lines.find("use \"||\"") != lines.npos;
        EXPECT_EQ(isExplained, expected == Rows::Result::Error) << lines;
      }
    }
  }
}

TEST(Programs, ElementsOutsideTheBoundsAreMissing) {
  const std::string text = "array t{3} _temporary_ (10 20 30);\ni = 2.9; p = t{i}; q = t{-1}; r = t{.};";
  Rows rows(text);
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_EQ(rows.Run(), Rows::Result::Normal);
  EXPECT_EQ(rows.Run(), Rows::Result::Normal);
  EXPECT_EQ(rows[U"p"], 20);
  EXPECT_TRUE(IsMissing(rows[U"q"]));
  EXPECT_TRUE(IsMissing(rows[U"r"]));
  ASSERT_EQ(rows.journal.Lines().size(), 1u);
  EXPECT_EQ(rows.journal.Lines()[0].level, StatusLevel::Warning);
  EXPECT_EQ(Rows(text + "t{4} = 1;").Run(), Rows::Result::Error);
}

TEST(Programs, LineBreaksEndStatementsAndJumpsLeaveBlocks) {
  Rows rows(R"(r = x + 1
    /*- next column -*/
    do i = 1 to 3;
       if i = x then do; goto done; end;
       r + 10;
       done:;
    end;)",
            {U"x"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  rows.Run({2});
  EXPECT_EQ(rows[U"r"], 23);
  EXPECT_EQ(rows[U"i"], 4);
  rows.Run({kMissing});
  EXPECT_EQ(rows[U"r"], 30);

  const Rows oneLine("r = x + 1 do i = 1 to 3; end;", {U"x"});
  EXPECT_EQ(oneLine.status, ZOLT_E_PROGRAM_INVALID);
  EXPECT_THAT(LinesOf(oneLine.journal), HasSubstr("Line 1, column 11"));
}

TEST(Programs, WriteResultsToTheirFields) {
  const auto compiler = CreateCompiler({&Rows::Utf8()});
  const std::size_t area = compiler->DeclareArray();
  compiler->BindString(area, U"name", 0, 6);
  compiler->BindNumeric(area, U"x", 6);
  compiler->AddSource(
      U"name = substr(name, 2); array v{2} x y; i = 1; v{i} = x + 1; total + x; length s $3;");
  ASSERT_TRUE(compiler->ParseProgram().Ok());
  compiler->BindNumeric(area, U"total", 14);
  compiler->BindString(area, U"s", 22, 3);
  ASSERT_TRUE(compiler->GenerateCode().Ok());
  const auto program = compiler->CreateProgram();
  std::string row = "Zo\u00eb x" + std::string(19, '?');
  char* const areas[] = {row.data()};
  const double one = 1;
  std::memcpy(&row[6], &one, sizeof one);
  for (const double total : {2.0, 5.0}) {
    EXPECT_EQ(program->Run(areas), RowProgram::Result::Normal);
    double x = 0, sum = 0;
    std::memcpy(&x, &row[6], sizeof x);
    std::memcpy(&sum, &row[14], sizeof sum);
    EXPECT_EQ(x, total == 2 ? 2 : 3);
    EXPECT_EQ(sum, total);  // although the field had the value of another row
    std::memset(&row[14], 0, sizeof sum);
  }
  EXPECT_EQ(row.substr(0, 6), "\u00eb x  ");
  EXPECT_EQ(row.substr(22), "???");  // never assigned
}

// Results of loops must be in the row when the run ends, in whatever way, and no other bytes may change.
TEST(Programs, LoopsLeaveTheirResultsInTheRow) {
  Rows rows("do i = 1 to x; y = y + i; if i = 3 then delete; if i = 2 then output; end;", {U"x", U"y"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  for (const auto& [x, y] : {std::pair{0.0, 10.0}, {2.0, 13.0}, {5.0, 16.0}}) {
    EXPECT_EQ(rows.Run({x, 10}), x > 3 ? Rows::Result::Delete : Rows::Result::Normal);
    EXPECT_EQ(rows.row[1], y);
  }
}

TEST(Programs, ReturnEndsOnlyItsOwnText) {
  const auto compiler = CreateCompiler({&Rows::Utf8()});
  compiler->AddFormula(U"a = 1; return; a = 2", std::array{Text(U"a")});
  compiler->AddFormula(U"b = a + 1", std::array{Text(U"b")});
  ASSERT_TRUE(compiler->ParseProgram().Ok());
  ASSERT_TRUE(compiler->GenerateCode().Ok());
  const auto program = compiler->CreateProgram();
  EXPECT_EQ(program->Run({}), RowProgram::Result::Normal);
  EXPECT_EQ(program->Number(*compiler->FindSymbol(U"b")), 2);
}

TEST(Programs, OutputDeleteAndPutReachTheCaller) {
  Rows rows("if x = 1 then delete; do i = 1 to x; output; end; put 'x is ' x i;", {U"x"});
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_TRUE(rows.compiler->HasOutputStatement());
  EXPECT_EQ(rows.Run({1}), Rows::Result::Delete);
  EXPECT_EQ(rows.outputs, 0);
  EXPECT_EQ(rows.Run({3}), Rows::Result::Normal);
  EXPECT_EQ(rows.outputs, 3);
  EXPECT_EQ(LinesOf(rows.journal), "x is 3 4\n");
  EXPECT_EQ(rows.Run({1000}), Rows::Result::Error);  // refused by the caller
}

TEST(Programs, AutomaticVariablesBelongToTheCaller) {
  Rows rows("if __first_in_partition then n = 0; n = n + 1; __zolt_output = __LAST_IN_PARTITION; retain n;");
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_EQ(rows.compiler->FindSymbol(U"__rankid"), nullptr);
  EXPECT_TRUE(rows.compiler->FindSymbol(U"__first_in_partition")->isSpecial);
  double& first = rows.program->Number(*rows.compiler->FindSymbol(U"__first_in_partition"));
  double& last = rows.program->Number(*rows.compiler->FindSymbol(U"__last_in_partition"));
  first = 1, last = 0;
  rows.Run();
  first = 0, last = 1;
  rows.Run();
  EXPECT_EQ(rows[U"n"], 2);
  EXPECT_EQ(rows[U"__zolt_output"], 1);
  EXPECT_EQ(first, 0);

  Rows thread("x = __threadid;", {U"x"});
  thread.program->Number(*thread.compiler->FindSymbol(U"__threadid")) = 5;
  double values[2] = {};
  const ProgramArea area{reinterpret_cast<char*>(values), sizeof(double)};
  EXPECT_EQ(thread.program->RunRows({&area, 1}, 2), Rows::Result::Normal);
  EXPECT_THAT(values, ElementsAre(5, 5));
}

TEST(Programs, CountTheCharactersOfLongTexts) {
  Rows rows(R"(
    t = 'twenty-four plain bytes, then éè and again many plain ones: end';
    n = length(t); i = index(t, 'end'); j = index(t, 'plain'); u = substr(t, 31, 5); v = substr(t, 9, 10);
  )");
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  rows.Run();
  EXPECT_EQ(rows[U"n"], 63);
  EXPECT_EQ(rows[U"i"], 61);
  EXPECT_EQ(rows[U"j"], 13);
  EXPECT_EQ(rows.TextOf(U"u"), "éè an");
  EXPECT_EQ(rows.TextOf(U"v"), "our plain");
}

TEST(Programs, RefuseTextsThatTheTableCannotEncode) {
  const auto compile = [](std::string_view text) {
    const Rows rows(text, {}, 1000, *CreateTranscoder(kWindows1252));
    return rows.status.Ok() ? "" : LinesOf(rows.journal);
  };
  for (const std::string_view text :
       {"t = 'Ж';", "t = 'a' || upper('Ж');", "retain t 'Ж';", "array t{2} $ _temporary_ ('a' 'Ж');"}) {
    EXPECT_THAT(compile(text), testing::HasSubstr("\"Ж\" has characters that the encoding of the table"))
        << text;
  }
  EXPECT_EQ(compile("t = 'É'; n = t = 'Ж'; m = index(t, 'Ж'); if t in ('Ж' 'a') then t = 'b'; put 'Ж';"), "");
}

// Some rows leave a loop immediately, others run for long or exceed the limit.
TEST(Programs, LoopsHaveTheSameResultsInBatches) {
  constexpr std::string_view kPrograms[] = {
      "s = 0; do i = 1 to x; s = s + i * x; if mod(i, 3) = 1 then s = s - 1; end; x = s;",
      "n = 0; do while (x > 1); if mod(x, 2) = 0 then x = x / 2; else x = 3 * x + 1; n = n + 1; end; x = n;",
      "s = 0; do i = 1 to mod(x, 5); do j = i to mod(x, 7); s = s + i * j; end; end; if s > 9 then x = s;",
      "if x = 300 then do i = 1 to 90000; x = x + 1; end; else do i = 1 to 3; x = x * 2; end; x = x + 0.5;",
      "do i = 1 to 70000 + x; k = k + 1; end; x = i;",
      "do i = x to 5 by -2; s = sum(s, 1 / i); end; x = s;",
      "if mod(x, 5) = 1 then x = .; do i = 1 to x; n = sum(n, 1); end; x = n;",
      "y = x - 300; do i = 1 to 12; y = y * 1e30 - x; end; x = y;",
      "if mod(x, 3) = 1 then delete; do while (x > 100); x = x / 3; end; if x > 50 then delete; x = x + 1;"};
  for (const std::string_view text : kPrograms) {
    std::vector<double> expected, values;
    for (int i = 0; i < 600; ++i) values.push_back(i);
    Rows single(text, {U"x"}), many(text, {U"x"});
    ASSERT_TRUE(single.status.Ok()) << LinesOf(single.journal);
    std::vector<std::size_t> deleted;
    for (std::size_t i = 0; i < values.size(); ++i) {
      const auto result = single.Run({values[i]});
      ASSERT_NE(result, Rows::Result::Error);
      if (result == Rows::Result::Delete) deleted.push_back(i);
      expected.push_back(single.row[0]);
    }
    const ProgramArea area{reinterpret_cast<char*>(values.data()), sizeof(double)};
    EXPECT_EQ(many.program->RunRows({&area, 1}, values.size()), Rows::Result::Normal);
    EXPECT_THAT(many.program->DeletedRows(), testing::ElementsAreArray(deleted)) << text;
    EXPECT_EQ(std::memcmp(values.data(), expected.data(), values.size() * sizeof(double)), 0) << text;
  }
  for (const double rounds : {1000, 1001}) {
    Rows rows("back: n = sum(n, 1); if n <= x then goto back;", {U"x"}, 1000);
    ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
    std::vector<double> values(300, 5);
    values[200] = rounds;
    const ProgramArea area{reinterpret_cast<char*>(values.data()), sizeof(double)};
    EXPECT_EQ(rows.program->RunRows({&area, 1}, values.size()),
              rounds > 1000 ? Rows::Result::Error : Rows::Result::Normal);
  }
}

// Rows can run in any order if they don't read values that earlier rows have left.
TEST(Programs, DetectDependenciesBetweenRows) {
  constexpr std::string_view kArray = "array t{3} _temporary_; ";
  constexpr std::pair<std::string_view, bool> kPrograms[] = {
      {"n + x;", true},
      {"n = 0; n + x;", false},
      {"if x > 1 then n = 0; n + x;", true},
      {"if x > 1 then n = 0; else n = 1; n + x;", false},
      {"n = 0; do i = 1 to 3; if i = x then goto out; n + i; end; out: y = n;", false},
      {"do i = 1 to 3; n = 0; end; n + x;", false},
      {"do i = 3 to 1; n = 0; end; n + x;", true},
      {"do i = 1 to x; n = 0; end; n + x;", true},
      {"if x then goto on; n = 0; on: n + x;", true},
      {"back: if x then goto on; n = 0; on: n + x; if n < 9 then goto back;", true},
      {"retain few 5; y = x > few;", false},
      {"length s $4; retain s; if x > 2 then s = 'a'; y = s = 'a';", true},
      {"length s $4; retain s; s = 'b'; if x > 2 then s = 'a'; y = s = 'a';", false},
      {"array t{3} _temporary_ (1 2 3); y = t{x};", false},
      {"array t{3} _temporary_ (1 2 3); y = t{x}; t{2} = y;", true},
      {"@ do i = 1 to 3; t{i} = x; end; y = t{x};", false},
      {"@ do i = 1 to 2; t{i} = x; end; y = t{x};", true},
      {"@ do i = 1 to 2; t{i} = x; end; t{3} = 0; y = t{x};", false},
      {"@ do i = 1 to 3; if x > i then t{i} = x; end; y = t{x};", true},
      {"@ do i = 1 to 3; t{i} = x; i = i + 1; end; y = t{x};", true},
      {"@ do i = 1 to 3; if t{2} then y = 1; t{i} = x; end;", true},
      {"@ t{x} = 1; y = t{x};", true}};
  for (auto [text, hasOrder] : kPrograms) {
    const std::string all =
        text[0] == '@' ? std::string(kArray) + std::string(text.substr(1)) : std::string(text);
    const Rows rows(all, {U"x"});
    ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
    EXPECT_EQ(rows.compiler->NeedsRowOrder(), hasOrder) << text;
    EXPECT_EQ(rows.compiler->CarriesValues(), hasOrder) << text;
  }
  const Rows ofCaller("x = __threadid;", {U"x"});
  EXPECT_TRUE(ofCaller.compiler->NeedsRowOrder());
  EXPECT_FALSE(ofCaller.compiler->CarriesValues());
}

// Generates programs from all statements that can run for many rows at once. Each seed gives another program.
class RandomProgram {
 public:
  explicit RandomProgram(std::uint32_t seed) : state(seed) {}

  std::string Write() {
    std::string text = "array v{3} a b c; array w{4} _temporary_ (2 -1 . 0.5); length u $7;\n";
    // Some programs reset the values of earlier rows, others continue with them.
    text += "array q{3} _temporary_; " +
            Any({"do k = 1 to 3; q{k} = y; end;", "q{1} = 1; q{3} = .; q{2} = x;", "q{2} = 1;"});
    text += Any({"r = 0;\n", "r = x;\n", "if x then r = 5;\n"});
    for (int i = 0; i < 4; ++i) text += Statement(3);
    return text + "done: a = sum(a, n); s = u;";
  }

 private:
  std::size_t Any(std::size_t count) { return state() % count; }
  std::string Any(std::initializer_list<const char*> texts) { return texts.begin()[Any(texts.size())]; }

  std::string Number(int depth) {
    if (depth == 0 || Any(4) == 0) {
      return Any({"x", "y", "a", "b", "c", "n", "m", "i", "j", "k", "r", "q{2}", "1", "2", "0.1", "1e300",
                  ".", ".B"});
    }
    const auto inner = [&] { return Number(depth - 1); };
    switch (Any(9)) {
      case 0: return "v{" + Any({"i", "j", "1 + mod(abs(int(x)), 3)", "2"}) + '}';
      case 1: return Any({"w{", "w{", "q{"}) + Any({"i", "j", "k", "x", "3"}) + '}';
      case 2: return Any({"min", "max", "sum", "mod", "round"}) + '(' + inner() + ", " + inner() + ')';
      case 3: return Any({"abs", "int", "sqrt", "missing", "-", "not "}) + '(' + inner() + ')';
      case 4: return '(' + Condition(depth - 1) + ')';
      case 5: return Any({"length(", "index('abacus', "}) + TextOf(depth - 1) + ')';
      default: return '(' + inner() + Any({" + ", " - ", " * ", " / "}) + inner() + ')';
    }
  }
  std::string Condition(int depth) {
    if (depth > 0 && Any(3) == 0) return Condition(depth - 1) + Any({" and ", " or "}) + Condition(depth - 1);
    if (Any(4) == 0) return TextOf(depth) + Any({" = ", " < ", " ne "}) + TextOf(depth);
    const std::string left = Number(depth);
    return left + Any({" < ", " <= ", " = ", " ne ", " > ", " >= "}) +
           Any({"x", "y", "2", "n", "0", "50", "."});
  }
  std::string TextOf(int depth) {
    if (depth == 0 || Any(3) == 0) return Any({"s", "t", "u", "'a'", "'cab '", "''"});
    const std::string inner = TextOf(depth - 1);
    switch (Any(4)) {
      case 0: return "substr(" + inner + ", " + Number(0) + ", 2)";
      case 1: return Any({"trim(", "upper(", "left("}) + inner + ')';
      default: return '(' + inner + " || " + TextOf(depth - 1) + ')';
    }
  }

  std::string Body(int depth) {
    std::string text = "do; ";
    for (std::size_t i = Any(3) + 1; i > 0; --i) text += Statement(depth - 1);
    return text + "end;\n";
  }
  std::string Statement(int depth) {
    switch (depth == 0 ? Any(4) : Any(11)) {
      case 0: return Any({"s", "u", "t"}) + " = " + TextOf(2) + ";\n";
      case 1: return "v{" + Any({"i", "1 + mod(abs(int(y)), 3)", "3", "1", "2"}) + "} = " + Number(2) + ";\n";
      case 2: return Any({"r", "r", "q{2}", "q{1 + mod(abs(int(x)), 3)}"}) + " + " + Number(2) + ";\n";
      case 4: return "if " + Condition(1) + " then " + Body(depth);
      case 5: return "if " + Condition(1) + " then " + Body(depth) + "else " + Body(depth);
      case 6:
        return "if " + Condition(0) + " and x > 70 then " + Any({"delete", "goto done", "return"}) + ";\n";
      case 7: {
        const std::string counter = Any({"i", "j"});
        return "do " + counter + " = " + Any({"1", "1", "0", "x"}) + " to " +
               Any({"3", "3", "2.5", "mod(y, 6)"}) + "; " + Body(depth) + "end;\n";
      }
      case 8: return "k = 0; do while (k < 4 and " + Condition(0) + "); k = k + 1; " + Body(depth) + "end;\n";
      case 9:
        return "select (" + Any({"x", "n", "int(y)"}) + "); when (1, 2) " + Body(depth) + "when (3) " +
               Body(depth) + "otherwise; end;\n";
      default: return Any({"a", "b", "c", "n", "m", "n", "m"}) + " = " + Number(3) + ";\n";
    }
  }

  std::mt19937 state;
};

TEST(Programs, HaveTheSameResultsInBatches) {
  struct Row {
    double x, y, a, b, c;
    char s[5], t[3];
  };
  const std::vector<Row> rows = [] {
    std::vector<Row> made;
    for (int i = 0; i < 300; ++i) {
      const double y = i % 11 == 0 ? MissingOfRank(i % 28) : i * 37 % 100 / 8.;
      made.push_back(
          {i % 101 - 5., y, 1, 0, -3, {"abcA "[i % 5], ' ', 'b', ' ', ' '}, {'c', "a b"[i % 3], ' '}});
    }
    return made;
  }();
  int together = 0;
  for (std::uint32_t seed = 0; seed < 1500; ++seed) {
    const std::string text = RandomProgram(seed).Write();
    Journal journal;
    const auto compiler = CreateCompiler({&Rows::Utf8(), &journal, 10'000});
    const std::size_t area = compiler->DeclareArray();
    for (const auto& [name, offset] : {std::pair{U"x", offsetof(Row, x)},
                                       {U"y", offsetof(Row, y)},
                                       {U"a", offsetof(Row, a)},
                                       {U"b", offsetof(Row, b)},
                                       {U"c", offsetof(Row, c)}}) {
      compiler->BindNumeric(area, name, static_cast<std::int64_t>(offset));
    }
    compiler->BindString(area, U"s", offsetof(Row, s), sizeof(Row::s));
    compiler->BindString(area, U"t", offsetof(Row, t), sizeof(Row::t));
    compiler->AddSource(Rows::Utf8().Decode(text));
    ASSERT_TRUE(compiler->ParseProgram().Ok()) << text << LinesOf(journal);
    ASSERT_TRUE(compiler->GenerateCode().Ok()) << text;
    together += !compiler->NeedsRowOrder();

    std::vector<Row> each = rows, all = rows;
    std::vector<std::size_t> deleted;
    bool hasFailed = false;
    const auto single = compiler->CreateProgram(), many = compiler->CreateProgram();
    for (std::size_t i = 0; i < each.size() && !hasFailed; ++i) {
      char* const areas[] = {reinterpret_cast<char*>(&each[i])};
      const RowProgram::Result result = single->Run(areas);
      if (result == RowProgram::Result::Delete) deleted.push_back(i);
      hasFailed = result == RowProgram::Result::Error;
    }
    const ProgramArea areas[] = {{reinterpret_cast<char*>(all.data()), sizeof(Row)}};
    const RowProgram::Result result = many->RunRows(areas, all.size());
    ASSERT_EQ(result == RowProgram::Result::Error, hasFailed) << text;
    if (hasFailed) continue;
    ASSERT_THAT(many->DeletedRows(), testing::ElementsAreArray(deleted)) << text;
    for (std::size_t i = 0; i < all.size(); ++i) {
      ASSERT_EQ(std::memcmp(&each[i], &all[i], sizeof(Row)), 0) << "row " << i << " of\n" << text;
    }
  }
  EXPECT_GT(together, 500);
}

TEST(Programs, EndlessLoopsAreStopped) {
  Rows rows("if x then do while (1); n + 1; end;", {U"x"}, 1000);
  ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
  EXPECT_EQ(rows.Run({0}), Rows::Result::Normal);
  EXPECT_EQ(rows.Run({1}), Rows::Result::Error);
  EXPECT_EQ(rows.Run({0}), Rows::Result::Error);
  EXPECT_THAT(LinesOf(rows.journal), HasSubstr("endless loop"));
  EXPECT_EQ(Rows("back: goto back;", {}, 1000).Run(), Rows::Result::Error);
  // Few iterations take long if they process texts.
  const std::string longText = "length t $32000; t = 'x'; do i = 1 to 15; t = trim(t) || t; end; ";
  EXPECT_EQ(Rows(longText + "do i = 1 to 10; u = upper(t); end;").Run(), Rows::Result::Normal);
  EXPECT_EQ(Rows(longText + "do i = 1 to 20000; u = upper(t); end;").Run(), Rows::Result::Error);
}

TEST(Programs, LongLoopsCanBeInterrupted) {
  std::string sum = "i";
  for (int i = 0; i < 1000; ++i) sum += " + i";
  for (const std::string& loop : {std::string("do i = 1 to 900000;"), "do i = 1 to 900; n = " + sum + ";"}) {
    Rows rows(loop + " end;");
    ASSERT_TRUE(rows.status.Ok()) << LinesOf(rows.journal);
    int asked = 0;
    const Interruption interruption([&](std::size_t) { return ++asked == 3 ? ZOLT_E_TIMEOUT : Status(); });
    EXPECT_THROW(rows.Run(), Interrupted);
    EXPECT_EQ(asked, 3);
    EXPECT_EQ(rows.Run(), Rows::Result::Normal);
    EXPECT_GT(asked, 6);
    EXPECT_EQ(LinesOf(rows.journal), "");
  }
}

TEST(Programs, LookUpRowsOfLinkedTables) {
  struct Item {
    char code[4];
    char unused[4];
    double year, price;
  };
  const Item items[] = {{{'a', ' ', ' ', ' '}, {}, 1, 10},
                        {{'b', ' ', ' ', ' '}, {}, 1, 20},
                        {{'a', ' ', ' ', ' '}, {}, 2, 30},
                        {{'a', ' ', ' ', ' '}, {}, 1, 40}};
  LinkedTable prices{U"PRICES", sizeof(Item), {}, {}};
  prices.columns = {{U"code", true, 0, 4}, {U"year", false, 8, 8}, {U"price", false, 16, 8}};
  prices.chunks = {{reinterpret_cast<const char*>(items), 3}, {reinterpret_cast<const char*>(items + 3), 1}};
  const auto compiler = CreateCompiler({&Rows::Utf8()});
  compiler->AttachLinkedTable(prices);
  compiler->AddSource(
      U"c = 'a'; p = lookup('prices', 'price', 'code', c || '  ');\n"
      U"q = lookup('PRICES', 'price', 'code', c, 'year', 2); r = lookup('prices', 'price', 'year', 3);\n"
      U"s = lookup('prices', 'code', 'price', 20);");
  ASSERT_TRUE(compiler->ParseProgram().Ok());
  ASSERT_TRUE(compiler->GenerateCode().Ok());
  const auto program = compiler->CreateProgram();
  program->Run({});
  EXPECT_EQ(program->Number(*compiler->FindSymbol(U"p")), 10);
  EXPECT_EQ(program->Number(*compiler->FindSymbol(U"q")), 30);
  EXPECT_TRUE(IsMissing(program->Number(*compiler->FindSymbol(U"r"))));
  EXPECT_EQ(program->GetString(*compiler->FindSymbol(U"s")), "b");
}

TEST(Programs, InvalidTextsAreRefusedWithTheirPosition) {
  const std::pair<const char*, const char*> texts[] = {
      {"x = 1;\n y = ;", "Line 2, column 6: expected a value at \";\"."},
      {"y = 1 2.50;", "Line 1, column 7: expected \";\" at \"2.50\"."},
      {"goto nowhere;", "Line 1, column 6: no label \"nowhere\" can be reached from here."},
      {"do; inside:; end; goto inside;", "Line 1, column 24: no label"},
      {"if x then do; y = 1;", "missing \"end\" of a block"},
      {"end;", "\"end\" without a block"},
      {"else y = 1;", "expected \"=\""},
      {"y = t{1};", "\"t\" isn't an array"},
      {"y = f(1);", "unknown function at \"f\""},
      {"y = put(x, nosuch8.);", "unknown format"},
      {"array t{2} a; t{1} = 1;", "expected a name for each element of the array"},
      {"array t{2} a b; a = 1; b = 'x'; y = t{a};", "both numbers and texts"},
      {"array t{99999999999} _temporary_;", "Line 1, column 9: invalid number of elements"},
      {"select (x); y = 1; end;", "expected \"when\""},
      {"y = lookup('T', 'a', 'b', 1);",
       "Line 1, column 12: lookup() can't read table \"T\": name it with the option --lookup"},
      {"y = log(1, 2);", "Line 1, column 5: log() requires 1 argument, not 2"},
      {"if x > 2 then size = 1; else size = 'small';",
       "Line 1, column 37: \"size\" is assigned a number elsewhere, but a text here"},
  };
  for (const auto& [text, message] : texts) {
    const Rows rows(text);
    EXPECT_EQ(rows.status, ZOLT_E_PROGRAM_INVALID) << text;
    EXPECT_THAT(LinesOf(rows.journal), HasSubstr(message)) << text;
  }
}

TEST(Programs, UnassignedNamesCauseWarnings) {
  const Rows rows("y = a;\nb = c; retain c 1;");
  EXPECT_TRUE(rows.status.Ok());
  ASSERT_EQ(rows.journal.Lines().size(), 1u);
  EXPECT_EQ(rows.journal.Lines()[0].level, StatusLevel::Warning);
  EXPECT_EQ(LinesOf(rows.journal), "Line 1, column 5: \"a\" is never assigned a value.\n");
}

// Integers take a separate code path.
TEST(Programs, KeepTheUnitsOfTheirInputs) {
  const struct {
    TextView program;
    TextView source;  // for x; none if it is a plain number
  } cases[] = {
      {U"x = day + 1;", U"day"},
      {U"x = 7 + floor(due) - n;", U"due"},
      {U"x = due - day;", U""},
      {U"x = n - day;", U""},
      {U"x = day * 2;", U""},
      {U"x = year(day);", U""},
      {U"x = max(day, due, .);", U"day"},
      {U"x = max(20000, min(due, n));", U""},
      {U"x = day - 20000;", U"day"},
      {U"x = day - int(20000);", U""},
      {U"x = max(20000, min(due, 21000));", U"due"},
      {U"x = max(day, second);", U""},
      {U"x = second; if n then x = .;", U"second"},
      {U"if n then x = due; else x = 0;", U""},
      {U"retain x 0; x = due;", U""},
      {U"y = day; do i = 1 to n; y = y + 1; x = y; end;", U"day"},
      {U"do i = 1 to n; x = y; y = day; if i > 5 then y = i; end;", U""},
      {U"array all{2} x n2; all{n} = day; x = day;", U""},
      {U"x = max(day * 86400, second);", U"second"},
      {U"x = day - floor(second / 86400);", U""},
      {U"x = second - 24 * 3600 * day;", U""},
      {U"retain before x; gap = day - before; before = day; x = max(x, gap);", U""},
      {U"retain a b c d e x; x = e; e = d; d = c; c = b; b = a; a = due;", U"due"},
      {U"y = second; n2 = y; y = due; x = y + 1;", U"due"},
  };
  for (const auto& [text, source] : cases) {
    const auto compiler = CreateCompiler({.encoding = &Rows::Utf8()});
    const std::size_t area = compiler->DeclareArray();
    compiler->BindNumeric(area, U"n", 0);
    const auto bind = [&](TextView name, std::int64_t offset, DateKind kind) {
      ProgramSymbol* const symbol = compiler->BindNumeric(area, name, offset);
      symbol->unit = {kind, symbol};
    };
    bind(U"day", 8, DateKind::Dates);
    bind(U"due", 16, DateKind::Dates);
    bind(U"second", 24, DateKind::DateTimes);
    compiler->AddSource(text);
    ASSERT_TRUE(compiler->ParseProgram().Ok()) << ToUtf8(text);
    const auto* const found = static_cast<const ProgramSymbol*>(compiler->FindSymbol(U"x")->unit.column);
    EXPECT_EQ(found ? TextView(found->name) : TextView(), source) << ToUtf8(text);
  }
}

TEST(Programs, RemaindersAreExact) {
  Rows rows("r = mod(x, y);", {U"x", U"y"});
  ASSERT_TRUE(rows.status.Ok());
  const double numbers[] = {0,       -7,  3,     2.5,    0.1,      1e15 + 3, 0x1p52 - 1, 0x1p53 + 2,
                            -0x1p52, -10, 1e300, 1e-300, 4e15 - 1, 17,       HUGE_VAL,   kMissing};
  for (const double x : numbers) {
    for (const double y : numbers) {
      rows.Run({x, y});
      const double rest = std::fmod(x, y);
      EXPECT_EQ(CompareNumbers(rows[U"r"], std::isnan(rest) ? kMissing : rest), 0) << x << " " << y;
    }
  }
}

TEST(Programs, RoundComputedHalvesAwayFromZero) {
  Rows rows("r = round(x, y);", {U"x", U"y"});
  ASSERT_TRUE(rows.status.Ok());
  constexpr double kCases[][3] = {
      {6.5 * 1.19, 0.01, 7.74},
      {-13.5 * 1.19, 0.01, -16.07},
      {1.25 * 0.94, 0.05, 1.2},
      {12.5 * 0.29, 0.25, 3.75},
      {0.285 * 100, 1, 29},
      {4.6 * 12.5, 5, 60},
      // These are less than a half.
      {7.73499999999999, 0.01, 7.73},
      {1234567890123444, 10, 1234567890123440},
      {0x1p53 - 1, 1, 0x1p53 - 1},
  };
  for (const auto& [x, unit, expected] : kCases) {
    rows.Run({x, unit});
    EXPECT_EQ(rows[U"r"], expected) << x << " " << unit;
  }
}

// Constructs that the server's program generators use, each with a value that shows that it works.
struct Construct {
  const char* text;
  double expected;  // value of `r`, with a = 2, b = 0.5, x = 7, age = 31 and s missing
};

class GeneratedConstructs : public testing::TestWithParam<Construct> {};

TEST_P(GeneratedConstructs, Compile) {
  Rows rows(GetParam().text, {U"a", U"b", U"x", U"age", U"s"});
  ASSERT_TRUE(rows.status.Ok()) << GetParam().text << LinesOf(rows.journal);
  EXPECT_EQ(rows.Run({2, 0.5, 7, 31, kMissing}), Rows::Result::Normal);
  EXPECT_EQ(CompareNumbers(rows[U"r"], GetParam().expected), 0) << GetParam().text << rows[U"r"];
}

INSTANTIATE_TEST_SUITE_P(
    Programs, GeneratedConstructs,
    testing::Values(
        Construct{"length _strfmt_ $8; drop _strfmt_; _strfmt_ = 'abcdefghij'; r = length(_strfmt_);", 8},
        Construct{"length _strfmt_ $0; _strfmt_ = 'no'; r = (_strfmt_ = 'n');", 1},
        Construct{"array _xrow_7_{3} _temporary_; _xrow_7_{3} = 5; r = _xrow_7_[3];", 5},
        Construct{"array _v_7_[2] _temporary_; array _c_7_{3,2} _temporary_;\n"
                  "do _i_=1 to 3; do _j_=1 to 2; _c_7_{_i_,_j_} = 10*_i_+_j_; end; end;\n"
                  "r = _c_7_{3,1} + (_c_7_{1,a+1} = .);",
                  32},
        Construct{"array _tlevname_7_{2} $3 _temporary_ ( 'no' \n'yes');\n r = (_tlevname_7_{a} = 'yes');",
                  1},
        Construct{"array _tlevname_7_{2} $3 _temporary_ ( 'no' 'yes'); i = -1; r = (_tlevname_7_{i} = '');",
                  1},
        Construct{"array _tnn_imputetype_{2}   _temporary_   (99 1 ); r = _tnn_imputetype_{1};", 99},
        Construct{"array _vnn_names_{2}   x age ; array _tv_nn_indices_{2} _temporary_ (2 1);\n"
                  "_ct_ = 1; _numval_ = _vnn_names_{_tv_nn_indices_{_ct_}}; r = _numval_;",
                  31},
        Construct{"array _node_7_{3} _node_7_0-_node_7_2; _node_7_{2} = 4; _i_ = 3; _node_7_{_i_} = 5;\n"
                  "r = _node_7_1 + _node_7_2;",
                  9},
        Construct{"array _xrow_7_{3} _temporary_ (1 2 3); array _beta_7_{3} _temporary_ (4 5 .);\n"
                  "_linp_ = 0; do _i_=1 to 3; _linp_ + _xrow_7_{_i_} * _beta_7_{_i_}; end; r = _linp_;",
                  14},
        Construct{"_numval_ = s; if missing(_numval_) then do; r = 1; end; else r = 2;", 1},
        Construct{"_sex_ = 'F'; select (_sex_);\n when ('F') r = 1;\n"
                  "otherwise do; _badval_ = 1; goto skip_7_0; end;\n end;\n skip_7_0: ;",
                  1},
        Construct{
            "length _sex_ $1; _sex_ = 'M'; r = 5; select (_sex_);\n when ('F') r = 1;\n otherwise; end;", 5},
        Construct{"_sex_ = 'F'; _region_ = 'West'; select;\n when (_sex_ = 'F' \nand _region_ = 'West') r = "
                  "4;\n end;",
                  4},
        Construct{
            "_low_ = 0; _high_ = 8; do while(_high_ > (_low_ + 1)); _high_ = _high_ - 1; end; r = _high_;",
            1},
        Construct{"r = 0; nextnode_7: r = r + 1; if r < 5 then goto nextnode_7; goto _impute_done_; r = 9; "
                  "_impute_done_:;",
                  5},
        Construct{"/*--------Tree ID: 0 with 5 nodes---------*/ r = 1;", 1},
        Construct{"do i = 1 to 9 by 2; r = i; end;", 9}, Construct{"do i = 3 to 1 by -1; r = i; end;", 1},
        Construct{"i = 0; do until(i >= 3); i = i + 1; end; r = i;", 3},
        Construct{"retain total 10; total = total + 1; r = total;", 11},
        Construct{"r = 1; return; r = 2;", 1},
        Construct{"array q{0:4} _temporary_ (5 6 7 8 9); r = q(0) + q(4);", 14},
        Construct{"_lb_ = 1; _ub_ = 5; _fuzcmp_ = 1e-10; _numval_ = x;\n"
                  "if (missing(_numval_) | (_numval_ < (_lb_ - _fuzcmp_)) |\n"
                  "           (_numval_ > (_ub_ + _fuzcmp_))) then r = 3;",
                  3},
        Construct{"array _tnn_functtype_{1} _temporary_ (7); _i_ = 1;\n if _tnn_functtype_{_i_} in (4 7 14) "
                  "then r = 1;",
                  1},
        Construct{"_strfmt_ = 'X'; if (_strfmt_ not in ('F', \n'M') ) then do; r = 1; end;", 1},
        Construct{"_strfmt_ = left(trim(put(age,BEST12.))); r = (_strfmt_ = '31');", 1},
        Construct{"'DT_my target'n_std  = .; r = missing('DT_my target_std'n);", 1},
        Construct{"r = ('a'ne 'b');", 1}, Construct{"ratio = a / b\nlength _strfmt_ $8;\n r = ratio;", 4},
        Construct{"_sumx_  + -3.2; r = _sumx_;", -3.2},
        Construct{"_sum_ = 0; do _i_ = 1 to 2; if _i_ = 1 then goto NextTime_7; _sum_ = _sum_ + 1; "
                  "NextTime_7:;\n end;\n"
                  "r = _sum_; goto skip_7; r = 8; skip_7:; goto skip_7_; r = 9; skip_7_:;",
                  1},
        // Networks reuse a label: the first jump refers to the definition before it, the second one to the
        // one after it.
        Construct{
            "r = 0; next: r = r + 1; if r < 3 then goto next; next: r = r + 10; if r < 30 then goto next;",
            33},
        Construct{"r = 0; goto skip; r = 5; skip: r = r + 1; goto skip; r = 7; skip: r = r + 1;", 2},
        Construct{"length v $2; v = 'abcd'; length v $3; r = (v = 'abc');", 1},
        Construct{"array t{2} _temporary_ (1 2); p = t{2}; array t{3} _temporary_ (4 5 6); r = p + t{3};", 8},
        // Concatenation must not change its operands.
        Construct{"r = (put(b, 5.2) || '|' = ' 0.50|') + (x / 9 || ' of nine' = '0.7777777778 of nine');", 2},
        Construct{"c = put(x, 3.) || put(x, 8.2); r = (c = '  7    7.00');", 1},
        // Tests of one variable needn't be branches of one condition.
        Construct{"if a = 1 then r = 1; if a = 2 then r = 2; if a = 3 then r = 3; if a = 4 then r = 4;", 2},
        Construct{
            "k = 1; if k = 1 then k = 2; if k = 2 then k = 3; if k = 3 then k = 4; if k = 4 then k = 5; "
            "r = k;",
            5},
        Construct{
            "k = 3; again: if k = 1 then r = 1; else if k = 2 then r = 2; else other: if k = 3 then do; "
            "k = 8; goto other; end; else if k = 4 then r = 4; else r = 5;",
            5},
        Construct{"x\n=\na\n*\n3;\nr\n=\nx;", 6},
        Construct{"y = a\nor = 3\ny = (x = 7\nor b) + or\nin\n=\n1; r = 10 * y + in;", 41},
        // The initial value of a text doesn't limit the length of later ones.
        Construct{"retain last ''; last = 'long'; r = length(last);", 4}));

}  // namespace
}  // namespace zolt
