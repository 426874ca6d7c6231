/*
 * Stores rows in TableFile objects and reads them back through BlockReader, and asks MemoryLimit
 * how much may be allocated. Rows that MakeRows numbers in their first eight bytes show whether
 * order and content survive compression, threads, purging and appending. Share gives a new file
 * with the same rows, which can then grow while the old one stays as it was. Some tests of limits
 * run parts in forked processes, since the memory of a process or of the whole machine decides
 * their result.
 */
#include "tables/file.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <barrier>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <thread>

#include "runtime/process/machine_memory.h"
#include "runtime/process/memory_cache.h"
#include "tests/memory_peak.h"

namespace zolt {
namespace {

// At 100 percent no request is refused, not even one of 1e18 bytes.
const MemoryLimit noLimit{.percent = 100};

// The number of a row fills its first eight bytes and the rest stays zero, so rowLength must be at
// least 8.
std::vector<std::byte> MakeRows(std::size_t rowLength, std::int64_t count, std::int64_t first) {
  std::vector<std::byte> rows(rowLength * static_cast<std::size_t>(count));
  for (std::int64_t row = 0; row < count; ++row) {
    const std::int64_t value = first + row;
    std::memcpy(rows.data() + static_cast<std::size_t>(row) * rowLength, &value, sizeof value);
  }
  return rows;
}

std::int64_t ValueAt(const std::byte* row) {
  std::int64_t value;
  std::memcpy(&value, row, sizeof value);
  return value;
}

TEST(TableFile, ReturnsRowsStoredPlainOrCompressed) {
  for (const bool compressed : {false, true}) {
    TableFile file(24, noLimit, compressed);
    ASSERT_TRUE(file.AddBufToFile(MakeRows(24, 1000, 0)).Ok());
    // Three rows less one byte are 71 bytes, of which the file keeps two whole rows and drops the
    // remaining 23 bytes.
    auto unfinishedRow = MakeRows(24, 3, 1000);
    unfinishedRow.pop_back();
    ASSERT_TRUE(file.AddBufToFile(unfinishedRow).Ok());
    // Less than one row succeeds too, but adds no block.
    EXPECT_TRUE(file.AddBufToFile(std::span(unfinishedRow).first(23)).Ok());

    EXPECT_EQ(file.LocalRows(), 1002);
    ASSERT_EQ(file.Blocks().size(), 2u);
    EXPECT_EQ(file.Blocks()[1].firstRow, 1000);
    BlockReader reader;
    for (const auto& [block, firstRow, marks, numbers] : file.Blocks()) {
      const std::byte* rows = reader.ResolveView(*block);
      ASSERT_NE(rows, nullptr);
      for (std::int64_t row = 0; row < block->rows; ++row)
        EXPECT_EQ(ValueAt(rows + row * 24), firstRow + row);
    }
  }
}

TEST(TableFile, StoresIncompressibleRows) {
  std::vector<std::byte> noise(std::size_t{1} << 20);
  std::mt19937 random(1);
  for (auto& byte : noise) byte = static_cast<std::byte>(random());
  TableFile file(16, noLimit, true);
  ASSERT_TRUE(file.AddBufToFile(noise).Ok());
  BlockReader reader;
  EXPECT_EQ(std::memcmp(reader.ResolveView(*file.Blocks()[0].block), noise.data(), noise.size()), 0);
}

TEST(TableFile, RefusesCompressedBlocksWithWrongLengths) {
  TableFile source(8, noLimit, true);
  ASSERT_TRUE(source.AddBufToFile(MakeRows(8, 100, 0)).Ok());
  const FileBlock& block = *source.Blocks()[0].block;
  const RowMemory& stream = block.stored;

  for (const bool compressed : {false, true}) {
    TableFile file(8, noLimit, compressed);
    // The stream holds 100 rows of 8 bytes, so only 800 is right. 792 and 808 are whole rows too,
    // while 801 is not.
    for (const std::size_t claimed : {0, 792, 808, 801, 1 << 30}) {
      EXPECT_TRUE(file.AddCompressedBufToFile(stream, claimed).Failed()) << claimed;
    }
    EXPECT_TRUE(file.AddCompressedBufToFile(stream.Part(0, stream.size() - 1), 800).Failed());
    EXPECT_EQ(file.LocalRows(), 0);
    ASSERT_TRUE(file.AddCompressedBufToFile(stream, 800).Ok());
    // A file without compression accepts the stream as well but stores the rows unpacked.
    EXPECT_EQ(file.Blocks()[0].block->compressed, compressed);
    EXPECT_EQ(file.LocalRows(), 100);
  }
}

TEST(TableFile, AcceptsRowsFromManyThreads) {
  TableFile file(8, noLimit);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([&file, thread] {
      for (int part = 0; part < 50; ++part) {
        // Each part has numbers of its own: thread 7 and part 49 give 3990 to 3999, so together
        // they are 0 to 3999 without gaps.
        EXPECT_TRUE(file.AddBufToFile(MakeRows(8, 10, (thread * 50 + part) * 10)).Ok());
      }
    });
  }
  for (auto& thread : threads) thread.join();

  std::vector<std::int64_t> values;
  std::int64_t nextRow = 0;
  for (const auto& [block, firstRow, marks, numbers] : file.Blocks()) {
    // The threads decide the order of the blocks, but their first rows must follow each other
    // without gaps. Only the values need sorting.
    EXPECT_EQ(firstRow, nextRow);
    nextRow += block->rows;
    for (std::int64_t row = 0; row < block->rows; ++row)
      values.push_back(ValueAt(block->stored.data() + row * 8));
  }
  std::sort(values.begin(), values.end());
  std::vector<std::int64_t> expected(4000);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(values, expected);
}

// Memory that remains before the machine has used this percentage.
double MemoryBelow(double percent) {
  std::map<std::string, double> kibibytes;
  std::ifstream report("/proc/meminfo");
  for (std::string line; std::getline(report, line);) {
    const std::size_t colon = line.find(':');
    kibibytes[line.substr(0, colon)] = std::atof(line.c_str() + colon + 1);
  }
  // The page cache and reclaimable kernel memory count as unused because the kernel can give them
  // up.
  const double unused = kibibytes["MemFree"] + kibibytes["Cached"] + kibibytes["SReclaimable"];
  // The report is in KiB. With a total of 16,000,000 and 99 percent, the last 160,000 are not
  // available, and the rest is converted to bytes.
  return (unused - kibibytes["MemTotal"] * (100 - percent) / 100) * 1024;
}

// Memory counts as taken as soon as it is granted, even if the process, whichever it is, hasn't touched it
// yet.
TEST(MemoryLimit, AppliesToAllProcessesTogether) {
  const MemoryLimit limit{.percent = 99, .isOfGrid = true};
  const auto askIn = [&](double bytes) {
    const pid_t other = fork();
    // _exit ends the child without flushing buffers or running exit handlers that it has inherited
    // from the test program.
    if (other == 0) _exit(limit.CheckMemLimit(bytes).Ok() ? 0 : 1);
    int end = 0;
    waitpid(other, &end, 0);
    return end == 0;
  };
  bool isGranted = false;
  // Other programs may allocate memory at the same moment. On a busy machine, what was granted may no longer
  // count when the next process asks.
  for (int time = 0; time < 20; ++time) {
    // One request of 60 percent of what is left fits, but two don't.
    const double most = 0.6 * MemoryBelow(99);
    if (askIn(most)) {
      isGranted = true;
      // The child that was granted the memory has ended without using it, yet this process and
      // then another one must be refused.
      if (limit.CheckMemLimit(most) == ZOLT_E_MEMORY_LIMIT && !askIn(most)) return;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  }
  // A refusal in every round proves nothing, so only a grant without a later refusal fails the
  // test.
  ASSERT_FALSE(isGranted) << "What one process was granted never counted for the others.";
  GTEST_SKIP() << "Other programs use the memory.";
}

// Small allocations can't use large areas that were freed.
TEST(MemoryLimit, IgnoresCachedMemoryThatCannotBeUsed) {
  constexpr std::size_t kChunk = 1 << 20;
  const auto used = [] { return 1024. * static_cast<double>(ReadProcessStatus(getpid(), "VmSize:")); };
  const auto isWithinLimit = [&] {
    CacheFreedMemory();
    { const RowMemory freed(100 * kChunk); }
    if (CachedMemory() < 100. * kChunk) return false;
    // The freed 100 chunks still count in VmSize. Only 20 more are allowed, so 80 single ones fit
    // only if the limit check gives cached memory back to the system.
    const MemoryLimit limit{.percent = 100, .virtualBytes = used() + 20. * kChunk};
    for (std::vector<std::unique_ptr<char[]>> taken; taken.size() < 80;
         taken.push_back(std::make_unique_for_overwrite<char[]>(kChunk))) {
      // The size is checked as well as the answer, since a check that merely says yes would let
      // the process outgrow its limit.
      if (limit.CheckMemLimit(kChunk).Failed() || used() > limit.virtualBytes + 5. * kChunk) return false;
    }
    return true;
  };
  const pid_t other = fork();  // other tests would use the memory that this one frees
  if (other == 0) _exit(isWithinLimit() ? 0 : 1);
  int end = 1;
  waitpid(other, &end, 0);
  EXPECT_EQ(end, 0);
}

// Threads that release cached memory at the same time must not count it twice.
TEST(MemoryLimit, CountsReleasedMemoryOnce) {
  constexpr std::size_t kFreed = 100 << 20, kWanted = 110 << 20;
  const auto countServed = [] {
    CacheFreedMemory();
    { std::memset(RowMemory(kFreed).data(), 1, kFreed); }
    std::vector<RowMemory> taken(6);
    MemoryLimit limit;
    // The limit is set once all threads have arrived, so that their stacks and heaps are already
    // part of the size. It leaves room for 30 MiB. Once the cached 100 are released, 130 are free,
    // enough for one request of 110 but not for two.
    std::barrier together(std::ssize(taken), [&]() noexcept {
      const double used = 1024. * static_cast<double>(ReadProcessStatus(getpid(), "VmSize:"));
      limit = {.percent = 100, .virtualBytes = used + 0.3 * kFreed};
    });
    std::vector<std::jthread> threads;
    for (RowMemory& area : taken) {
      threads.emplace_back([&] {
        (void)ReadProcessStatus(getpid(), "VmSize:");  // creates the heap of this thread
        together.arrive_and_wait();
        if (limit.CheckMemLimit(kWanted).Failed()) return;
        // The pause keeps a granted request unallocated while the other threads ask.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // pages are touched one by one
        area = RowMemory(kWanted);
      });
    }
    threads.clear();
    return std::ranges::count_if(taken, [](const RowMemory& area) { return bool(area); });
  };
  for (int time = 0; time < 3; ++time) {
    const pid_t other = fork();
    if (other == 0) _exit(static_cast<int>(countServed()));
    int end = 0;
    waitpid(other, &end, 0);
    EXPECT_EQ(WEXITSTATUS(end), 1);
  }
}

TEST(MemoryLimit, RefusesAllocationsAboveTheLimit) {
  EXPECT_TRUE(noLimit.CheckMemLimit(1e18).Ok());
  // 0 percent also means no limit, while a tiny positive value is one.
  EXPECT_TRUE(MemoryLimit{.percent = 0}.CheckMemLimit(1e18).Ok());
  EXPECT_EQ(MemoryLimit{.percent = 99.9}.CheckMemLimit(1e18), ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(MemoryLimit{.percent = 1e-9}.CheckMemLimit(1), ZOLT_E_MEMORY_LIMIT);
  // virtualBytes applies even where percent sets no limit.
  EXPECT_TRUE((MemoryLimit{.percent = 100, .virtualBytes = 1e15}.CheckMemLimit(1e12).Ok()));
  EXPECT_EQ((MemoryLimit{.percent = 100, .virtualBytes = 1e15}.CheckMemLimit(1e15)), ZOLT_E_MEMORY_LIMIT);

  TableFile file(8, MemoryLimit{.percent = 1e-9});
  EXPECT_EQ(file.AddBufToFile(MakeRows(8, 10, 0)), ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(file.LocalRows(), 0);
}

TEST(TableFile, PurgesRowsWithoutChangingOldBlocks) {
  using enum RowMark;
  const std::vector marks{Live, Live, Live, Purged, Live, Live, Live, Purged, Live, Deleted};
  for (const bool compressed : {false, true}) {
    TableFile file(8, noLimit, compressed);
    ASSERT_TRUE(file.AddBufToFile(MakeRows(8, 10, 0)).Ok());
    const FileBlock& block = *file.Blocks()[0].block;

    TableFile::Place remaining;
    ASSERT_TRUE(DropPurgedRows(block, marks, file, remaining).Ok());
    ASSERT_EQ(remaining.block->rows, 8);
    BlockReader reader;
    const std::byte* const rows = reader.ResolveView(*remaining.block);
    const std::int64_t expected[] = {0, 1, 2, 4, 5, 6, 8, 9};
    for (std::size_t row = 0; row < 8; ++row) EXPECT_EQ(ValueAt(rows + row * 8), expected[row]);
    // The deleted row keeps its place and its mark but isn't live: 10 rows less 2 purged make 8
    // stored and 7 live.
    EXPECT_EQ(remaining.marks->marks, (std::vector{Live, Live, Live, Live, Live, Live, Live, Deleted}));
    EXPECT_EQ(remaining.marks->live, 7);
    // Byte 24 is row 3, which was purged from the copy but is still in the old block.
    EXPECT_EQ(ValueAt(reader.ResolveView(block) + 24), 3);

    ASSERT_TRUE(DropPurgedRows(block, std::vector(10, Purged), file, remaining).Ok());
    EXPECT_EQ(remaining.block, nullptr);
  }
}

// Rows that are appended one at a time are stored in few blocks, and readers of an older version of the file
// don't see them.
TEST(TableFile, AppendsFewRowsWithoutCopying) {
  for (const bool compressed : {false, true}) {
    // All versions are kept, so older ones are read after the file has grown: version 333 must
    // still end after 33,300 rows.
    std::vector<std::shared_ptr<const TableFile>> states{std::make_shared<TableFile>(8, noLimit, compressed)};
    constexpr std::int64_t kRows = 200'000;
    for (std::int64_t row = 0; row < kRows; row += 100) {
      const std::shared_ptr<TableFile> next = states.back()->Share();
      ASSERT_TRUE(next->AppendRows(MakeRows(8, 100, row)).Ok());
      states.push_back(next);
    }
    EXPECT_LE(states.back()->Blocks().size(), 12u);
    for (std::size_t state = 0; state < states.size(); state += 333) {
      std::int64_t expected = 0;
      BlockReader reader;
      for (const TableFile::Place& place : states[state]->Blocks()) {
        EXPECT_EQ(place.firstRow, expected);
        const std::byte* const rows = reader.ResolveView(*place.block);
        for (std::int64_t row = 0; row < place.block->rows; ++row)
          ASSERT_EQ(ValueAt(rows + row * 8), expected++);
      }
      EXPECT_EQ(expected, static_cast<std::int64_t>(state) * 100);
      EXPECT_EQ(states[state]->LocalRows(), expected);
    }
  }
}

// Of two files that extend the same one, only the first can use its free space.
TEST(TableFile, SupportsTwoExtensionsOfOneFile) {
  TableFile first(8, noLimit);
  ASSERT_TRUE(first.AppendRows(MakeRows(8, 10, 0)).Ok());
  const auto left = first.Share(), right = first.Share();
  ASSERT_TRUE(left->AppendRows(MakeRows(8, 5, 100)).Ok());
  ASSERT_TRUE(right->AppendRows(MakeRows(8, 5, 200)).Ok());
  // Left writes behind the ten rows, at byte 80 of the shared block. Right finds this space taken
  // and starts a second block.
  EXPECT_EQ(left->Blocks().size(), 1u);
  EXPECT_EQ(ValueAt(left->Blocks()[0].block->stored.data() + 80), 100);
  EXPECT_EQ(ValueAt(right->Blocks()[1].block->stored.data()), 200);
  EXPECT_EQ(first.LocalRows(), 10);
}

}  // namespace
}  // namespace zolt
