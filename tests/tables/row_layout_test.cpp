/*
 * Checks how columns get their names, offsets and lengths, whether columns received from elsewhere
 * fit into a row, and how values are written into rows.
 */
#include "tables/columns/row_layout.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(RowLayout, NamesFormattedColumnsAfterTheirSources) {
  const struct {
    std::size_t length;
    // With its suffix a name has at most 32 characters. A source of 30 is kept whole (30 + 2), one
    // of 31 is cut to 29 (29 + 2 = 31), one of 40 to 30.
    std::size_t nameLength;
  } cases[] = {{1, 1}, {30, 30}, {31, 29}, {32, 30}, {40, 30}};
  for (const auto& [length, nameLength] : cases) {
    const qjVar source = CharacterColumn(Text(length, U'x'), 5);
    RowLayout layout;
    EXPECT_EQ(layout.AddFormattedVar(source).name, Text(nameLength, U'x') + U"_f");
    const qjVar& wide = layout.AddFormattedVar(source, {.name = U"$", .width = 20});
    EXPECT_EQ(std::pair(wide.offset, wide.length), std::pair(8, std::int64_t{20}));
    EXPECT_EQ(layout.RowLength(), 8u + 24u);
  }
}

TEST(RowLayout, DetectsColumnsOutsideTheRow) {
  const struct {
    bool isNumeric;
    std::int32_t offset;
    std::int64_t length;
    // Numbers need exactly 8 bytes, texts at least 1. A column must also end within the 16 bytes
    // of the row: offset 9 with length 8 would end at 17.
    bool fits;
  } cases[] = {{true, 0, 8, true},   {true, 0, 7, false},  {true, 0, 9, false},  {true, 9, 8, false},
               {false, 0, 16, true}, {false, 0, 0, false}, {false, 9, 8, false}, {false, -1, 1, false}};
  for (const auto& [isNumeric, offset, length, fits] : cases) {
    qjVar column = isNumeric ? NumericColumn(U"x") : CharacterColumn(U"x", 1);
    column.offset = offset;
    column.length = length;
    qjVarList columns;
    columns.AddVar(column);
    EXPECT_EQ(FitInto(columns, 16), fits) << isNumeric << ' ' << offset << ' ' << length;
  }
}

TEST(CompleteColumns, MakesNamesUnique) {
  qjVarList received(qjVarList::Namesakes::Keep);
  for (const TextView name : {U"a b", U"A B", U"A B_2", U"a b"}) {
    qjVar column = NumericColumn(name);
    column.offset = static_cast<std::int32_t>(8 * received.size());
    received.AddVar(std::move(column));
  }
  std::vector<std::pair<Text, Text>> names;  // and labels
  for (const qjVar& column : CompleteColumns(received, 32, true))
    names.emplace_back(column.name, column.label);
  // Names that differ only in case are namesakes, and a renamed column keeps its received name as
  // label. The last one becomes "a b_3" because "A B_2" is already taken.
  EXPECT_EQ(names, (std::vector<std::pair<Text, Text>>{
                       {U"a b", U""}, {U"A B_2", U"A B"}, {U"A B_2_2", U"A B_2"}, {U"a b_3", U"a b"}}));
}

TEST(RowWriter, TruncatesAndPadsTextsOfManyRows) {
  RowLayout layout;
  layout.AddChrVar(U"name", 3);
  layout.AddNumVar(U"x");
  // The writer starts the next row by itself after the last column, so "long" begins at byte 16.
  const std::vector<std::byte> rows = RowWriter(layout).Add("a").Add(1.0).Add("long").Add(2.0).Take();
  ASSERT_EQ(rows.size(), 2 * layout.RowLength());
  const auto* const text = reinterpret_cast<const char*>(rows.data());
  EXPECT_EQ(std::string_view(text, 3), "a  ");
  EXPECT_EQ(std::string_view(text + 16, 3), "lon");
}

}  // namespace
}  // namespace zolt
