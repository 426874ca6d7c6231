// Result tables, built and restored from their streams.
#include <gmock/gmock.h>

#include <bit>

#include "host/api/interruption.h"
#include "host/api/results.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Also checks that Length() is the number of bytes that Write passes on in chunks.
std::vector<std::byte> BytesOf(const TableBlob& blob) {
  std::vector<std::byte> bytes;
  blob.Write(
      [&](std::span<const std::byte> chunk) { bytes.insert(bytes.end(), chunk.begin(), chunk.end()); });
  EXPECT_EQ(bytes.size(), blob.Length());
  return bytes;
}

// A stream that can't be read fails the test, but there must still be a table to return, as
// ASSERT_TRUE can't be used in a function with a result.
QJTable SendAndRead(const QJTable& table, TableBlob::Part part = TableBlob::Part::Everything) {
  std::optional<QJTable> read = ReadTableBlob(BytesOf(TableBlob(table, part)));
  EXPECT_TRUE(read);
  return read ? std::move(*read) : QJTable(U"");
}

// The texts are views, so the table must outlive them.
std::vector<std::string_view> TextsOf(const QJTabColumn& column, std::size_t rows) {
  std::vector<std::string_view> texts;
  for (std::size_t row = 0; row < rows; ++row) texts.push_back(column.TextAt(row));
  return texts;
}

// Missing values are NaNs, which don't equal even themselves. Their bits can be compared, and tell
// one kind from another.
std::vector<std::uint64_t> BitsOf(const QJTabColumn& column) {
  std::vector<std::uint64_t> bits;
  for (const double number : column.Numbers()) bits.push_back(std::bit_cast<std::uint64_t>(number));
  return bits;
}

TEST(ResultTable, IsRestoredFromItsStream) {
  QJTable table(U"Größen");
  table.label = U"Wie groß?";
  table.notes = {U"One note", U"and another"};
  table.AddColumns({{U"Név", CellType::Character, U"Ahogy hívják"}, {U"Length", CellType::Numeric, U"in m"}});
  table.AddRow("short", 1);
  table.AddRow(U"größer  ", skMissVal('M'));
  // The longest text sets the width of the column, here 4096. Trailing blanks, as in the row
  // before, are dropped.
  table.AddRow(std::string(4096, 'x'), skMissVal('_'));
  table.AddRow(ZOLT_T_RESULTTAB_8DD, std::int64_t{-7});
  table.AddRow(QJTable::Unset(), QJTable::Unset());

  const QJTable read = SendAndRead(table);
  EXPECT_EQ(read.Name(), U"Größen");
  EXPECT_EQ(read.label, U"Wie groß?");
  // Several notes come back as one, separated by a line break.
  EXPECT_THAT(read.notes, ElementsAre(U"One note\nand another"));
  ASSERT_EQ(read.Columns().size(), 2u);
  const QJTabColumn &names = read.Columns()[0], &lengths = read.Columns()[1];
  EXPECT_EQ(names.Name(), U"Név");
  EXPECT_EQ(names.Label(), U"Ahogy hívják");
  EXPECT_EQ(names.Width(), 4096u);
  EXPECT_THAT(TextsOf(names, 5), ElementsAre("short", "größer", std::string(4096, 'x'), "Source table", ""));
  EXPECT_TRUE(lengths.IsNumeric());
  const auto bits = [](double number) { return std::bit_cast<std::uint64_t>(number); };
  EXPECT_THAT(BitsOf(lengths),
              ElementsAre(bits(1), 0xFFFFF10000000000, kMissingUnderscoreBits, bits(-7), kMissingBits));

  // Without its rows, the table still has the width that they gave the column.
  const QJTable empty = SendAndRead(table, TableBlob::Part::Columns);
  EXPECT_EQ(empty.Rows(), 0u);
  EXPECT_EQ(empty.Columns()[0].Width(), 4096u);
}

TEST(ResultTable, AddsWholeColumns) {
  const std::vector<double> numbers{1, 2, 3};
  const std::vector<std::string_view> texts{"a", "b ", "ü"};
  QJTable table(U"Columns");
  // The last argument, false, leaves out the second column. Its cells are passed all the same and
  // vanish: the second Add of numbers and the 5 in the last row.
  table.AddColumns(
      {{U"N"}, {U"Dropped", CellType::Numeric, U"", 0, false}, {U"T", CellType::Character}, {U"Rest"}});
  table.Add(numbers);
  table.Add(numbers);
  table.Add(texts);
  // "Rest" has been given no cells, so it gets missing values in these three rows.
  table.EndRows(3);
  table.AddRow(4, 5, "d", 6);
  EXPECT_EQ(table.Rows(), 4u);
  ASSERT_EQ(table.Columns().size(), 3u);
  EXPECT_THAT(table.Columns()[0].Numbers(), ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(TextsOf(table.Columns()[1], 4), ElementsAre("a", "b", "ü", "d"));
  EXPECT_THAT(BitsOf(table.Columns()[2]),
              ElementsAre(kMissingBits, kMissingBits, kMissingBits, std::bit_cast<std::uint64_t>(6.0)));
}

TEST(ResultTable, BeginsRowsWithTheirKeys) {
  QJTable table(U"Groups");
  table.AddColumns({{U"Group", CellType::Character}, {U"Count"}});
  // The key fills the first column of the following rows until the next key, whether they are
  // added singly or as whole columns. The cells passed therefore begin with the second column.
  table.BeginRowsWith({U"größer"});
  table.AddRow(1);
  table.AddRow(2);
  table.BeginRowsWith({U"less"});
  table.Add(std::vector<double>{3, 4});
  table.EndRows(2);
  EXPECT_THAT(TextsOf(table.Columns()[0], 4), ElementsAre("größer", "größer", "less", "less"));
  EXPECT_THAT(table.Columns()[1].Numbers(), ElementsAre(1, 2, 3, 4));
}

TEST(ResultTable, ConvertsEncodings) {
  QJTable latin(U"Latin", *CreateTranscoder(kLatin1));
  latin.AddColumns({{U"T", CellType::Character}});
  // Six letters and three blanks in Latin-1. Without the blanks, and with two bytes each for ö and
  // ß in UTF-8, the width is 4 + 2 * 2 = 8. The literal is split because the e would count as a
  // hex digit.
  latin.AddRow(
      "gr\xF6\xDF"
      "er   ");
  EXPECT_EQ(latin.Columns()[0].TextAt(0), "größer");
  EXPECT_EQ(latin.Columns()[0].Width(), 8u);

  QJTable damaged(U"Damaged");
  damaged.AddColumns({{U"T", CellType::Character}});
  damaged.AddRow(
      "a\xFF"
      "b");
  EXPECT_EQ(damaged.Columns()[0].TextAt(0), "a\uFFFDb");  // readers can rely on valid UTF-8
}

TEST(ResultTable, DropsUnfinishedRows) {
  QJTable table(U"Rows");
  table.AddColumns({{U"T", CellType::Character}, {U"N"}});
  table.AddRow("first", 1);
  // Begins a row without ending it. Neither the stream nor the next AddRow may keep this cell, or
  // the columns would get out of step.
  table.Add("never");
  const QJTable read = SendAndRead(table);
  EXPECT_THAT(TextsOf(read.Columns()[0], read.Rows()), ElementsAre("first"));
  EXPECT_THAT(read.Columns()[1].Numbers(), ElementsAre(1));

  table.AddRow("second", 2);
  EXPECT_THAT(TextsOf(table.Columns()[0], table.Rows()), ElementsAre("first", "second"));
  EXPECT_THAT(table.Columns()[1].Numbers(), ElementsAre(1, 2));
}

TEST(ResultTable, CanBeEmpty) {
  QJTable table(U"Empty");
  EXPECT_THAT(SendAndRead(table).Columns(), IsEmpty());
  table.AddColumns({{U"T", CellType::Character}, {U"N"}});
  EXPECT_EQ(SendAndRead(table).Rows(), 0u);
  EXPECT_EQ(SendAndRead(table).Columns().size(), 2u);
}

// Cells can be added in several ways, each of which must check the memory.
TEST(ResultTable, ChecksMemoryBeforeLargeAllocations) {
  // Refuses any request that states a size but lets those with 0 bytes pass, so Interrupted shows
  // that a size was announced.
  const Interruption asked([](std::size_t bytes) { return bytes > 0 ? ZOLT_E_MEMORY_LIMIT : Status(); });
  const auto fill = [](CellType type, const auto& cells) {
    QJTable table(U"Long");
    table.AddColumns({{U"Cells", type}});
    // The bound ends the loop if memory is never checked, so that the test fails rather than
    // running on.
    while (table.Rows() < 1'000'000) {
      table.Add(cells);
      if constexpr (requires { cells.size(); }) {
        table.EndRows(cells.size());
      } else {
        table.EndRow();
      }
    }
  };
  const std::vector<double> numbers(100);
  const std::vector<std::string_view> texts(100);
  EXPECT_THROW(fill(CellType::Numeric, 1.5), Interrupted);
  EXPECT_THROW(fill(CellType::Numeric, std::span(numbers)), Interrupted);
  EXPECT_THROW(fill(CellType::Character, std::span(texts)), Interrupted);
}

// A client must handle any input.
TEST(ResultTable, RefusesDamagedStreams) {
  QJTable table(U"Table");
  table.AddColumns({{U"T", CellType::Character, U"label"}, {U"N"}});
  table.AddRow("text", 1);
  table.AddRow("more", kMissing);
  const std::vector<std::byte> whole = BytesOf(TableBlob(table));
  const std::size_t end = 8;  // the end marker
  // A stream cut anywhere before its end marker must be refused, even when nothing is left of it.
  // Cuts within the marker aren't tested.
  for (std::size_t length = 0; length < whole.size() - end; ++length) {
    const std::vector<std::byte> part(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length));
    EXPECT_FALSE(ReadTableBlob(part)) << length;
  }
  for (std::size_t place = 0; place < whole.size(); ++place) {
    // Flips the lowest bit, the highest or all of them. The result is ignored, since a changed
    // letter, for example, can still make a valid table; reading just has to return.
    for (const int flip : {0x01, 0x80, 0xFF}) {
      std::vector<std::byte> damaged = whole;
      damaged[place] ^= std::byte(flip);
      (void)ReadTableBlob(damaged);
    }
  }
}

}  // namespace
}  // namespace zolt
