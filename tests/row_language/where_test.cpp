/*
 * Compiles filter conditions over small tables in memory and checks which rows they select. AddRow
 * packs a row into the byte string rows and puts its computed number at the same index in values;
 * Select then compiles a text, evaluates it row by row and as one batch, demands that both agree
 * and returns the row numbers. Rows are added, and encoding is changed where needed, before Select
 * runs. The last test draws random conditions, each text paired with a C++ function that predicts
 * its result.
 */
#include "row_language/where.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "host/api/missing.h"
#include "tests/host/small_stack.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Transcoder& Utf8() { return *CreateTranscoder(kUtf8); }

// Rows of a number x, a text name of 6 bytes, and a computed number c.
class WhereTest : public testing::Test {
 protected:
  static constexpr std::size_t kRowLength = 1 + 8 + 6;  // the number is unaligned

  // Writes one marker byte, the eight bytes of x and the name, padded with blanks or cut to six
  // bytes. The length counts bytes, so 'Zoë' in UTF-8 takes four and gets two blanks.
  void AddRow(double x, std::string name = "", double computed = 0) {
    name.resize(6, ' ');
    rows += '-';
    rows.append(reinterpret_cast<const char*>(&x), sizeof x);
    rows += name;
    values.push_back(computed);
  }

  // The offsets repeat the layout that AddRow writes: x after the marker byte, name after 1 + 8
  // bytes. A name without a location, such as y, makes compilation fail with its own status.
  static std::optional<ValueLocation> Resolve(TextView name) {
    if (name == U"x" || name == U"X") return ValueLocation{.isText = false, .offset = 1};
    if (name == U"name") return ValueLocation{.isText = true, .offset = 9, .length = 6};
    if (name == U"c") return ValueLocation{.isText = false, .isComputed = true};
    return {};
  }

  Status Compile(std::string_view text, std::shared_ptr<const WhereClause>& clause) const {
    return CompileWhere({{Utf8().Decode(text), Resolve}}, {.encoding = encoding}, clause);
  }

  // Returns the numbers of the selected rows, after checking that both ways of evaluation agree.
  std::vector<int> Select(std::string_view text) {
    std::shared_ptr<const WhereClause> clause;
    EXPECT_EQ(Compile(text, clause).Code(), 0u) << text;
    // No row has the number -1, so a text that does not compile also fails the caller's
    // comparison, and the null clause is not used.
    if (clause == nullptr) return {-1};
    const auto program = clause->CreateProgram();
    std::vector<int> selected;
    for (std::size_t row = 0; row < values.size(); ++row) {
      if (program->Evaluate(&rows[row * kRowLength], reinterpret_cast<const char*>(&values[row]))) {
        selected.push_back(static_cast<int>(row));
      }
    }
    const auto batch = program->Select({rows.data(), kRowLength, values.size(),
                                        reinterpret_cast<const char*>(values.data()), sizeof(double)});
    EXPECT_EQ(selected, std::vector<int>(batch.begin(), batch.end())) << text;
    return selected;
  }

  // Works in batches of at most kMaxRows rows, unlike Select, which passes the whole table at
  // once. Both pointers advance by the same number of rows, so that each row keeps its computed
  // number.
  std::size_t Count(std::string_view text) {
    std::shared_ptr<const WhereClause> clause;
    EXPECT_TRUE(Compile(text, clause).Ok()) << text;
    const auto program = clause->CreateProgram();
    std::size_t count = 0;
    for (std::size_t row = 0; row < values.size(); row += WhereProgram::kMaxRows) {
      const std::size_t size = std::min(WhereProgram::kMaxRows, values.size() - row);
      const auto* computed = reinterpret_cast<const char*>(&values[row]);
      count += program->Select({&rows[row * kRowLength], kRowLength, size, computed, sizeof(double)}).size();
    }
    return count;
  }

  const Transcoder* encoding = &Utf8();  // of the rows
  std::string rows;
  std::vector<double> values;
};

// Replacement characters in rows must not match them.
TEST_F(WhereTest, UnencodableCharactersMatchNoRow) {
  encoding = CreateTranscoder(kWindows1252);
  for (const char* const name : {"??", "?", "a", "a?", "\xFF", "\xC9t\xE9"}) AddRow(0, name);
  EXPECT_THAT(Select("name = 'Été' and upper(name) = 'ÉTÉ' and lower(name) = 'été'"), ElementsAre(5));
  EXPECT_THAT(Select("name = 'ЖЖ' or 'Ж' = name or name in ('ЖЖ' 'aЖ' 'Ж')"), IsEmpty());
  EXPECT_THAT(Select("index(name, 'Ж') > 0 or upper(name) = upper('ж')"), IsEmpty());
  EXPECT_THAT(Select("name ne 'Ж' and name not in ('Ж' 'a')"), ElementsAre(0, 1, 3, 4, 5));
  // If Ж were replaced by a question mark, 'a?' in row 3 would equal the constant and would not be
  // selected as smaller.
  EXPECT_THAT(Select("name < 'aЖ'"), ElementsAre(0, 1, 2, 3));
}

TEST_F(WhereTest, MissingValuesAreOrderedBelowNumbers) {
  for (const double x : {MissingOfRank(0), kMissing, MissingOfRank(2), -1.0, 0.0, 3.0}) AddRow(x);
  EXPECT_THAT(Select("x < 0"), ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(Select("x = ."), ElementsAre(1));
  EXPECT_THAT(Select("x > ."), ElementsAre(2, 3, 4, 5));
  EXPECT_THAT(Select("not x"), ElementsAre(0, 1, 2, 4));
  EXPECT_THAT(Select("x in (.a 3)"), ElementsAre(2, 5));
  EXPECT_THAT(Select("missing(x) or x = 0"), ElementsAre(0, 1, 2, 4));
}

TEST_F(WhereTest, ClausesAreCompleteExpressions) {
  std::shared_ptr<const WhereClause> clause;
  // The first text would become valid if it were merely put between parentheses, and an open
  // comment would swallow what follows it, so each text must be complete by itself.
  for (const char* text : {"x = 1) or (1 = 1", "x = 1 /*", "x = 1;", "name = 'a", "", "x =", "(x = 1", "x 1",
                           "x in ()", "x = 1 and", "x in (1", "x in (x)"}) {
    EXPECT_EQ(Compile(text, clause), ZOLT_E_WHERE_INVALID) << text;
  }
  EXPECT_EQ(Compile("y = 1", clause), QJ_E_WHERE_UNKNOWN_NAME);
  EXPECT_EQ(Compile("y(x) = 1", clause), QJ_E_WHERE_UNKNOWN_NAME);
  EXPECT_EQ(clause, nullptr);
  EXPECT_TRUE(Compile("(x = 1) AND (name in ('a' 'b'))", clause).Ok());
}

TEST_F(WhereTest, TextsAreComparedAndTransformed) {
  for (const char* name : {"Ann", "ann", "  Bo", "", "Zoë", "12"}) AddRow(1, name);
  EXPECT_THAT(Select("name = 'Ann   '"), ElementsAre(0));
  EXPECT_THAT(Select("name < 'a'"), ElementsAre(0, 2, 3, 4, 5));
  EXPECT_THAT(Select("upper(name) = 'ANN'"), ElementsAre(0, 1));
  EXPECT_THAT(Select("name in ('ann' 12)"), ElementsAre(1, 5));
  EXPECT_THAT(Select("left(name) in ('Bo', '')"), ElementsAre(2, 3));
  // Positions count characters, not bytes: ë is the third character although it takes two bytes in
  // the row.
  EXPECT_THAT(Select("substr(name, 3, 1) = 'ë'"), ElementsAre(4));
  EXPECT_THAT(Select("length(name) = 3 and index(name, 'nn')"), ElementsAre(0, 1));
  // The padding is dropped before joining: 'Ann' and its three blanks give 'Annx'.
  EXPECT_THAT(Select("name || 'x' = 'Annx'"), ElementsAre(0));
  EXPECT_THAT(Select("name + 1 = 13"), ElementsAre(5));
  EXPECT_THAT(Select("missing(name)"), ElementsAre(3));
  EXPECT_THAT(Select("name"), ElementsAre(0, 1, 2, 4, 5));
}

// The texts of a clause may belong to different clients.
TEST_F(WhereTest, EachTextConvertsNumbersInItsWay) {
  AddRow(1'700'000'000'001);
  // The number has 13 digits. By default its text is shortened to 1.7E12; with the last member
  // true it keeps all digits. The joined letter makes the comparison one of texts, where the
  // difference shows.
  const WhereText cut{U"x || 'a' = '1.7E12a'", Resolve},
      whole{U"x || 'a' = '1700000000001a'", Resolve, {}, true};
  const auto selects = [&](const std::vector<WhereText>& texts) {
    std::shared_ptr<const WhereClause> clause;
    EXPECT_TRUE(CompileWhere(texts, {.encoding = encoding}, clause).Ok());
    return clause->CreateProgram()->Evaluate(rows.data());
  };
  EXPECT_TRUE(selects({cut, whole}));
  EXPECT_TRUE(selects({whole, cut}));
  EXPECT_FALSE(selects({{cut.text, Resolve, {}, true}}));
  EXPECT_FALSE(selects({{whole.text, Resolve}}));
}

TEST_F(WhereTest, OperatorsHaveTheirPrecedence) {
  for (int x = 0; x < 6; ++x) AddRow(x, "", x * 10);
  EXPECT_THAT(Select("1 < x <= 3"), ElementsAre(2, 3));
  EXPECT_THAT(Select("x = 1 or x = 3 and c = 0"), ElementsAre(1));
  EXPECT_THAT(Select("(x = 1 or x = 3) and c ge 30"), ElementsAre(3));
  EXPECT_THAT(Select("not (x = 1 or x = 3) and x"), ElementsAre(2, 4, 5));
  // The comparison comes before not: row 2 satisfies not (x = 1), whereas (not x) = 1 would select
  // row 0 alone.
  EXPECT_THAT(Select("not x = 1 & x < 3"), ElementsAre(0, 2));
  EXPECT_THAT(Select("x not in (1, 2 3)"), ElementsAre(0, 4, 5));
  EXPECT_THAT(Select("x / 2 in (0 2 .5 -7, 2.5)"), ElementsAre(0, 1, 4, 5));
  EXPECT_THAT(Select("x * 1e-300 in (0 1 -7)"), ElementsAre(0));
  // The quotient of 5e307 and .01 exceeds the range of a double, so rounding must give back such
  // numbers unchanged instead of an infinite result.
  EXPECT_THAT(Select("round(x * 1e307, .01) = x * 1e307"), ElementsAre(0, 1, 2, 3, 4, 5));
  // A power binds before the sign on its left, so x = 2 gives -4, but takes the sign on its right,
  // so 2 ** -1 is 0.5 and x = 3 gives 1.5.
  EXPECT_THAT(Select("-x ** 2 = -4 or 2 ** -1 * x = 1.5"), ElementsAre(2, 3));
  EXPECT_THAT(Select("(x > 3) + (x > 4) = 1"), ElementsAre(4));
  EXPECT_THAT(Select("X = /* a\ncomment */ 5"), ElementsAre(5));
  EXPECT_THAT(Select("mean(x, ., 4) = 3"), ElementsAre(2));
  EXPECT_THAT(Select("c / x > 0"), ElementsAre(1, 2, 3, 4, 5));
  EXPECT_THAT(Select("1 = 0"), IsEmpty());
}

TEST_F(WhereTest, PutFormatsValues) {
  for (const double x : {0.5, 1.0, 100.0}) AddRow(x, "ab");
  EXPECT_THAT(Select("put(x, 5.1) = '  1.0'"), ElementsAre(1));
  EXPECT_THAT(Select("left(put(x, BEST12.)) = '100'"), ElementsAre(2));
  // Day 0 is 1 January 1960, so 1 becomes 02JAN1960, while 0.5 still belongs to the day before.
  EXPECT_THAT(Select("put(x, date9.) = '02JAN1960'"), ElementsAre(1));
  EXPECT_THAT(Select("put(name, $1.) || 'b' = name"), ElementsAre(0, 1, 2));
}

std::string Repeat(std::string_view part, int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += part;
  return text;
}

// Threads of a server have small stacks, but clauses can have any length.
TEST_F(WhereTest, LongAndDeepClausesNeedLittleStack) {
  for (int x = 0; x < 3; ++x) AddRow(x);
  RunOnSmallStack([this] {
    constexpr int kMany = 100'000;
    EXPECT_THAT(Select("x = 1" + Repeat(" and x < 2", kMany)), ElementsAre(1));
    EXPECT_THAT(Select("x = 1" + Repeat(" or x = 2", kMany)), ElementsAre(1, 2));
    EXPECT_THAT(Select("x" + Repeat(" + x - x", kMany) + " = 2"), ElementsAre(2));
    EXPECT_THAT(Select("0" + Repeat(" <= x", kMany) + " < 1"), ElementsAre(0));
    EXPECT_THAT(Select("x in (1" + Repeat(" 5", kMany) + ")"), ElementsAre(1));
    // This much nesting must still compile. With 340 levels of x+ around 1, the value is 340x + 1,
    // which is 341 for x = 1.
    const int deep = 340;
    EXPECT_THAT(Select(Repeat("(x+", deep) + "1" + Repeat(")", deep) + " = 341"), ElementsAre(1));
    EXPECT_THAT(Select(Repeat("max(x,abs(", deep / 2) + "1" + Repeat("))", deep / 2) + " = 1"),
                ElementsAre(0, 1));
    EXPECT_THAT(Select(Repeat("(x and not (x or ", deep / 4) + "x" + Repeat("))", deep / 4)), IsEmpty());
    // Each test yields 1 or 0, in which the next one searches again: 1 stays 1, while 0 and 2 give
    // 0.
    EXPECT_THAT(Select("x" + Repeat(" in (1 'a')", 2 * deep)), ElementsAre(1));
    std::shared_ptr<const WhereClause> clause;
    // Some of these, such as 100,000 minus signs before x, are well formed but nested too deeply.
    // They must be reported as invalid instead of exhausting the small stack.
    for (const char* part : {"(", "-", "not ", "abs(", "x**", "x in (1 'a') = ", "1 not in (1) in (1) = "}) {
      EXPECT_EQ(Compile(Repeat(part, kMany) + "x", clause), ZOLT_E_WHERE_INVALID) << part;
    }
  });
}

// Compared with SQLite for the same rows, with -1e300 for missing values.
TEST_F(WhereTest, MatchesCountsOfAnotherDatabase) {
  for (int i = 0; i < 10000; ++i) {
    // Eighths and quarters are exact in binary, so that equality with 10.5 and sums of x and c
    // have no rounding errors.
    const double x = i % 11 == 0 ? kMissing : i * 7919 % 1000 / 8.0 - 30;
    const double c = i % 7 == 0 ? kMissing : i * 104729LL % 997 / 4.0 - 20;
    const char name[] = {"abcdefghij"[i % 10], "abcdefg"[i / 10 % 7], 0};
    AddRow(x, i % 13 == 0 ? "" : name, c);
  }
  const std::pair<const char*, std::size_t> counts[] = {
      {"x > 10 and c < 100", 3434},
      {"x < 0 or c = .", 4077},
      {"x in (5 10.5 .)", 929},
      {"name < 'c' and x > c", 773},
      {"not (x > 0 and c > 0)", 4566},
      {"name in ('aa' 'bb') or name = ''", 1034},
      {"x + c > 50", 6538},
      {"upper(name) >= 'D' and length(name) = 2", 6461},
      {"abs(x) < 3", 1338},
      {"-5 <= x < c", 4609},
      {"round(x, 1) = 7 and index(name, 'a')", 9},
      {"substr(name, 2) || '-' = 'c-' or min(x, c) > 90", 1896},
  };
  for (const auto& [text, count] : counts) EXPECT_EQ(Count(text), count) << text;
}

// Random conditions, each with an equivalent function.
class RandomConditions {
 public:
  struct Row {
    double x, c;
    std::string name;
  };
  struct Condition {
    std::string text;
    std::function<bool(const Row&)> holds;
  };

  // Kinds 0 to 3 are single comparisons, 4 negates, 5 and 6 join by and, 7 by or. At depth 0 only
  // the first four can be drawn, which ends the recursion. Operands are put in parentheses, so the
  // result does not depend on precedence.
  Condition Make(int depth) {
    const int kind = Draw(depth > 0 ? 8 : 4);
    if (kind < 3) return Compare();
    if (kind == 3) {
      const std::string text = Name();
      // Comparing unpadded strings agrees with comparing padded names, because a blank sorts below
      // the letters: A comes before Ab either way.
      const bool isLess = Draw(2) == 0;
      return {"name " + std::string(isLess ? "<" : "=") + " '" + text + "'",
              [=](const Row& row) { return isLess ? row.name < text : row.name == text; }};
    }
    const Condition a = Make(depth - 1);
    if (kind == 4) return {"not (" + a.text + ")", [=](const Row& row) { return !a.holds(row); }};
    const Condition b = Make(depth - 1);
    if (kind < 7) {
      return {"(" + a.text + ") and (" + b.text + ")",
              [=](const Row& row) { return a.holds(row) && b.holds(row); }};
    }
    return {"(" + a.text + ") or (" + b.text + ")",
            [=](const Row& row) { return a.holds(row) || b.holds(row); }};
  }

  // Drawn from short lists, so that equal values occur; the lists are sorted.
  int Draw(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
  double Number() { return kNumbers[Draw(std::size(kNumbers))]; }
  std::string Name() { return std::string(kNames[Draw(std::size(kNames))]); }

 private:
  // Entry i of kTexts is the spelling of entry i of kNumbers. The entries ascend in the order that
  // conditions must follow, so places can be compared instead of values: .Z at place 3 is below -7
  // at place 4.
  static constexpr double kNumbers[] = {
      MissingOfRank(0), kMissing, MissingOfRank(2), MissingOfRank(27), -7, 0, 0.5, 3};
  static constexpr std::string_view kTexts[] = {"._", ".", ".a", ".Z", "-7", "0", ".5", "3"};
  static constexpr std::string_view kNames[] = {"", "A", "Ab", "a", "b"};

  // Compares bytes, so that each missing value is found as itself. The loop has no limit: number
  // must come from kNumbers, as the results of Number do.
  static int Place(double number) {
    int place = 0;
    while (std::memcmp(&kNumbers[place], &number, sizeof number) != 0) ++place;
    return place;
  }

  // The function compares places: for "x le 0" and a row with .Z in x, 3 <= 5 holds. The orders of
  // kOperators and results must match, since operation indexes both.
  Condition Compare() {
    const bool isX = Draw(2) == 0, isColumn = Draw(3) == 0;
    const int place = Draw(std::size(kNumbers)), operation = Draw(6);
    constexpr std::string_view kOperators[] = {" < ", " le ", " = ", " ^= ", " >= ", " gt "};
    std::string text = isX ? "x" : "c";
    text += kOperators[operation];
    text += isColumn ? isX ? "c" : "x" : kTexts[place];
    return {text, [=](const Row& row) {
              const int left = Place(isX ? row.x : row.c);
              const int right = isColumn ? Place(isX ? row.c : row.x) : place;
              const bool results[] = {
                  left<right, left <= right, left == right, left != right, left >= right, left> right};
              return results[operation];
            }};
  }

  // The fixed seed and the plain remainder in Draw give the same conditions on each platform,
  // which a standard distribution would not guarantee.
  std::mt19937 random{7};
};

TEST_F(WhereTest, RandomConditionsMatchEquivalentFunctions) {
  RandomConditions conditions;
  std::vector<RandomConditions::Row> table;
  for (int i = 0; i < 700; ++i) {
    table.push_back({conditions.Number(), conditions.Number(), conditions.Name()});
    AddRow(table.back().x, table.back().name, table.back().c);
  }
  for (int i = 0; i < 1000; ++i) {
    const RandomConditions::Condition condition = conditions.Make(4);
    std::vector<int> expected;
    for (std::size_t row = 0; row < table.size(); ++row) {
      if (condition.holds(table[row])) expected.push_back(static_cast<int>(row));
    }
    ASSERT_EQ(Select(condition.text), expected) << condition.text;
  }
}

}  // namespace
}  // namespace zolt
