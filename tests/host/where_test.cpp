/*
 * Compiles filter expressions over rows in memory and checks which rows they select. A test adds
 * rows, then passes an expression to Select, which compiles it once and evaluates it both row by
 * row and as a batch; the two must agree before the row numbers are compared. Stored columns come
 * from the packed rows, the computed column from a separate array with one number per row.
 */
#include "host/api/where.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "host/api/missing.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Transcoder& Utf8() { return *CreateTranscoder(kUtf8); }

// Rows of a number x, a text name in 6 bytes, and a computed number c.
class WhereTest : public testing::Test {
 protected:
  // A row is one filler byte, x at offset 1 and the name at offset 9. With 15 bytes per row, x
  // starts at byte 1 in row 0 and at byte 16 in row 1, so readers can't rely on alignment.
  static constexpr std::size_t kRowLength = 1 + 8 + 6;  // the number stands at an odd address

  void AddRow(double x, std::string name = "", double computed = 0) {
    // Pads with blanks or cuts to 6 bytes, not characters: "Zoë" takes 4 bytes and gets 2 blanks.
    name.resize(6, ' ');
    rows += '-';
    rows.append(reinterpret_cast<const char*>(&x), sizeof x);
    rows += name;
    values.push_back(computed);
  }

  static std::optional<WhereColumn> Resolve(TextView name) {
    if (name == U"x" || name == U"X") return WhereColumn{.offset = 1};
    if (name == U"name") return WhereColumn{.isText = true, .offset = 9, .length = 6};
    if (name == U"c") return WhereColumn{.isComputed = true};
    // An empty result marks an unknown name.
    return {};
  }

  static Status Compile(std::string_view text, std::shared_ptr<const WhereClause>& clause) {
    return CompileWhere(Utf8().Decode(text), {.encoding = &Utf8()}, Resolve, clause);
  }

  // The numbers of the selected rows, after a check that both ways of evaluation agree.
  std::vector<int> Select(std::string_view text) {
    std::shared_ptr<const WhereClause> clause;
    EXPECT_EQ(Compile(text, clause).Code(), 0u) << text;
    // No row has the number -1, so the caller's comparison fails, too.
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

  std::string rows;
  std::vector<double> values;
};

TEST_F(WhereTest, MissingValuesStandBelowNumbersInTheirOwnOrder) {
  for (const double x : {MissingOfRank(0), kMissing, MissingOfRank(2), -1.0, 0.0, 3.0}) AddRow(x);
  EXPECT_THAT(Select("x < 0"), ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(Select("x = ."), ElementsAre(1));
  EXPECT_THAT(Select("x > ."), ElementsAre(2, 3, 4, 5));
  EXPECT_THAT(Select("not x"), ElementsAre(0, 1, 2, 4));
  // The value .a is MissingOfRank(2), in row 2.
  EXPECT_THAT(Select("x in (.a 3)"), ElementsAre(2, 5));
  EXPECT_THAT(Select("missing(x) or x = 0"), ElementsAre(0, 1, 2, 4));
}

TEST_F(WhereTest, OnlyAWholeExpressionIsAClause) {
  std::shared_ptr<const WhereClause> clause;
  // The first text would become valid if it were merely put in parentheses: (x = 1) or (1 = 1)
  // selects every row.
  for (const char* text : {"x = 1) or (1 = 1", "x = 1 /*", "x = 1;", "name = 'a", "", "x =", "(x = 1", "x 1",
                           "x in ()", "x = 1 and", "x in (1", "x in (x)"}) {
    EXPECT_EQ(Compile(text, clause), ZOLT_E_WHERE_INVALID) << text;
  }
  EXPECT_EQ(Compile("y = 1", clause), QJ_E_803FE808);
  EXPECT_EQ(Compile("y(x) = 1", clause), QJ_E_803FE808);
  // None of the failed calls has set the clause.
  EXPECT_EQ(clause, nullptr);
  EXPECT_TRUE(Compile("(x = 1) AND (name in ('a' 'b'))", clause).Ok());
}

TEST_F(WhereTest, Texts) {
  for (const char* name : {"Ann", "ann", "  Bo", "", "Zoë", "12"}) AddRow(1, name);
  EXPECT_THAT(Select("name = 'Ann   '"), ElementsAre(0));
  // Capitals, digits and blanks sort before small letters, so only "ann" isn't below 'a'.
  EXPECT_THAT(Select("name < 'a'"), ElementsAre(0, 2, 3, 4, 5));
  EXPECT_THAT(Select("upper(name) = 'ANN'"), ElementsAre(0, 1));
  EXPECT_THAT(Select("name in ('ann' 12)"), ElementsAre(1, 5));
  EXPECT_THAT(Select("left(name) in ('Bo', '')"), ElementsAre(2, 3));
  // Positions count characters: ë is the third one, although it takes two bytes.
  EXPECT_THAT(Select("substr(name, 3, 1) = 'ë'"), ElementsAre(4));
  EXPECT_THAT(Select("length(name) = 3 and index(name, 'nn')"), ElementsAre(0, 1));
  // The column's trailing blanks are dropped before the x is appended.
  EXPECT_THAT(Select("name || 'x' = 'Annx'"), ElementsAre(0));
  EXPECT_THAT(Select("name + 1 = 13"), ElementsAre(5));
  EXPECT_THAT(Select("missing(name)"), ElementsAre(3));
  EXPECT_THAT(Select("name"), ElementsAre(0, 1, 2, 4, 5));
}

TEST_F(WhereTest, Operators) {
  for (int x = 0; x < 6; ++x) AddRow(x, "", x * 10);
  // Means 1 < x and x <= 3. Comparing the result of 1 < x, which is 0 or 1, with 3 would select
  // all rows.
  EXPECT_THAT(Select("1 < x <= 3"), ElementsAre(2, 3));
  EXPECT_THAT(Select("x = 1 or x = 3 and c = 0"), ElementsAre(1));
  EXPECT_THAT(Select("(x = 1 or x = 3) and c ge 30"), ElementsAre(3));
  EXPECT_THAT(Select("not (x = 1 or x = 3) and x"), ElementsAre(2, 4, 5));
  // Here not applies to x = 1 as a whole, but not to the part after &. Applied to x alone, it
  // would select only row 0.
  EXPECT_THAT(Select("not x = 1 & x < 3"), ElementsAre(0, 2));
  EXPECT_THAT(Select("x not in (1, 2 3)"), ElementsAre(0, 4, 5));
  // The power comes before the sign, so -(2 ** 2) = -4 selects row 2; 0.5 * 3 = 1.5 selects row 3.
  EXPECT_THAT(Select("-x ** 2 = -4 or 2 ** -1 * x = 1.5"), ElementsAre(2, 3));
  EXPECT_THAT(Select("(x > 3) + (x > 4) = 1"), ElementsAre(4));
  EXPECT_THAT(Select("X = /* a\ncomment */ 5"), ElementsAre(5));
  // Missing arguments don't count: (2 + 4) / 2 = 3.
  EXPECT_THAT(Select("mean(x, ., 4) = 3"), ElementsAre(2));
  EXPECT_THAT(Select("c / x > 0"), ElementsAre(1, 2, 3, 4, 5));
  EXPECT_THAT(Select("1 = 0"), IsEmpty());
}

TEST_F(WhereTest, Formats) {
  for (const double x : {0.5, 1.0, 100.0}) AddRow(x, "ab");
  EXPECT_THAT(Select("put(x, 5.1) = '  1.0'"), ElementsAre(1));
  EXPECT_THAT(Select("left(put(x, BEST12.)) = '100'"), ElementsAre(2));
  // Dates count days from 1 January 1960, which is day 0.
  EXPECT_THAT(Select("put(x, date9.) = '02JAN1960'"), ElementsAre(1));
  EXPECT_THAT(Select("put(name, $1.) || 'b' = name"), ElementsAre(0, 1, 2));
}

}  // namespace
}  // namespace zolt
