// Table actions that several processes carry out together. Threads stand for the processes.
#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <thread>

#include "client/tables.h"
#include "server/actions.h"
#include "server/receive.h"
#include "server/serve.h"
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
  struct Process {
    Process(QJHandle& host, std::shared_ptr<ThreadCommunicator::Shared> group, int rank, Role role)
        : grid(std::move(group), rank),
          instance(host, grid, role, {.signingKey = kSigningKey, .memoryPercent = 100}) {}

    ThreadGrid grid;
    InstanceState instance;
  };

  GridTest() {
    const auto group = std::make_shared<ThreadCommunicator::Shared>(kWorkers + 1);
    for (int rank = 0; rank <= kWorkers; ++rank) {
      processes.push_back(
          std::make_unique<Process>(*host, group, rank, rank < kWorkers ? Role::Captain : Role::General));
    }
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    address = {"127.0.0.1", listener->Port()};
  }

  // Takes part in one request.
  static void Follow(InstanceState& instance) {
    ClientLink nobody(nullptr, instance.end);
    RequestContext ccx(instance, nobody);
    (void)Perform(ccx, [&]() -> Status {
      ccx.Join(instance.grid.World().Duplicate());
      ccx.Grid().Broadcast(ccx.header, kWorkers);
      ccx.Grid().Broadcast(ccx.body.representation, kWorkers);
      ShareGrant(ccx);
      RETURN_IF_FAILED(ReceiveWhereAndStuff(ccx));
      const Action& action = *FindAction(ccx.header.action);
      RETURN_IF_FAILED(CheckAccess(ccx, action.use));
      return action.run(ccx);
    });
  }

  // Serves one request in all processes while the client runs.
  template <typename Client>
  void With(Client client) {
    std::vector<std::jthread> threads;
    for (int rank = 0; rank < kWorkers; ++rank) {
      threads.emplace_back([this, rank] { Follow(processes[static_cast<std::size_t>(rank)]->instance); });
    }
    threads.emplace_back([this] { Serve(processes.back()->instance, admission, listener->Accept()); });
    client();
  }

  std::vector<SharedTable> Tables(std::size_t rank) const {
    return processes[rank]->instance.Kept<LoadedTables>().list.All();
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::vector<std::unique_ptr<Process>> processes;
  std::unique_ptr<QJListener> listener;
  ServerAddress address;
  StatusBlock figures;
  const std::atomic<int> limit = 10;
  Admission admission{limit, figures};
};

TEST_F(GridTest, SpreadsTheRowsOfATable) {
  constexpr int kRows = 100'000;
  RowLayout layout;
  layout.AddNumVar(U"x");
  With([&] {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < kRows; row += 1000) {
      std::vector<double> values(1000);
      for (int i = 0; i < 1000; ++i) values[static_cast<std::size_t>(i)] = row + i;
      upload.Send(std::as_bytes(std::span(values)));
    }
    upload.Finish();
  });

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

  With([&] { AskDrop(address, "rows"); });
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_TRUE(Tables(rank).empty());
}

TEST_F(GridTest, LimitsASignedRequestInAllProcesses) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  With([&] {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < 100; ++row) upload.Send(RowWriter(layout).Add(static_cast<double>(row)).Take());
    upload.Finish();
  });
  With([&] {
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
  });
}

TEST_F(GridTest, KeepsNothingOfAnUploadThatFails) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  With([&] {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    upload.Send(std::vector<std::byte>(8000));
  });
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    TableList::Reservation name;
    EXPECT_TRUE(processes[rank]->instance.Kept<LoadedTables>().list.Reserve("ROWS", name).Ok());
  }
}

}  // namespace
}  // namespace zolt
