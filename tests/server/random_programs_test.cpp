// Random programs with texts of any width must have the same results before and after columns are copied out
// of the rows.
#include <array>
#include <random>
#include <string>

#include "client/derived.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "tables/columns/cached_columns.h"
#include "tables/columns/row_layout.h"
#include "tests/server/grid_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// The widths lie below, at and above 8 and reach from a single character to far more than the 60
// of the variable s.
constexpr std::array kWidths{1, 2, 3, 5, 7, 8, 9, 13, 16, 40, 100};
constexpr std::array<TextView, 3> kNumbers{U"x", U"y", U"z"};
// The words are made of the same letters as the texts of the table, so comparisons can succeed.
// The last one, for example, is the value of t16 for number 25: 16 - 25 % 4 = 15 letters that
// begin with b.
constexpr std::array<TextView, 6> kWords{U"''",    U"'a'",         U"'bb'",
                                         U"'cab'", U"'abcabcabc'", U"'bcabcabcabcabca'"};

Text TextColumn(int width) { return U"t" + FromAscii(std::to_string(width)); }

// Generates random expressions that always compile. The same seed generates the same ones.
class ProgramMaker {
 public:
  explicit ProgramMaker(unsigned seed) : random(seed) {}

  // The program assigns numbers to n and m and a text to s.
  Text Program() {
    // Every path assigns both n and m, whose statistics are requested later. Texts longer than 60
    // characters are cut when they are assigned to s.
    return U"length s $ 60; s = " + String(2) + U"; n = " + Number(2) + U"; if " + Truth(2) + U" then n = " +
           Number(1) + U"; else s = " + String(1) + U"; select (" + TextColumn(Any(kWidths)) + U"); when (" +
           Text(Any(kWords)) + U") m = " + Number(1) + U"; otherwise m = length(s); end;";
  }

  // Only the cases from 4 on call Truth again, and they need a depth above 0. The first four may
  // pass on a depth of -1, for which Number and String return a leaf, so the recursion ends.
  Text Truth(int depth) {
    switch (depth > 0 ? Below(7) : Below(4)) {
      case 0: return String(depth - 1) + Comparison() + String(depth - 1);
      case 1: return TextColumn(Any(kWidths)) + Comparison() + Text(Any(kWords));
      case 2: return Number(depth - 1) + Comparison() + Number(depth - 1);
      case 3: return String(depth - 1) + U" in (" + Text(Any(kWords)) + U" " + Text(Any(kWords)) + U")";
      case 4: return U"(" + Truth(depth - 1) + U" and " + Truth(depth - 1) + U")";
      case 5: return U"(" + Truth(depth - 1) + U" or " + Truth(depth - 1) + U")";
      default: return U"not missing(" + String(depth - 1) + U")";
    }
  }

 private:
  // At depth 0 or below only a column or a digit from 0 to 8 is possible. The last case uses a
  // condition as a number.
  Text Number(int depth) {
    switch (depth > 0 ? Below(7) : Below(2)) {
      case 0: return Text(Any(kNumbers));
      case 1: return FromAscii(std::to_string(Below(9)));
      case 2: return U"length(" + String(depth - 1) + U")";
      case 3: return U"index(" + String(depth - 1) + U", " + Text(Any(kWords)) + U")";
      case 4: return U"(" + Number(depth - 1) + U" + " + Number(depth - 1) + U")";
      case 5: return U"max(" + Number(depth - 1) + U", " + Number(depth - 1) + U")";
      default: return U"(" + Truth(depth - 1) + U")";
    }
  }

  // Two cases return a column, so a third of the deeper texts and all of the leaves are plain
  // columns.
  Text String(int depth) {
    switch (depth > 0 ? Below(6) : Below(2)) {
      case 0:
      case 1: return TextColumn(Any(kWidths));
      case 2:
        // The position runs from 1 to 9 and may lie behind the end of a narrow column.
        return U"substr(" + String(depth - 1) + U", " + FromAscii(std::to_string(1 + Below(9))) + U", 4)";
      case 3: return U"upper(" + String(depth - 1) + U")";
      case 4: return U"(trim(" + String(depth - 1) + U") || " + String(depth - 1) + U")";
      default: return U"put(" + Number(depth - 1) + U", 8.2)";
    }
  }

  Text Comparison() {
    constexpr std::array<TextView, 6> kSigns{U" = ", U" ~= ", U" < ", U" <= ", U" > ", U" >= "};
    return Text(Any(kSigns));
  }
  // The remainder gives the same number with every standard library, which
  // std::uniform_int_distribution doesn't promise. The number of sides must be positive.
  int Below(int sides) { return static_cast<int>(random() % static_cast<unsigned>(sides)); }
  template <typename T, std::size_t kSize>
  T Any(const std::array<T, kSize>& list) {
    return list[random() % list.size()];
  }

  std::mt19937 random;
};

class RandomPrograms : public GridTest {
 protected:
  RandomPrograms() {
    Start({.threads = 1, .memoryPercent = 100}, 0);
    RowLayout layout;
    for (const int width : kWidths) layout.AddChrVar(TextColumn(width), width);
    layout.AddChrVar(U"wide", 100);  // columns are copied only if they are a small part of their rows
    for (const TextView name : kNumbers) layout.AddNumVar(name);
    RowWriter rows(layout);
    constexpr int kRows = 9000;
    for (int row = 0; row < kRows; ++row) {
      // The values must be added in the order of the layout. Three successive rows share their
      // texts, and adding the width shifts the texts of one column against those of another.
      for (const int width : kWidths) rows.Add(Value(row / 3 + width, width));
      // After the empty wide text come x from 0 to 6, y in quarters up to 2.5 and missing in every
      // fifth row, and z, which differs in each row.
      rows.Add("").Add(row % 7).Add(row % 5 == 4 ? kMissing : row % 11 / 4.).Add(row);
    }
    const auto length = static_cast<std::int32_t>(layout.RowLength());
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = length});
    upload.Send(rows.Take());
    upload.Finish();
  }

  // Few different texts, at most as long as the column.
  static std::string Value(int number, int width) {
    std::string text;
    // A text is up to three characters shorter than its column. The second remainder keeps at
    // least one character: for number 3 and width 2 it is 2 - 3 % 4 % 2 = 1.
    for (int i = 0; i < width - number % 4 % width; ++i) text += static_cast<char>('a' + (number + i) % 3);
    return number % 13 == 0 ? "" : text;
  }

  // All rows that the program creates, and its result for those of a clause.
  std::string Results(const Text& program, const Text& where) const {
    std::string all;
    const auto rows = OpenScores(address, {.rows = {"T"}, .program = program});
    // Rows are compared only up to the end of their last column, so bytes behind it don't matter.
    const RowStream::Column& last = rows->Columns().back();
    while (const char* const row = rows->Next()) all.append(row, last.offset + last.width);
    const Selection made{"T", where, {U"n", U"m"}, program};
    for (const QJPLIM_VARINFO& column : AskSummary(address, made, std::array{Text(U"n"), Text(U"m")})) {
      all.append(reinterpret_cast<const char*>(&column), sizeof column);
    }
    return all;
  }
};

TEST_F(RandomPrograms, HaveTheSameResultsForCopiedColumns) {
  for (unsigned seed = 1; seed <= 100; ++seed) {
    ProgramMaker maker(seed);
    const Text program = maker.Program(), where = maker.Truth(2);
    SCOPED_TRACE(ToUtf8(program + U" -- where " + where));
    (void)CachedColumns::ReleaseUnused();
    // The unused copies were just released, so this first run has to read the rows.
    const std::string fromRows = Results(program, where);
    // The results are long and binary, so they are compared inside ASSERT_TRUE, which doesn't
    // print them.
    for (int again = 0; again < 2; ++again) ASSERT_TRUE(Results(program, where) == fromRows);
    // Without copies the comparison would have proved nothing.
    ASSERT_GT(CachedColumns::AllBytes(), 0u);
  }
}

}  // namespace
}  // namespace zolt
