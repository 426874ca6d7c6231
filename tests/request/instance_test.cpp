#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "request/request.h"
#include "runtime/process/machine_memory.h"
#include "runtime/process/memory_cache.h"
#include "tables/memory.h"
#include "tests/simulated_memory.h"
#include "threads/pool.h"

namespace zolt {
namespace {

double ResidentMegabytes() {
  std::ifstream report("/proc/self/statm");
  double size = 0, resident = 0;
  report >> size >> resident;
  return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// Each thread allocates and frees 32 MB in small blocks.
Status AllocateManyBlocks(PoolThread&) {
  constexpr std::size_t kBlocks = 32;
  std::vector<std::vector<char>> blocks;
  blocks.reserve(kBlocks);  // no small allocation separates the blocks
  while (blocks.size() < kBlocks) blocks.emplace_back(1 << 20, 'x');
  return {};
}

TEST(InstanceTest, MemoryOfThreadsIsReleasedAfterALongRequest) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "Sanitizers don't release freed memory.";
#endif
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  InstanceState instance(*host, *grid, Role::Soloist, {.threads = 4});
  ClientLink noClient(nullptr, instance.end);
  const double before = ResidentMegabytes();
  {
    RequestContext ccx(instance, noClient);
    ASSERT_TRUE(ccx.Threads().Run(AllocateManyBlocks).Ok());
    for (int i = 0; i < 3; ++i) instance.Housekeep();
    ASSERT_TRUE(ccx.Threads().Run(AllocateManyBlocks).Ok());
  }
  for (int i = 0; i < 2; ++i) instance.Housekeep();
  EXPECT_LT(ResidentMegabytes() - before, 16);
}

TEST(InstanceTest, ThreadsRetainLittleMemoryInSmallContainers) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "Sanitizers don't release freed memory.";
#endif
  std::thread([] {
    const SimulatedMemory machine(300, 300);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    const auto host = CreateHostHandle();
    const auto grid = CreateLocalGrid();
    InstanceState instance(*host, *grid, Role::Soloist, {.threads = 4});
    ClientLink noClient(nullptr, instance.end);
    RequestContext ccx(instance, noClient);
    const double before = ResidentMegabytes();
    ASSERT_TRUE(ccx.Threads().Run(AllocateManyBlocks).Ok());
    EXPECT_LT(ResidentMegabytes() - before, 40);
  }).join();
}

// Otherwise a request that has nearly used up the memory would fail when it is repeated.
TEST(InstanceTest, ARequestFindsAsMuchMemoryAsTheOneBefore) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    const auto host = CreateHostHandle();
    const auto grid = CreateLocalGrid();
    InstanceState instance(*host, *grid, Role::Soloist, {.threads = 4});
    ClientLink noClient(nullptr, instance.end);
    constexpr std::size_t kMegabyte = 1 << 20, kArea = 100 * kMegabyte;
    // Requests some memory and retains an area.
    const auto ask = [&](std::size_t megabytes) {
      const RequestContext ccx(instance, noClient);
      FreeArea(AllocateLargeArea(kArea), kArea);
      return MemoryLimit().CheckMemLimit(static_cast<double>(megabytes * kMegabyte));
    };
    for (const std::size_t megabytes : {300, 300, 600, 600}) {
      EXPECT_TRUE(ask(megabytes).Ok());
      EXPECT_GE(CachedMemory(), kArea);  // enough is left, so the next request needn't wait for new memory
    }
    for (int time = 0; time < 3; ++time) {
      EXPECT_TRUE(ask(900).Ok());
      EXPECT_LT(CachedMemory(), 4 * kMegabyte);  // except parts of huge pages
    }
  }).join();
}

TEST(InstanceTest, MemoryStaysCachedWhileClientsConnect) {
  constexpr std::size_t kBytes = 8 << 20;
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  InstanceState instance(*host, *grid, Role::Soloist, {});
  ClientLink noClient(nullptr, instance.end);
  for (int client = 0; client < 3; ++client) {
    const RequestContext ccx(instance, noClient);
    FreeArea(AllocateLargeArea(kBytes), kBytes);
    instance.Housekeep();
    EXPECT_GE(CachedMemory(), kBytes);
  }
  for (int i = 0; i < 2; ++i) instance.Housekeep();
  EXPECT_EQ(CachedMemory(), 0);
}

}  // namespace
}  // namespace zolt
