#include "runtime/process/machine_memory.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <span>
#include <vector>

#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

class ControlGroups : public testing::Test {
 protected:
  ~ControlGroups() override { std::filesystem::remove_all(root); }
  void Write(const std::string& group, const std::string& name, const std::string& text) const {
    std::filesystem::create_directories(root + group);
    std::ofstream(root + group + "/" + name) << text;
  }
  const std::string root = testing::TempDir() + "zolt_groups_" + std::to_string(getpid());
};

TEST_F(ControlGroups, LimitTheProcessesInThem) {
  const std::string groups = "4:cpu:/other\n0::/system.slice/zolt.service\n";
  EXPECT_EQ(FindLimitedGroup(root, groups), "");
  Write("/system.slice/zolt.service", "memory.max", "max\n");
  Write("/system.slice", "memory.max", "4000000000\n");
  EXPECT_EQ(FindLimitedGroup(root, groups), root + "/system.slice");
  Write("/system.slice/zolt.service", "memory.max", "3000000000\n");
  const std::string service = root + "/system.slice/zolt.service";
  EXPECT_EQ(FindLimitedGroup(root, groups), service);
  EXPECT_EQ(FindLimitedGroup(root, "4:cpu:/other\n"), "");

  Write("/system.slice/zolt.service", "memory.current", "2500000000\n");
  Write("/system.slice/zolt.service", "memory.stat",
        "anon 900000000\nfile 1600000000\ninactive_file 1000000000\nactive_file 500000000\n");
  const auto state = MemoryOfGroup(service);
  ASSERT_TRUE(state);
  EXPECT_EQ(state->total, 3e9);
  EXPECT_EQ(state->used, 1e9);
}

TEST_F(ControlGroups, OfVersion1LimitTheProcessesInThem) {
  const std::string groups = "4:memory:/slice/service\n1:name=systemd:/\n0::/\n";
  const std::string service = root + "/memory/slice/service";
  Write("/memory", "memory.limit_in_bytes", "9223372036854771712\n");
  EXPECT_EQ(FindLimitedGroup(root, groups), "");
  Write("/memory/slice", "memory.limit_in_bytes", "4000000000\n");
  Write("/memory/slice/service", "memory.limit_in_bytes", "3000000000\n");
  EXPECT_EQ(FindLimitedGroup(root, groups), service);

  Write("/memory/slice/service", "memory.usage_in_bytes", "2500000000\n");
  Write("/memory/slice/service", "memory.stat",
        "inactive_file 1\ntotal_inactive_file 1000000000\ntotal_active_file 500000000\n");
  const auto state = MemoryOfGroup(service);
  ASSERT_TRUE(state);
  EXPECT_EQ(state->total, 3e9);
  EXPECT_EQ(state->used, 1e9);
}

// A container can't see control groups above its own.
TEST_F(ControlGroups, CanBeTheRoot) {
  Write("", "memory.max", "2000000000\n");
  EXPECT_EQ(FindLimitedGroup(root, "0::/\n"), root);
}

// Adjacent small free areas must be merged to serve a large allocation, in whatever order they were freed.
TEST(FreedAreas, AreMerged) {
  constexpr std::size_t kSmall = (std::size_t{3} << 20) + 100;
  CacheFreedMemory();
  ReleaseCachedMemory();
  std::vector<void*> areas;
  for (int i = 0; i < 8; ++i) areas.push_back(AllocateLargeArea(kSmall));
  for (std::size_t i = 0; i < areas.size(); ++i) std::memset(areas[i], static_cast<int>(i), kSmall);
  for (std::size_t i = 0; i < areas.size(); ++i) {
    EXPECT_EQ(static_cast<const char*>(areas[i])[kSmall - 1], static_cast<char>(i));
  }
  for (const std::size_t i : {3u, 1u, 2u, 7u, 0u, 5u, 6u, 4u}) FreeArea(areas[i], kSmall);
  const double all = CachedMemory();
  ASSERT_GT(all, 8 * kSmall);

  void* const whole = AllocateLargeArea(static_cast<std::size_t>(all));
  EXPECT_EQ(CachedMemory(), 0);
  std::memset(whole, 1, static_cast<std::size_t>(all));
  FreeArea(whole, static_cast<std::size_t>(all));
  EXPECT_EQ(CachedMemory(), all);
  ReleaseCachedMemory();
  EXPECT_EQ(CachedMemory(), 0);
}

// Releasing part of a large page would make the system split it.
TEST(FreedAreas, DontSplitPagesInUse) {
  constexpr std::size_t kBytes = std::size_t{5} << 20, kPage = std::size_t{2} << 20;
  CacheFreedMemory();
  ReleaseCachedMemory();
  void* const kept = AllocateLargeArea(kBytes);
  std::memset(kept, 1, kBytes);
  void* const freed = AllocateLargeArea(kBytes);
  FreeArea(freed, kBytes);
  ReleaseCachedMemory();
  EXPECT_EQ(CachedMemory(), kPage - kBytes % kPage);
  void* const next = AllocateLargeArea(kPage / 4);
  EXPECT_EQ(next, freed);
  std::memset(next, 2, kPage / 4);
  EXPECT_TRUE(std::ranges::all_of(std::span(static_cast<const char*>(kept), kBytes),
                                  [](char each) { return each == 1; }));
  FreeArea(next, kPage / 4);
  FreeArea(kept, kBytes);
  ReleaseCachedMemory();
  EXPECT_EQ(CachedMemory(), 0);
}

// The system limits the number of mappings per process, and refuses memory beyond it.
TEST(FreedAreas, DontFragmentMappings) {
  constexpr std::size_t kBytes = std::size_t{64} << 10, kCount = 2000;
  const auto countAreas = [] { return std::ranges::count(ReadReport("/proc/self/maps"), '\n'); };
  CacheFreedMemory();
  ReleaseCachedMemory();
  std::vector<void*> areas;
  for (std::size_t i = 0; i < kCount; ++i) areas.push_back(AllocateLargeArea(kBytes));
  const auto most = static_cast<std::size_t>(TotalMemory() / 8) - 64 * kBytes;
  FreeArea(AllocateLargeArea(most), most);  // the cache hardly accepts more
  ASSERT_GE(CachedMemory(), most);
  const auto before = countAreas();
  for (const std::size_t first : {0, 1}) {
    for (std::size_t i = first; i < kCount; i += 2) FreeArea(areas[i], kBytes);
    EXPECT_LT(countAreas(), before + 100);  // instead of a thousand
  }
  ReleaseCachedMemory();
  EXPECT_EQ(CachedMemory(), 0);
}

}  // namespace
}  // namespace zolt
