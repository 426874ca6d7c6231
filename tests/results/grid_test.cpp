// Tables and results that several processes hold together.
#include <gmock/gmock.h>

#include "client/results.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/tables.h"
#include "results/save.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

TEST_F(GridTest, PacksTheRowsOfAllProcesses) {
  Start();
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = 8});
    std::vector<double> values(256 * 1024);
    for (double block = 0; block < 6; ++block) {
      std::ranges::fill(values, block);
      upload.Send(std::as_bytes(std::span(values)));
    }
    upload.Finish();
  }
  const PackedTable packed = AskPacking(address, {"T"}, Packing::Compress);
  std::size_t stored = 0;
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    SharedTable table;
    ASSERT_TRUE(Process(rank).Kept<LoadedTables>().list.Find(packed.copy, table).Ok());
    EXPECT_EQ(table->file->LocalRows() > 0, rank < kWorkers);
    stored += table->file->StoredBytes();
  }
  const std::span<const QJTabColumn> report = packed.report.Columns();
  EXPECT_EQ(report[1].TextAt(2), "12MB");
  EXPECT_EQ(report[1].TextAt(3), NumberToText(static_cast<double>(stored) / 1024, 4) + "KB");
  EXPECT_EQ(AskSummary(address, {packed.copy}).at(0).sum, 15 * 256 * 1024);
}

// What one process does in a request that nobody has asked for.
struct Participant {
  Participant(QJHandle& host, std::shared_ptr<ThreadCommunicator::Shared> group, int rank)
      : grid(std::move(group), rank),
        instance(host, grid, rank == 2 ? Role::General : Role::Captain, {.memoryPercent = 100}) {
    ccx.Join(grid.World().Duplicate());
  }

  ThreadGrid grid;
  InstanceState instance;
  ClientLink nobody{nullptr, instance.end};
  RequestContext ccx{instance, nobody};
};

TEST(SaveResultTables, InTheProcessThatIsNamed) {
  const auto host = CreateHostHandle();
  const auto group = std::make_shared<ThreadCommunicator::Shared>(3);
  std::array<std::vector<std::int64_t>, 3> blocks;
  std::vector<std::jthread> threads;
  for (int rank = 0; rank < 3; ++rank) {
    threads.emplace_back([&, rank] {
      Participant process(*host, group, rank);
      QJTable table(U"Recommendation");
      table.AddColumns({{U"Item", CellType::Character, U"", 5}, {U"Rating"}});
      const RowLayout layout = LayOutRecords(table);
      ServerTable temporary = NewTable(process.instance, "T");
      temporary.columns = layout.Columns();
      temporary.file = std::make_shared<TableFile>(layout.RowLength(), MemoryLimit{0, 0});
      if (rank == 2) table.AddRow("bread", 5);
      if (rank == 2) table.AddRow("butter", 4);
      for (const int target : {1, -1, 0, 1}) {
        EXPECT_TRUE(SaveQJTabToTempTbl(process.ccx, table, temporary, target).Ok());
      }
      for (const auto& [block, first, marks] : temporary.file->Blocks()) {
        blocks[static_cast<std::size_t>(rank)].push_back(block->rows);
        EXPECT_EQ(std::memcmp(block->stored.data() + 16, "butte", 5), 0);
      }
    });
  }
  threads.clear();
  EXPECT_THAT(blocks, ElementsAre(ElementsAre(2), ElementsAre(2, 2), testing::IsEmpty()));
}

}  // namespace
}  // namespace zolt
