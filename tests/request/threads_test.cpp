#include <gtest/gtest.h>

#include <thread>

#include "request/action.h"
#include "request/request.h"
#include "request/request_state.h"
#include "tables/file.h"
#include "tests/thread_grid.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// A request for an action that needs little or much time.
struct TimedRequest {
  TimedRequest(InstanceState& instance, Action::Effort effort)
      : action{.code = 1, .run = kUnknownAction.run, .effort = effort},
        link(nullptr, instance.end),
        ccx(instance, link) {
    MutableStateOf(ccx).action = &action;
    MutableStateOf(ccx).visible.file = std::make_shared<TableFile>(std::size_t{8}, MemoryLimit());
  }
  std::size_t Threads() { return ccx.Threads().Size(); }

  const Action action;
  ClientLink link;
  RequestContext ccx;
};

TEST(Threads, AreSharedByShortRequests) {
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  InstanceState instance(*host, *grid, Role::Soloist, {.threads = 8});
  for (int i = 0; i < 10; ++i) {
    TimedRequest first(instance, Action::Effort::Little);
    TimedRequest idle(instance, Action::Effort::Little);  // doesn't need threads yet
    EXPECT_EQ(first.Threads(), 8);
    TimedRequest second(instance, Action::Effort::Little);
    EXPECT_EQ(second.Threads(), 4);
    TimedRequest longer(instance, Action::Effort::Any);
    EXPECT_EQ(longer.Threads(), 8);
  }
}

// A process of a grid with these machines. It has some of 60 rows.
struct GridProcess {
  const char* machines;  // a letter for each process; the last one is the coordinator's
  int rank;
  std::int64_t rows;
};

std::size_t ThreadsOf(const GridProcess& process, const ServerOptions& options = {}) {
  const std::string_view machines = process.machines;
  const auto size = static_cast<int>(machines.size());
  const auto host = CreateHostHandle();
  ThreadGrid grid(std::make_shared<ThreadCommunicator::Shared>(size), process.rank);
  InstanceState instance(*host, grid, process.rank == size - 1 ? Role::General : Role::Captain, options);
  instance.hosts.clear();
  for (const char machine : machines) instance.hosts.emplace_back(1, machine);
  TimedRequest request(instance, Action::Effort::Any);
  const auto file = std::make_shared<TableFile>(std::size_t{1}, MemoryLimit());
  EXPECT_TRUE(file->AddBufToFile(std::vector<std::byte>(static_cast<std::size_t>(process.rows))).Ok());
  file->globalRows = 60;
  MutableStateOf(request.ccx).visible.file = file;
  return request.Threads();
}

TEST(Threads, WorkersOnTheSameMachineShareItsProcessors) {
  const std::size_t all = std::thread::hardware_concurrency();
  const std::string many(all + 2, 'a');
  const std::pair<GridProcess, std::size_t> cases[] = {
      {{"aaaa", 1, 20}, (all + 2) / 3},
      {{"aaaa", 3, 0}, all},
      {{"abba", 0, 20}, all},
      {{"abba", 2, 20}, (all + 1) / 2},
      {{many.c_str(), 0, 1}, 1},
      // Partitions can be very different.
      {{"aaaa", 0, 0}, (all + 2) / 3},
      {{"aaaa", 1, 60}, all},
      {{"aaaa", 2, 45}, std::max((all + 2) / 3, all * 3 / 4)},
  };
  for (const auto& [process, expected] : cases) {
    EXPECT_EQ(ThreadsOf(process), expected) << process.machines << ' ' << process.rank << ' ' << process.rows;
    EXPECT_EQ(ThreadsOf(process, {.threads = 5}), 5);
    EXPECT_EQ(ThreadsOf(process, {.pinThreads = true}), all);
  }
}

}  // namespace
}  // namespace zolt
