// Compressed and decompressed copies of tables.
#include <gmock/gmock.h>

#include <random>

#include "client/columns.h"
#include "client/frequencies.h"
#include "client/results.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tests/actions/actions_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

using CompressedRow = std::pair<std::string, double>;

// Checks that copies made by compressing or decompressing a table hold the same rows, and that the
// reports on them give the right sizes. Upload sends rows through the client, AskCompression has
// the service make a copy, and RowsOf reads that copy from the service's own blocks, without a
// request in between. Values extracts the texts of a report, which come in the order source, copy,
// full size, compressed size and ratio. Texts have to be padded to three characters, because
// RowsOf returns the blanks as well.
class CompressTest : public ActionsTest {
 protected:
  // The columns are unaligned.
  void Upload(const std::string& name, const std::vector<CompressedRow>& rows, Text partitionBy = {}) {
    // One byte before `kind`, one between it and `x`, and two at the end belong to no column. `x`
    // starts at byte 5, so numbers have to be copied with memcpy.
    constexpr std::int32_t kLength = 15;
    qjVarList columns;
    qjVar kind = CharacterColumn(U"kind", 3);
    kind.offset = 1;
    columns.AddVar(std::move(kind));
    qjVar x = NumericColumn(U"x");
    x.offset = 5;
    columns.AddVar(std::move(x));

    // Blanks fill the gaps and pad texts shorter than three characters.
    std::vector<std::byte> bytes(rows.size() * kLength, std::byte{' '});
    std::byte* place = bytes.data();
    for (const auto& [text, number] : rows) {
      std::memcpy(place + 1, text.data(), text.size());
      std::memcpy(place + 5, &number, sizeof number);
      place += kLength;
    }
    TableUpload upload(address, name, columns,
                       {.recordLength = kLength, .partitionBy = std::move(partitionBy)});
    upload.Send(bytes);
    upload.Finish();
  }

  SharedTable Find(const std::string& name) {
    SharedTable table;
    EXPECT_TRUE(instance->Data<LoadedTables>().list.Find(name, table).Ok()) << name;
    return table;
  }

  std::vector<CompressedRow> RowsOf(const std::string& name) {
    const SharedTable table = Find(name);
    // A copy may place its columns differently, so offsets come from the table that is read and
    // not from Upload.
    const std::int32_t kind = (*table->columns)[0].offset, x = (*table->columns)[1].offset;
    std::vector<CompressedRow> rows;
    BlockReader reader;
    for (const TableFile::Place& place : table->file->Blocks()) {
      // Gives the rows in plain form for compressed and uncompressed blocks alike, so the loop can
      // step by the row length.
      const std::byte* row = reader.ResolveView(*place.block);
      for (std::int64_t left = place.block->rows; left > 0; --left, row += table->file->RowLength()) {
        double number;
        std::memcpy(&number, row + x, sizeof number);
        rows.emplace_back(std::string(reinterpret_cast<const char*>(row) + kind, 3), number);
      }
    }
    return rows;
  }

  static std::vector<std::string> Values(const QJTable& report) {
    std::vector<std::string> values;
    for (std::size_t row = 0; row < report.Rows(); ++row) {
      values.emplace_back(report.Columns()[1].TextAt(row));
    }
    return values;
  }
};

// Row i has x = i % 1000 and one of three texts in turn, a pattern that compresses well.
std::vector<CompressedRow> MakeRows(int count) {
  std::vector<CompressedRow> rows;
  for (int i = 0; i < count; ++i) rows.emplace_back(std::array{"a  ", "bc ", "def"}[i % 3], i % 1000);
  return rows;
}

TEST_F(CompressTest, KeepsTheRowsAndReportsTheirSizes) {
  const std::vector<CompressedRow> rows = MakeRows(1'000'000);
  Upload("T", rows);
  const CompressionResult packed = AskCompression(address, {"T"}, CompressionMode::Compress);
  // The reference stays valid because the service still holds the copy, so the copy must not be
  // dropped while `file` is in use.
  const TableFile& file = *Find(packed.copy)->file;
  EXPECT_GT(file.Blocks().size(), 1u);
  // Less than a quarter of the 16 million bytes that the rows take uncompressed.
  EXPECT_LT(file.StoredBytes(), 4'000'000u);
  // Compared by == within EXPECT_TRUE, so that a failure doesn't print a million rows.
  EXPECT_TRUE(RowsOf(packed.copy) == rows);
  const QJPLIM_VARINFO before = AskSummary(address, {"T"}).at(0),
                       after = AskSummary(address, {packed.copy}).at(0);
  for (const auto statistic : {&QJPLIM_VARINFO::n, &QJPLIM_VARINFO::mean, &QJPLIM_VARINFO::std}) {
    EXPECT_DOUBLE_EQ(after.*statistic, before.*statistic);
  }

  EXPECT_EQ(packed.report.Name(), U"Compress");
  const double megabytes = static_cast<double>(file.StoredBytes()) / 1024 / 1024;
  const std::string size = NumberToText(megabytes, 4) + "MB";
  // Rows of the copy count as 16 bytes, not as the 15 that were uploaded: 16,000,000 / 1024 / 1024
  // is 15.3 MB. The ratio is this size divided by the stored one.
  const std::string ratio = NumberToText(16e6 / 1024 / 1024 / megabytes, 4);
  EXPECT_THAT(Values(packed.report), ElementsAre("T", packed.copy, "15.3MB", size, ratio));

  // A table that is compressed already isn't copied. The name of the copy is empty, and the report
  // names the table itself twice.
  const CompressionResult again = AskCompression(address, {packed.copy}, CompressionMode::Compress);
  EXPECT_THAT(again.copy, IsEmpty());
  EXPECT_THAT(Values(again.report), ElementsAre(packed.copy, packed.copy, "15.3MB", size, ratio));

  const CompressionResult plain = AskCompression(address, {packed.copy}, CompressionMode::Uncompress);
  // When decompressing, the compressed size and the ratio are those of the source.
  EXPECT_THAT(Values(plain.report), ElementsAre(packed.copy, plain.copy, "15.3MB", size, ratio));
  EXPECT_FALSE(Find(plain.copy)->file->IsCompressed());
  EXPECT_TRUE(RowsOf(plain.copy) == rows);
}

TEST_F(CompressTest, LeavesIncompressibleRowsUncompressed) {
  std::mt19937_64 random;
  // 256 * 1024 numbers of 8 bytes are exactly 2 MB. The generator has its default seed, so each
  // run gets the same noise.
  std::vector<std::uint64_t> noise(256 * 1024);
  for (std::uint64_t& value : noise) value = random();
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "NOISE", *layout.Columns(), {.recordLength = 8});
    upload.Send(std::as_bytes(std::span(noise)));
    upload.Finish();
  }

  const CompressionResult packed = AskCompression(address, {"NOISE"}, CompressionMode::Compress);
  EXPECT_THAT(Values(packed.report), ElementsAre("NOISE", packed.copy, "2MB", "2MB", "1"));
  const FileBlock& block = *Find(packed.copy)->file->Blocks()[0].block;
  // Blocks that wouldn't shrink are stored as they are, byte for byte, and the ratio is 1.
  EXPECT_FALSE(block.compressed);
  EXPECT_EQ(std::memcmp(block.stored.data(), noise.data(), block.bytes), 0);
  const CompressionResult plain = AskCompression(address, {packed.copy}, CompressionMode::Uncompress);
  EXPECT_THAT(Values(plain.report), ElementsAre(packed.copy, plain.copy, "2MB", "2MB", "1"));
}

TEST_F(CompressTest, OnlyReportsTheSizeOnRequest) {
  Upload("T", MakeRows(1000));
  QJPLIM_ACTION header = MakeHeader(action::compress, "T");
  // With this count, the reply has a report but no copy. The size is that of the uploaded rows,
  // 1000 * 15 / 1024 = 14.6 KB, and the other two numbers are missing.
  header.actionCount = 1;
  Connection connection(address);
  connection.Write(header);
  connection.Authenticate();
  connection.Expect();
  // The inner parentheses keep the macro from taking the comma in the template arguments for its
  // own.
  EXPECT_THAT((connection.Read<std::array<std::int32_t, 5>>()), ElementsAre(1, 1, 0, 0, 0));
  EXPECT_THAT(Values(ReadQJTab(connection).value()), ElementsAre("T", "T", "14.6KB", ".", "."));
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);
}

TEST_F(CompressTest, CopiesVisibleRowsOnly) {
  Upload("T", MakeRows(9));
  // In these nine rows x equals the index of the row, so the rows with x = 1 and x = 5 are hidden.
  Delete("T", {1, 5});
  const CompressionResult all = AskCompression(address, {"T"}, CompressionMode::Compress);
  EXPECT_THAT(RowsOf(all.copy), SizeIs(7));
  EXPECT_EQ(AskTable(address, all.copy).info.rows, 7);
  // Both filters apply: 5 matches the clause but is deleted, which leaves 4, 6, 7 and 8.
  const CompressionResult some = AskCompression(address, {"T", U"x > 3"}, CompressionMode::Compress);
  EXPECT_THAT(RowsOf(some.copy), ElementsAre(CompressedRow("bc ", 4), CompressedRow("a  ", 6),
                                             CompressedRow("bc ", 7), CompressedRow("def", 8)));
  // A copy without rows is still a table. Its size is 0KB, and there is no ratio to report.
  const CompressionResult none = AskCompression(address, {"T", U"x > 8"}, CompressionMode::Compress);
  EXPECT_THAT(RowsOf(none.copy), IsEmpty());
  EXPECT_THAT(Values(none.report), ElementsAre("T", none.copy, "0KB", ".", "."));
}

TEST_F(CompressTest, KeepsLevels) {
  RowLayout layout;
  layout.AddChrVar(U"kind", 8);
  TableUpload upload(address, "T", *layout.Columns(), {.recordLength = 8, .withLevels = true});
  // Three rows of 8 characters with two different values, so both the table and its copy have two
  // levels.
  upload.Send(std::as_bytes(std::span<const char>("b       a       b       ", 24)));
  upload.Finish();
  const CompressionResult packed = AskCompression(address, {"T"}, CompressionMode::Compress);
  for (const std::string& name : {std::string("T"), packed.copy}) {
    const std::vector<ColumnLevels> found = AskClassLevels(address, name);
    ASSERT_THAT(found, SizeIs(1)) << name;
    EXPECT_THAT(found[0].levels, SizeIs(2)) << name;
    EXPECT_TRUE(Find(name)->levels) << name;
  }
}

TEST_F(CompressTest, KeepsPartitions) {
  // The length is given because the text would otherwise end before its final zero character.
  Upload("T", MakeRows(3000), Text(U"kind\0", 5));
  const CompressionResult packed =
      AskCompression(address, {"T", U"kind ne 'bc' and x < 10"}, CompressionMode::Compress);
  const SharedTable table = Find(packed.copy);
  // The partition of "bc" has lost all its rows and doesn't exist in the copy.
  ASSERT_THAT(table->partitions->partitions, SizeIs(2));
  const Partition* const last = table->partitions->Find("def");
  ASSERT_TRUE(last);
  // x < 10 holds for 30 of the 3000 rows, ten for each value of `kind`.
  EXPECT_EQ(last->rows, 10);
  EXPECT_EQ(AskNumRows(address, {packed.copy, U"kind = 'def'"}), 10);
}

}  // namespace
}  // namespace zolt
