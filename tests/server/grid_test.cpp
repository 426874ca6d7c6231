// Table actions that several processes carry out together. Threads stand for the processes.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <set>
#include <thread>

#include "client/tables.h"
#include "server/captain.h"
#include "server/records.h"
#include "server/server.h"
#include "server/signature.h"
#include "tables/columns/row_layout.h"
#include "tests/threads/thread_grid.h"
#include "threads/tables.h"

namespace zolt {
namespace {

constexpr int kWorkers = 3;
constexpr std::uint64_t kSigningKey = 4711;

class GridTest : public testing::Test {
 protected:
  GridTest() {
    const auto group = std::make_shared<ThreadCommunicator::Shared>(kWorkers + 1);
    const ServerOptions options{.signingKey = kSigningKey, .memoryPercent = 100};
    for (int rank = 0; rank <= kWorkers; ++rank) grids.push_back(std::make_unique<ThreadGrid>(group, rank));
    for (int rank = 0; rank < kWorkers; ++rank) {
      captains.push_back(std::make_unique<Captain>(*host, *grids[static_cast<std::size_t>(rank)], options));
    }
    general = std::make_unique<Server>(*host, *grids.back(), options);
    std::vector<std::jthread> starting;
    for (const auto& captain : captains) starting.emplace_back([&] { EXPECT_TRUE(captain->Start().Ok()); });
    EXPECT_TRUE(general->Start().Ok());
    address.port = general->Port();
  }
  ~GridTest() override { general.reset(); }

  InstanceState& Process(std::size_t rank) {
    return rank < kWorkers ? captains[rank]->Instance() : general->Instance();
  }
  std::vector<SharedTable> Tables(std::size_t rank) { return Process(rank).Kept<LoadedTables>().list.All(); }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::vector<std::unique_ptr<ThreadGrid>> grids;
  std::vector<std::unique_ptr<Captain>> captains;
  std::unique_ptr<Server> general;
  ServerAddress address;
};

TEST_F(GridTest, SpreadsTheRowsOfATable) {
  constexpr int kRows = 100'000;
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < kRows; row += 1000) {
      std::vector<double> values(1000);
      for (int i = 0; i < 1000; ++i) values[static_cast<std::size_t>(i)] = row + i;
      upload.Send(std::as_bytes(std::span(values)));
    }
    upload.Finish();
  }

  std::set<double> found;
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    ASSERT_EQ(Tables(rank).size(), 1u);
    const TableFile& file = *Tables(rank).front()->file;
    EXPECT_EQ(file.liveRows, kRows);
    EXPECT_EQ(file.LocalRows() == 0, rank == kWorkers);
    for (const TableFile::Place& place : file.Blocks()) {
      for (std::int64_t row = 0; row < place.block->rows; ++row) {
        double value;
        std::memcpy(&value, place.block->stored.data() + row * 8, sizeof value);
        found.insert(value);
      }
    }
  }
  EXPECT_EQ(found.size(), std::size_t{kRows});

  AskDrop(address, "rows");
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_TRUE(Tables(rank).empty());
}

TEST_F(GridTest, LimitsASignedRequestInAllProcesses) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < 100; ++row) upload.Send(RowWriter(layout).Add(static_cast<double>(row)).Take());
    upload.Finish();
  }
  {
    constexpr std::int32_t kNumRows = 18;
    const std::string token = MakeToken(kSigningKey, {.action = kNumRows, .rowFilter = U"x < 10"});
    QJPLIM_ACTION header = MakeHeader(kNumRows, "ROWS");
    header.flags |= flag::isSigned;
    Connection connection(address);
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.ProveRight();
    connection.Expect();
    EXPECT_EQ(connection.Read<std::int64_t>(), 10);
  }
}

TEST_F(GridTest, ChangesASettingInAllProcesses) {
  constexpr std::int32_t kSetParm = 49;
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kMemoryPercent;
  for (const double percent : {250.0, 0.0, 40.0, std::nan("")}) {
    parameters.value = percent;
    Connection connection(address);
    connection.Write(MakeHeader(kSetParm));
    connection.ProveRight();
    connection.Write(parameters);
    connection.Expect();
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_EQ(Process(rank).memoryPercent, 40);

  Connection stranger(address);
  stranger.Write(MakeHeader(kSetParm));
  stranger.AnswerChallenge(0);
  EXPECT_EQ(stranger.ReadStatus().status, ZOLT_E_REQUEST_872);
}

// Or the test never ends.
TEST_F(GridTest, KeepsNothingOfAnUploadThatFails) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    upload.Send(std::vector<std::byte>(8000));
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    TableList::Reservation name;
    while (Process(rank).Kept<LoadedTables>().list.Reserve("ROWS", name).Failed()) std::this_thread::yield();
  }
}

}  // namespace
}  // namespace zolt
