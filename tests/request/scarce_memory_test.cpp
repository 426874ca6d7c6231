#include "request/scarce_memory.h"

#include <array>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <vector>

#include "host/api/interruption.h"
#include "host/api/small_amounts.h"
#include "request/request.h"
#include "tests/simulated_memory.h"

namespace zolt {
namespace {

// Runs a step on a machine with this memory in megabytes: all, and what is available. The step can begin
// requests to a server there.
using BeginRequest = std::function<std::unique_ptr<RequestContext>()>;
using Step = std::function<void(const SimulatedMemory& machine, const BeginRequest& begin)>;
void RunOnMachine(std::int64_t total, std::int64_t available, int threads, const Step& step) {
  std::thread([&] {
    const SimulatedMemory machine(total, available);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    const auto host = CreateHostHandle();
    const auto grid = CreateLocalGrid();
    InstanceState instance(*host, *grid, Role::Soloist, {.threads = threads});
    ClientLink noClient(nullptr, instance.end);
    step(machine, [&] { return std::make_unique<RequestContext>(instance, noClient); });
  }).join();
}

// Both have some memory, and both need more than is left.
TEST(ScarceMemoryTest, LetsOneOfTwoRequestsContinue) {
  RunOnMachine(1000, 1000, 2, [](const auto& machine, const auto& begin) {
    const auto take = [](RequestContext& ccx, std::size_t megabytes) {
      return ccx.Threads().Run(1, [=](PoolThread&) { return CheckInterruption(megabytes << 20), Status(); });
    };
    std::array<std::unique_ptr<RequestContext>, 2> requests;
    for (auto& request : requests) {
      request = begin();
      ASSERT_TRUE(take(*request, 50).Ok());
    }
    machine.Report(1000, 50);

    std::array<std::future<Status>, 2> outcomes;
    std::promise<std::size_t> refused;
    for (std::size_t i = 0; i < 2; ++i) {
      outcomes[i] = std::async(std::launch::async, [&, i] {
        const Status status = take(*requests[i], 100);
        if (status.Failed()) refused.set_value(i);
        return status;
      });
    }
    const std::size_t first = refused.get_future().get();
    EXPECT_EQ(outcomes[first].get(), ZOLT_E_MEMORY_LIMIT);
    machine.Report(1000, 500);
    EXPECT_TRUE(outcomes[1 - first].get().Ok());
    requests[first].reset();

    machine.Report(1000, 50);
    EXPECT_EQ(take(*requests[1 - first], 100), ZOLT_E_MEMORY_LIMIT);  // nobody else could free any
  });
}

// Each is small, but not all together.
TEST(ScarceMemoryTest, ChecksManyShortLists) {
  RunOnMachine(1000, 10, 1, [](const auto&, const auto& begin) {
    const auto request = begin();
    for (const auto& [lists, expected] : {std::pair(10, Status()), {1000, ZOLT_E_MEMORY_LIMIT}}) {
      const auto allocate = [count = lists](PoolThread&) {
        for (int list = 0; list < count; ++list) CheckInterruption(4096);
        return Status();
      };
      EXPECT_EQ(request->Threads().Run(1, allocate), expected);
    }
  });
}

// Otherwise the other threads would go on without the memory that one of them was refused.
TEST(ScarceMemoryTest, RefusesSmallAmountsAsLongAsOneIsDue) {
  RunOnMachine(1000, 10, 1, [](const auto& machine, const auto& begin) {
    const auto request = begin();
    SmallAmounts small;
    const SharedSmallAmounts counted(small);
    const auto allocate = [&](int lists) {
      return request->Threads().Run(1, [=](PoolThread&) {
        for (int list = 0; list < lists; ++list) CheckInterruption(4096);
        return Status();
      });
    };
    EXPECT_EQ(allocate(1000), ZOLT_E_MEMORY_LIMIT);
    EXPECT_EQ(allocate(1), ZOLT_E_MEMORY_LIMIT);
    machine.Report(1000, 500);
    EXPECT_EQ(allocate(1), Status());
  });
}

// A small container on a machine with many processors.
TEST(ScarceMemoryTest, LeavesAReserveForTheThreadsOfFurtherRequests) {
  RunOnMachine(300, 300, 32, [](const auto&, const auto& begin) {
    std::vector<std::unique_ptr<RequestContext>> requests;
    const auto beginUpTo = [&](std::size_t count) {
      while (requests.size() < count) {
        requests.push_back(begin());
        (void)requests.back()->Threads();
      }
    };
    const auto ask = [](double megabytes) { return MemoryLimit().CheckMemLimit(megabytes * (1 << 20)); };
    beginUpTo(2);
    EXPECT_EQ(ask(260), ZOLT_E_MEMORY_LIMIT);
    beginUpTo(40);
    EXPECT_EQ(ask(160), ZOLT_E_MEMORY_LIMIT);
    EXPECT_EQ(ask(140), Status());
  });
}

}  // namespace
}  // namespace zolt
