// Tables and results of several processes.
#include <gmock/gmock.h>

#include "client/results.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/tables.h"
#include "tables/columns/row_layout.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

TEST_F(GridTest, CompressesTheRowsOfAllProcesses) {
  Start();
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = 8});
    std::vector<double> values(256 * 1024);
    // Each block repeats a single value, which compresses well. Six blocks of 256 * 1024 numbers
    // of 8 bytes make the 12MB expected below.
    for (double block = 0; block < 6; ++block) {
      std::ranges::fill(values, block);
      upload.Send(std::as_bytes(std::span(values)));
    }
    upload.Finish();
  }
  const CompressionResult packed = AskCompression(address, {"T"}, CompressionMode::Compress);
  std::size_t stored = 0;
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    SharedTable table;
    ASSERT_TRUE(Process(rank).Data<LoadedTables>().list.Find(packed.copy, table).Ok());
    // The last rank, kWorkers, knows the table but holds none of its rows.
    EXPECT_EQ(table->file->LocalRows() > 0, rank < kWorkers);
    stored += table->file->StoredBytes();
  }
  const std::span<const QJTabColumn> report = packed.report.Columns();
  EXPECT_EQ(report[1].TextAt(2), "12MB");
  // The report must show the sum over the processes, not the share of one.
  EXPECT_EQ(report[1].TextAt(3), NumberToText(static_cast<double>(stored) / 1024, 4) + "KB");
  // 0 + 1 + 2 + 3 + 4 + 5 = 15, each 256 * 1024 times.
  EXPECT_EQ(AskSummary(address, {packed.copy}).at(0).sum, 15 * 256 * 1024);
}

}  // namespace
}  // namespace zolt
