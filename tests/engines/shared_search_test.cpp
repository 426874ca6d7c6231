// Searches that one process controls and all processes evaluate with their rows.
#include "engines/optimizer/shared_search.h"

#include <gmock/gmock.h>

#include <numeric>

#include "host/api/interruption.h"
#include "request/instance.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// Ranks run from 0 to 2. Rank 2 takes the General role and the other two are Captains.
constexpr int kProcesses = 3;

// A process of a grid that takes part in a request without a client. The last one is the coordinator.
struct Participant {
  Participant(QJHandle& host, std::shared_ptr<ThreadCommunicator::Shared> group, int rank)
      : grid(std::move(group), rank),
        instance(host, grid, rank == kProcesses - 1 ? Role::General : Role::Captain,
                 {.threads = 2, .memoryPercent = 100}) {
    ccx.Join(grid.World().Duplicate());
  }

  // The order of these members matters. The instance is built on the grid, the link on the
  // instance's `end`, and the context on the instance and the link. Destruction runs in reverse,
  // so each is gone before what it refers to.
  ThreadGrid grid;
  InstanceState instance;
  ClientLink noClient{nullptr, instance.end};
  RequestContext ccx{instance, noClient};
};

// Contributions of each process to the sums.
struct Sums {
  RequestContext& ccx;
  std::vector<std::size_t> lengths{};
  double sum = 0;
  // The callback captures `this`, so a Sums must stay where it was built. `lengths` records each
  // query this process is asked to evaluate, in order.
  SharedSearch search{ccx, [this](std::span<const double> asked) {
                        lengths.push_back(asked.size());
                        sum = std::accumulate(asked.begin(), asked.end(), 0.0);
                        AddOverGrid(ccx.Grid(), {&sum, 1});
                        // The sign is tested after the contributions are added up, so a query of
                        // -1 gives -3 with three processes and makes the evaluation fail.
                        return sum < 0 ? ZOLT_E_INVALID_OPTION : Status();
                      }};
};

void RunOnGrid(const std::function<void(Sums& sums)>& request) {
  const auto host = CreateHostHandle();
  const auto group = std::make_shared<ThreadCommunicator::Shared>(kProcesses);
  // Declared last, so the threads are joined before the host and the group they use by reference
  // are destroyed.
  std::vector<std::jthread> threads;
  for (int rank = 0; rank < kProcesses; ++rank) {
    threads.emplace_back([&, rank] {
      Participant process(*host, group, rank);
      Sums sums{process.ccx};
      request(sums);
    });
  }
}

TEST(SharedSearch, SumsOverAllProcessesForAnyLength) {
  // Long and short queries alternate and one is empty, so a length left over from the previous
  // query would show up.
  const std::vector<std::size_t> lengths{1, 0, 126, 127, 100'000, 128, 2};
  RunOnGrid([&](Sums& sums) {
    // The second round shows that a search can be run again after it has ended.
    for (int round = 0; round < 2; ++round) {
      sums.lengths.clear();
      const Status status = sums.search.Run([&]() -> Status {
        for (const std::size_t length : lengths) {
          std::vector<double> query(length);
          // The query is 1, 2, ..., n, so each process contributes n(n + 1) / 2. For length 2 that
          // is 3, and 9 over three processes; for length 0 the total is 0.
          std::iota(query.begin(), query.end(), 1);
          RETURN_IF_FAILED(sums.search.Evaluate(query));
          const auto n = static_cast<double>(length);
          EXPECT_EQ(sums.sum, kProcesses * n * (n + 1) / 2);
        }
        return {};
      });
      EXPECT_TRUE(status.Ok());
      // Checked in each process, whether or not it controls the search: all of them must have
      // evaluated the same queries in the same order.
      EXPECT_EQ(sums.lengths, lengths);
    }
  });
}

TEST(SharedSearch, EndsInAllProcessesInEveryCase) {
  RunOnGrid([](Sums& sums) {
    // Evaluates a single number and then ends the search as `then` says. A failed evaluation
    // returns first, so `then` isn't reached.
    const auto run = [&](double query, const std::function<Status()>& then) {
      return sums.search.Run([&]() -> Status {
        RETURN_IF_FAILED(sums.search.Evaluate({&query, 1}));
        return then();
      });
    };
    // All runs use the same search, so each one also shows that the failure before it left the
    // processes able to start together again.
    EXPECT_EQ(run(1, [] { return ZOLT_E_NO_START_POINT; }), ZOLT_E_NO_START_POINT);
    // The exception must come back as the status of Run. If it left the thread's function, the
    // whole test program would be terminated.
    EXPECT_EQ(run(1, []() -> Status { throw Interrupted{ZOLT_E_TIMEOUT}; }), ZOLT_E_TIMEOUT);
    EXPECT_EQ(run(-1, [] { return Status(); }), ZOLT_E_INVALID_OPTION);
    EXPECT_TRUE(run(1, [] { return Status(); }).Ok());
  });
}

}  // namespace
}  // namespace zolt
