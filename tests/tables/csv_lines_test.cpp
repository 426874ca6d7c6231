/*
 * Turns rows built by RowWriter into lines of CSV and compares these with the expected texts. A
 * CsvRowWriter gets the columns of a layout, then the raw bytes of a row, and appends the line to
 * a string. The tests cover quoting, dates and percentages, and check that numbers read back as
 * the same bits.
 */
#include "tables/saved/csv_lines.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <random>

#include "host/api/missing.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

std::string LineOf(const RowLayout& layout, const RowWriter& row) {
  // Take is called on a copy because the row is passed as const.
  RowWriter writer = row;
  const std::vector<std::byte> bytes = writer.Take();
  std::string line;
  CsvRowWriter(*layout.Columns()).AddRow(reinterpret_cast<const char*>(bytes.data()), line);
  return line;
}

TEST(CsvRowWriter, QuotesAmbiguousValues) {
  RowLayout layout;
  layout.AddChrVar(U"größe, \"netto\"", 12);
  layout.AddNumVar(U"n");
  std::string names;
  CsvRowWriter(*layout.Columns()).AddNames(*CreateTranscoder(kUtf8), names);
  EXPECT_EQ(names, "\"größe, \"\"netto\"\"\",n\n");
  // Blanks at the end are dropped but those at the start stay. A comma, quote or line break puts
  // the text in quotes, a quote inside is doubled, and a backslash stays as it is. A lone point is
  // quoted, while a missing number leaves its field empty.
  const struct {
    std::string_view text;
    double number;
    std::string_view line;
  } cases[] = {
      {"plain", 1, "plain,1\n"},
      {"  left  ", -2.5, "  left,-2.5\n"},
      {"a,b", 0, "\"a,b\",0\n"},
      {"5\" \\", MissingOfRank(0), "\"5\"\" \\\",\n"},
      {"two\nlines", MissingOfRank(5), "\"two\nlines\",\n"},
      {"", 1, ",1\n"},
      {".", 1, "\".\",1\n"},
      {".A", 1, ".A,1\n"},
  };
  for (const auto& [text, number, line] : cases) {
    EXPECT_EQ(LineOf(layout, RowWriter(layout).Add(text).Add(number)), line);
  }
  RowLayout single;
  single.AddNumVar(U"n");
  // The only value of a row is quoted, or the line would be empty.
  EXPECT_EQ(LineOf(single, RowWriter(single).Add(MissingOfRank(0))), "\"\"\n");
}

TEST(CsvRowWriter, WritesDates) {
  RowLayout layout;
  for (const auto& [name, format] : {std::pair(U"day", U"DATE"), {U"at", U"DATETIME"}, {U"n", U"COMMA"}}) {
    qjVar column = NumericColumn(name);
    column.format = format;
    column.formatD = 2;
    layout.AddVar(std::move(column));
  }
  const auto lineOf = [&](CsvRowWriter::Dates dates, double value) {
    // The second column counts seconds: for the value -1 it gets 86400 * -1 + 5.25 = -86394.75,
    // which is 5.25 seconds after midnight on 1959-12-31, day -1 counted from 1960-01-01.
    const std::vector<std::byte> row =
        RowWriter(layout).Add(value).Add(86400 * value + 5.25).Add(value).Take();
    std::string line;
    CsvRowWriter(*layout.Columns(), dates).AddRow(reinterpret_cast<const char*>(row.data()), line);
    return line;
  };
  EXPECT_EQ(lineOf(CsvRowWriter::Dates::AsNumbers, -1), "-1,-86394.75,-1\n");
  EXPECT_EQ(lineOf(CsvRowWriter::Dates::AsDates, -1), "1959-12-31,1959-12-31T00:00:05.25,-1\n");
  EXPECT_EQ(lineOf(CsvRowWriter::Dates::AsDates, MissingOfRank(0)), ",,\n");
}

TEST(CsvRowWriter, WritesPercentages) {
  // The digits must come from the value itself: as doubles, 0.07 * 100 gives 7.000000000000001,
  // not 7.
  constexpr std::pair<double, const char*> kCases[] = {
      {0.45, "45%"},         {0.0425, "4.25%"},
      {0.000123, "0.0123%"}, {-0.05, "-5%"},
      {1.5, "150%"},         {0, "0%"},
      {0.07, "7%"},          {1.0 / 3, "33.33333333333333%"},
      {12345, "1234500%"},   {5.551115123125783e-17, "0.000000000000005551115123125783%"}};
  for (const auto& [value, expected] : kCases) {
    std::string text;
    AddPercentage(value, text);
    EXPECT_EQ(text, expected);
  }
}

TEST(CsvRowWriter, KeepsNumbersExactly) {
  RowLayout layout;
  layout.AddNumVar(U"n");
  const auto textOf = [&](double value) { return LineOf(layout, RowWriter(layout).Add(value)); };
  EXPECT_EQ(textOf(0.1), "0.1\n");
  EXPECT_EQ(textOf(0.1 + 0.2), "0.30000000000000004\n");
  EXPECT_EQ(textOf(123456789012345), "123456789012345\n");
  EXPECT_EQ(textOf(1e15), "1000000000000000\n");
  EXPECT_EQ(textOf(-4111111111111111), "-4111111111111111\n");
  EXPECT_EQ(textOf(0x1p53), "9007199254740992\n");
  EXPECT_EQ(textOf(1e16), "1e+16\n");
  EXPECT_EQ(textOf(0.0001), "0.0001\n");
  EXPECT_EQ(textOf(0.00001), "1e-05\n");
  EXPECT_EQ(textOf(-0.0), "-0\n");
  std::mt19937_64 random(1);
  for (int i = 0; i < 100'000; ++i) {
    // Odd rounds take any 64 bits as a double, which covers all exponents, while even ones give
    // values from 0 to 16.
    const double value = i % 2 ? std::bit_cast<double>(random()) : std::ldexp(random(), -60);
    if (!std::isfinite(value)) continue;
    // Comparing bits also tells -0 from 0.
    ASSERT_EQ(std::bit_cast<std::uint64_t>(std::strtod(textOf(value).c_str(), nullptr)),
              std::bit_cast<std::uint64_t>(value));
  }
}

}  // namespace
}  // namespace zolt
