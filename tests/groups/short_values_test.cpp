// Distinct counts of values of a few bytes, compared with sets.
#include "groups/short_values.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "request/columns.h"
#include "runtime/process/memory_cache.h"
#include "tables/columns/row_layout.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

constexpr std::size_t kRows = 60'000;

// Rows with a group and columns with few, many, sorted, long and missing values.
struct ValueRows {
  ValueRows() {
    layout.AddChrVar(U"group", 3);
    for (const TextView name : {U"few", U"many", U"sorted", U"kinds"}) layout.AddNumVar(name);
    for (const int width : {1, 4, 5, 8, 12, 13}) layout.AddChrVar(U"t", width);
    std::mt19937 random(5);
    RowWriter writer(layout);
    for (std::size_t i = 0; i < kRows; ++i) {
      const unsigned many = random();
      const std::string text = random() % 50 ? std::to_string(many % 20'000) : "";
      writer.Add("g" + std::to_string(random() % 20));
      writer.Add(random() % 2 ? 0.0 : -0.0)
          .Add(many % 7 ? many % 40'000 / (many % 16 ? 10.0 : 7.0) : kMissing);
      writer.Add(static_cast<double>(i / 40))
          .Add(random() % 2 ? 0 : MissingOfRank(static_cast<int>(many % 5)));
      for (const std::size_t width : {1, 4, 5}) writer.Add(text.substr(0, width));
      writer.Add(text).Add(text + "'s").Add(text + " is long");
    }
    bytes = writer.Take();
  }
  // Returns every `step`th row, beginning with `first`.
  std::unique_ptr<TableFile> Some(std::size_t first, std::size_t step) const {
    static const MemoryLimit noLimit{0, 0};
    auto file = std::make_unique<TableFile>(layout.RowLength(), noLimit);
    std::vector<std::byte> some;
    for (std::size_t i = first; i < kRows; i += step) {
      const auto row = std::span(bytes).subspan(i * layout.RowLength(), layout.RowLength());
      some.insert(some.end(), row.begin(), row.end());
    }
    EXPECT_TRUE(file->AddBufToFile(some).Ok());
    return file;
  }
  std::vector<KeyColumn> Columns(std::size_t begin, std::size_t end, bool keepsMissing) const {
    std::vector<KeyColumn> columns;
    for (std::size_t i = begin; i < end; ++i) {
      columns.push_back(
          {.place = PlaceOf((*layout.Columns())[i]), .keepsMissing = keepsMissing, .byValue = true});
    }
    return columns;
  }

  RowLayout layout;
  std::vector<std::byte> bytes;
};

std::string ValueOf(const char* row, const KeyColumn& column, bool& isMissing) {
  std::string value(row + column.place.offset, column.RawLength());
  isMissing = value.find_first_not_of(' ') == value.npos;
  if (column.place.isText) return value;
  double number;
  std::memcpy(&number, value.data(), sizeof number);
  isMissing = IsMissing(number);
  return isMissing ? "kind " + std::to_string(MissingRank(number)) : NumberToText(number, 12);
}

// Expected result, by group and column.
std::vector<std::pair<double, double>> CountWithSets(const ValueRows& rows,
                                                     const std::vector<std::string>& groups,
                                                     const std::vector<KeyColumn>& columns) {
  std::map<std::string, std::vector<std::set<std::string>>> sets;
  std::map<std::string, std::vector<double>> missing;
  for (const std::string& group : groups) {
    sets[group].resize(columns.size());
    missing[group].resize(columns.size());
  }
  for (std::size_t i = 0; i < kRows; ++i) {
    const char* const row = reinterpret_cast<const char*>(&rows.bytes[i * rows.layout.RowLength()]);
    const std::string group = groups[0].empty() ? "" : std::string(row, 3);
    if (!sets.contains(group)) continue;
    for (std::size_t column = 0; column < columns.size(); ++column) {
      bool isMissing;
      const std::string value = ValueOf(row, columns[column], isMissing);
      missing[group][column] += isMissing;
      if (!isMissing || columns[column].keepsMissing) sets[group][column].insert(value);
    }
  }
  std::vector<std::pair<double, double>> counts;
  for (const std::string& group : groups) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      counts.push_back({static_cast<double>(sets[group][i].size()), missing[group][i]});
    }
  }
  return counts;
}

class ShortValuesTest : public testing::Test {
 protected:
  // Compares the results on grids of several sizes, with a large and a small buffer.
  void Check(const std::vector<std::string>& groups, const std::vector<KeyColumn>& columns) {
    const auto expected = CountWithSets(rows, groups, columns);
    for (const std::size_t mostWaiting : {std::size_t{256} << 20, std::size_t{1} << 16}) {
      for (const int processes : {1, 2, 4}) Check(processes, groups, columns, mostWaiting, expected);
    }
  }
  void Check(int processes, const std::vector<std::string>& groups, const std::vector<KeyColumn>& columns,
             std::size_t mostWaiting, const std::vector<std::pair<double, double>>& expected) {
    const auto group = std::make_shared<ThreadCommunicator::Shared>(processes);
    const std::size_t sharers = static_cast<std::size_t>(std::max(processes - 1, 1));
    std::vector<std::jthread> members;
    for (int rank = 0; rank < processes; ++rank) {
      members.emplace_back([&, rank] {
        ThreadCommunicator grid(group, rank);
        const bool hasRows = rank == 0 || rank < processes - 1;
        const auto file = hasRows ? rows.Some(static_cast<std::size_t>(rank), sharers) : nullptr;
        ThreadCache cache(*host);
        ThreadPool pool(cache, 3);
        const std::vector<KeyColumn> by = rows.Columns(0, groups[0].empty() ? 0 : 1, false);
        GroupKeys keys(by);
        for (const std::string& each : groups) {
          const std::string identityAndValue = each + each;
          std::span<const std::byte> bytes = std::as_bytes(std::span(identityAndValue));
          (void)keys.Load(bytes);
        }
        std::vector<ValueCounts> counts(expected.size());
        EXPECT_TRUE(CountShortValues(grid, pool, {file.get()}, {keys, columns, mostWaiting}, counts).Ok());
        for (std::size_t i = 0; i < counts.size(); ++i) {
          EXPECT_EQ(counts[i].distinct, expected[i].first) << i << " in " << rank << " of " << processes;
          EXPECT_EQ(counts[i].missing, expected[i].second) << i << " in " << rank << " of " << processes;
        }
      });
    }
  }

  const ValueRows rows;
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
};

TEST_F(ShortValuesTest, MatchSets) {
  for (const bool keepsMissing : {false, true}) {
    Check({""}, rows.Columns(1, 11, keepsMissing));                   // up to 16 bytes
    Check({"g7 ", "g1 ", "g12"}, rows.Columns(1, 10, keepsMissing));  // leaves space for a group number
  }
}

// Each column needs its own lists, even if there are few rows.
TEST_F(ShortValuesTest, OfManyColumnsAreCountedInTurns) {
  constexpr std::size_t kColumns = 2000, kFewRows = 100, kMostWaiting = std::size_t{16} << 20;
  RowLayout layout;
  for (std::size_t i = 0; i < kColumns; ++i) layout.AddNumVar(U"x");
  RowWriter writer(layout);
  for (std::size_t i = 0; i < kFewRows * kColumns; ++i) writer.Add(static_cast<double>(i));
  const MemoryLimit noLimit{0, 0};
  TableFile file(layout.RowLength(), noLimit);
  ASSERT_TRUE(file.AddBufToFile(writer.Take()).Ok());
  std::vector<KeyColumn> columns;
  for (const qjVar& column : *layout.Columns())
    columns.push_back({.place = PlaceOf(column), .byValue = true});

  const auto taken = [] {
    const auto memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
  };
  const std::size_t before = taken();
  std::size_t most = before;  // few rows are processed by one thread
  const auto look = [&](std::size_t) {
    most = std::max(most, taken());
    return Status();
  };
  ThreadCommunicator alone(std::make_shared<ThreadCommunicator::Shared>(1), 0);
  ThreadCache cache(*host);
  ThreadPool pool(cache, 3, {}, look);
  std::vector<ValueCounts> counts(kColumns);
  GroupKeys all({});
  std::span<const std::byte> noKeys;
  (void)all.Load(noKeys);
  ASSERT_EQ(CountShortValues(alone, pool, {&file}, {all, columns, kMostWaiting}, counts), Status());
  for (const ValueCounts& each : counts) EXPECT_EQ(each.distinct, kFewRows);
  EXPECT_LT(most - before, 2 * kMostWaiting);
}

// An exception on which the processes can't agree would end their grid.
TEST_F(ShortValuesTest, FailWithoutMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "Sanitizers end a process that lacks memory.";
#endif
  constexpr std::size_t kManyRows = 4'000'000;
  const MemoryLimit noLimit{0, 0};
  const std::vector<double> values(kManyRows, 7);
  TableFile file(sizeof(double), noLimit);
  ASSERT_TRUE(file.AddBufToFile(std::as_bytes(std::span(values))).Ok());
  ThreadCommunicator alone(std::make_shared<ThreadCommunicator::Shared>(1), 0);
  ThreadCache cache(*host);
  ThreadPool pool(cache, 1);
  const GroupKeys all = OneGroup();
  const KeyColumn column{.place = {}, .byValue = true};
  ValueCounts counts;
  const auto count = [&] {
    return CountShortValues(alone, pool, {&file}, {all, std::span(&column, 1)}, std::span(&counts, 1));
  };
  const auto countWithoutMemory = [&] {
    (void)count();  // caches the other memory that is needed
    constexpr std::size_t kTakenAtOnce = std::size_t{16} << 20;
    (void)AllocateLargeArea(kTakenAtOnce);  // leaves nothing of what was taken from the system
    const rlimit none{};
    setrlimit(RLIMIT_AS, &none);
    try {
      _exit(count() == ZOLT_E_NO_MEMORY ? 0 : 1);
    } catch (const std::bad_alloc&) {
      _exit(2);
    }
  };
  // In a new process: memory freed by other tests would suffice.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(countWithoutMemory(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace zolt
