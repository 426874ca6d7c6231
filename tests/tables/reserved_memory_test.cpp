#include "tables/reserved_memory.h"

#include <sys/wait.h>

#include <array>
#include <csignal>
#include <cstring>
#include <thread>
#include <vector>

#include "runtime/process/memory_cache.h"
#include "tables/columns/cached_columns.h"
#include "tables/granted_memory.h"
#include "tables/memory_left.h"
#include "tests/await.h"
#include "tests/memory_peak.h"
#include "tests/simulated_memory.h"

namespace zolt {
namespace {

constexpr std::size_t kMegabyte = std::size_t{1} << 20;

// Memory that was granted before no longer counts then, unless it is reserved.
void AwaitEndOfGrants() { std::this_thread::sleep_for(std::chrono::milliseconds(300)); }

bool IsAvailable(std::size_t megabytes) {
  AwaitEndOfGrants();
  ReservedMemory request;
  return request.Reserve(MemoryLimit(), megabytes * kMegabyte).Ok();
}

TEST(ReservedMemoryTest, CountsUntilItIsFilled) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);  // of which 31 are for other programs
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    AwaitEndOfGrants();  // of other tests
    {
      ReservedMemory request;
      ASSERT_TRUE(request.Reserve(MemoryLimit(), 600 * kMegabyte).Ok());
      EXPECT_FALSE(IsAvailable(400));
      EXPECT_TRUE(IsAvailable(340));
      // It fills most of its memory, so that 169 are left.
      for (int part = 0; part < 5; ++part) {
        ASSERT_TRUE(request.Take(MemoryLimit(), 100 * kMegabyte).Ok());
      }
      machine.Report(1000, 300);  // another program has taken 200
      EXPECT_FALSE(IsAvailable(180));
      EXPECT_TRUE(IsAvailable(150));
      // The rest was reserved for it, but not more.
      EXPECT_TRUE(request.Take(MemoryLimit(), 100 * kMegabyte).Ok());
      EXPECT_EQ(request.Take(MemoryLimit(), 300 * kMegabyte), ZOLT_E_MEMORY_LIMIT);
      machine.Report(1000, 1000);
      ASSERT_TRUE(request.Reserve(MemoryLimit(), 600 * kMegabyte).Ok());
    }
    EXPECT_TRUE(IsAvailable(900));
  }).join();
}

// Another request has needed and freed the same memory just before.
TEST(ReservedMemoryTest, WaitsForMemoryThatWasGrantedAMomentAgo) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    AwaitEndOfGrants();  // of other tests
    ASSERT_TRUE(MemoryLimit().CheckMemLimit(600 * kMegabyte).Ok());
    ReservedMemory request;
    EXPECT_TRUE(request.Reserve(MemoryLimit(), 600 * kMegabyte).Ok());
  }).join();
}

// Each reserves at most as much as it has taken.
TEST(ReservedMemoryTest, ReservesLittleForSmallRequests) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    AwaitEndOfGrants();  // of other tests
    std::array<ReservedMemory, 100> requests;
    for (ReservedMemory& request : requests) {
      for (int part = 0; part < 64; ++part) {
        ASSERT_TRUE(request.Take(MemoryLimit(), kMegabyte / 16).Ok());
      }
    }
    machine.Report(1000, 600);
    EXPECT_TRUE(IsAvailable(500));
  }).join();
}

// The memory in use falls, which would hide that the memory granted before has been filled.
TEST(MemoryLimitTest, FindsMemoryThatWasFreedAMomentAgo) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    CacheFreedMemory();
    AwaitEndOfGrants();  // of other tests
    for (int time = 0; time < 3; ++time) {
      RowMemory rows;
      ASSERT_TRUE(MemoryLimit().Take(600 * kMegabyte, rows).Ok());
      machine.Report(1000, 400);  // filled
      rows = {};
      machine.Report(1000, 1000);
    }
  }).join();
}

// Each of the huge pages would contain a single area.
TEST(MemoryCacheTest, FillsHugePagesInSmallContainers) {
  std::thread([] {
    const SimulatedMemory machine(400, 400);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    ReleaseCachedMemory();
    CacheFreedMemory();
    constexpr std::size_t kArea = kMegabyte * 5 / 4;
    const MemoryPeak peak(getpid());
    std::vector<RowMemory> areas;
    for (int i = 0; i < 64; ++i) std::memset(areas.emplace_back(kArea).data(), 1, kArea);
    EXPECT_LT(peak.Growth(), 90 * kMegabyte);
  }).join();
}

// Lists don't use the memory that the process has retained, so the system would run out of it.
TEST(MemoryLimitTest, ReturnsRetainedMemoryForLargeAmounts) {
  std::thread([] {
    const SimulatedMemory machine(1000, 1000);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    CacheFreedMemory();
    AwaitEndOfGrants();  // of other tests
    RowMemory(100 * kMegabyte);
    const double retained = CachedMemory();
    ASSERT_GT(retained, 90 * kMegabyte);
    machine.Report(1000, 32);  // of which 31 are for other programs
    EXPECT_TRUE(MemoryLimit().CheckMemLimit(2 * kMegabyte).Ok());
    EXPECT_EQ(CachedMemory(), retained);
    (void)MemoryLimit().CheckMemLimit(50 * kMegabyte);
    EXPECT_LT(CachedMemory(), 4 * kMegabyte);  // except parts of huge pages
  }).join();
}

TEST(MemoryLimitTest, CachedColumnsAreLeftForOtherPurposes) {
  std::thread([] {
    const SimulatedMemory machine(1000, 500);
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    AwaitEndOfGrants();  // of other tests
    const double before = MemoryLeft(MemoryLimit());
    const CachedData cached(200 * kMegabyte);
    EXPECT_EQ(MemoryLeft(MemoryLimit()), before + 200 * kMegabyte);
  }).join();
}

// Otherwise a request that has succeeded could be refused when it is repeated, and the processes of a grid
// would refuse each other's requests.
TEST(GrantedMemoryTest, CountsMemoryThatAProcessReusesOnce) {
  const std::string kind = "_test_" + std::to_string(getpid());
  GrantedMemory ofAll(kind.c_str()), ofProcess(GrantedMemory::Resource::Physical);
  CacheFreedMemory();
  for (GrantedMemory* const granted : {&ofAll, &ofProcess}) {
    for (int time = 0; time < 12; ++time) {
      EXPECT_GT(granted->Grant(100 * kMegabyte, 0, 1000 * kMegabyte), 700 * kMegabyte);
      RowMemory(100 * kMegabyte);
    }
  }
}

// Threads take small amounts without a check.
TEST(GrantedMemoryTest, KeepsAReserveWhileMemoryIsFilled) {
  GrantedMemory granted(GrantedMemory::Resource::Physical);
  EXPECT_EQ(granted.Grant(100 * kMegabyte, 0, 1000 * kMegabyte), 1000 * kMegabyte);
  EXPECT_EQ(granted.Grant(0, 100 * kMegabyte, 1000 * kMegabyte), 884 * kMegabyte);
}

// What others were granted since then would no longer count.
TEST(GrantedMemoryTest, ForgetsWhatAProcessHasReusedLongAgo) {
  const std::string kind = "_test_" + std::to_string(getpid());
  GrantedMemory granted(kind.c_str()), ofOther(kind.c_str());
  CacheFreedMemory();
  Await([&] {  // on a busy machine, the grants may end before they have been compared
    for (int time = 0; time < 12; ++time) RowMemory(100 * kMegabyte);
    AwaitEndOfGrants();
    EXPECT_EQ(granted.Grant(600 * kMegabyte, 0, 1000 * kMegabyte), 1000 * kMegabyte);
    return ofOther.Grant(600 * kMegabyte, 0, 1000 * kMegabyte) == 400 * kMegabyte;
  });
}

TEST(GrantedMemoryTest, ForgetsWhatKilledProcessesHaveReserved) {
  const std::string kind = "_test_" + std::to_string(getpid());
  GrantedMemory granted(kind.c_str());
  granted.AddReserved(1);
  std::array<int, 2> ready;
  ASSERT_EQ(pipe(ready.data()), 0);
  const pid_t process = fork();
  if (process == 0) {
    GrantedMemory other(kind.c_str());
    other.AddReserved(100);
    (void)!write(ready[1], "", 1);
    for (;;) pause();
  }
  char byte;
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  EXPECT_EQ(granted.Reserved(), 101);
  kill(process, SIGKILL);
  ASSERT_EQ(waitpid(process, nullptr, 0), process);
  EXPECT_EQ(granted.Reserved(), 1);

  GrantedMemory successor(kind.c_str());
  successor.AddReserved(10);
  EXPECT_EQ(granted.Reserved(), 11);
  EXPECT_EQ(successor.Reserved(), 11);
  for (const int end : ready) close(end);
}

}  // namespace
}  // namespace zolt
