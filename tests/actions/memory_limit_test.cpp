// Memory that requests need in addition to tables.
#include <numeric>

#include "client/aggregates.h"
#include "client/clusters.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/forecasts.h"
#include "client/frequencies.h"
#include "client/graphs.h"
#include "client/groups.h"
#include "client/networks.h"
#include "client/pairs.h"
#include "client/rules.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "runtime/process/memory_cache.h"
#include "tests/actions/actions_fixture.h"
#include "tests/failure.h"
#include "tests/memory_peak.h"
#include "tests/record_stream.h"

namespace zolt {
namespace {

class MemoryLimitTest : public ActionsTest {};

TEST_F(MemoryLimitTest, IsCheckedBeforeLargeAllocations) {
  std::vector<double> id(200'000), group(id.size());
  std::iota(id.begin(), id.end(), 0);
  for (std::size_t i = 0; i < group.size(); ++i) group[i] = static_cast<double>(i % 10);
  AddTable("T", {{U"id", id}, {U"group", group}});
  const std::vector<Text> many(200, U"id");
  const auto percentiles = [&] { AskPercentiles(address, {.table = "T", .by = {{U"id"}}}); };
  const auto correlations = [&] { AskCorrelations(address, {"T", U"id < 9"}, many); };
  const auto curves = [&] { AskCurves(address, {"T", U"id < 9"}, many); };
  const auto plots = [&] { AskScatterMatrix(address, {"T", U"id < 0"}, many, {}); };
  const auto stream = [&] { RecordStream(address, {U"id"}, {U"z"}, U"z = group;", {"T"}).Finish(); };
  const HypergraphRequest links{.columns = {U"id", U"group"}, .options = {.noColor = 1, .noCoord = 1}};
  const auto graph = [&] { AskHypergraph(address, {"T"}, links); };
  ClusterRequest request{.columns = {U"id"}};
  request.parameters.method = ClusterParms::kGroups;
  const auto clusters = [&] { AskClusters(address, {"T"}, request); };
  const CrossTabRequest sides{.rows = {.column = U"id"}, .columns = {.column = U"id"}};
  const auto pairs = [&] { AskCrossTab(address, {"T", U"id < 1500"}, sides); };
  for (const auto& [percent, expected] : {std::pair(100.0, Status()), {1e-6, ZOLT_E_MEMORY_LIMIT}}) {
    instance->memoryPercent = percent;
    EXPECT_EQ(StatusOfRequest(percentiles), expected);
    EXPECT_EQ(StatusOfRequest(stream), expected);
    EXPECT_EQ(StatusOfRequest(correlations), expected);
    EXPECT_EQ(StatusOfRequest(curves), expected);
    EXPECT_EQ(StatusOfRequest(plots), expected);
    EXPECT_EQ(StatusOfRequest(graph), expected);
    EXPECT_EQ(StatusOfRequest(clusters), expected);
    EXPECT_EQ(StatusOfRequest(pairs), expected);
  }
}

// Each thread has many lists of them, none of which is long.
TEST_F(MemoryLimitTest, AppliesToTheTextsOfGraphs) {
  constexpr std::size_t kRows = 100'000, kWidth = 300;
  std::vector<std::string> from, to;
  for (std::size_t i = 0; i < kRows; ++i) {
    from.push_back(std::to_string(i) + std::string(kWidth, 'x'));
    to.push_back(std::to_string(i) + std::string(kWidth, 'y'));
  }
  AddTable("T", {{U"from", {}, from}, {U"to", {}, to}});
  instance->memoryPercent = 1e-6;
  ReleaseCachedMemory();
  const MemoryPeak peak(getpid());
  EXPECT_EQ(StatusOfRequest([&] {
              AskHypergraph(address, {"T"}, {.columns = {U"from", U"to"}});
            }),
            ZOLT_E_MEMORY_LIMIT);
  EXPECT_LT(peak.Growth(), 20'000'000);
}

// Even if tables may fill all memory, a client must not be able to request more periods than fit.
TEST_F(MemoryLimitTest, AppliesToForecastsWithoutALimit) {
  AddTable("T", {{U"id", {1, 2, 3, 4}}});
  instance->memoryPercent = 100;
  const std::vector<Text> many(1000, U"id");
  const auto ask = [&] {
    AskForecasts(address, {"T"}, {.columns = many, .time = U"id", .ahead = 10'000'000});
  };
  EXPECT_EQ(StatusOfRequest(ask), ZOLT_E_MEMORY_LIMIT);
}

// The memory of large groups is reserved before threads fill them.
TEST_F(MemoryLimitTest, IncludesLargeGroupsInAdvance) {
  std::vector<double> id(200'000);
  std::iota(id.begin(), id.end(), 0);
  AddTable("T", {{U"id", id}});
  instance->memoryPercent = 95;
  const std::vector<Text> names(400'000, U"id");
  const MemoryPeak peak(getpid());
  EXPECT_EQ(StatusOfRequest([&] {
              AskGroupSummary(address, {"T", {}, {}, {}, {.columns = {U"id"}}}, names);
            }),
            ZOLT_E_MEMORY_LIMIT);
  EXPECT_LT(peak.Growth(), 300'000'000);
}

// Partitions have many short lists. What needs little memory in all is always granted, however often.
TEST_F(MemoryLimitTest, IncludesSmallAllocations) {
  const auto withFullMemory = [](const std::function<void()>& step) {
    const MemoryLimit full{.percent = 1e-6};
    const Interruption asked(
        [&](std::size_t bytes) { return full.CheckTemporaryMemory(static_cast<double>(bytes)); });
    return Attempt([&] { return step(), Status(); });
  };
  for (int time = 0; time < 100; ++time)
    EXPECT_EQ(withFullMemory([] { CheckInterruption(50'000); }), Status());
  ReleaseCachedMemory();
  // The lists may still find some free memory, but not for so many.
  const auto takeLists = [] { (void)std::vector(10'000, AreaVector<char>(200'000)); };
  EXPECT_EQ(withFullMemory(takeLists), ZOLT_E_MEMORY_LIMIT);
}

// The administrative data of a partition may need more memory than its rows, and is counted in advance.
TEST_F(MemoryLimitTest, IncludesPartitions) {
  constexpr std::int64_t kFree = 100 << 20, kLittle = 40 << 20;
  std::vector<double> id(300'000);
  std::iota(id.begin(), id.end(), 0);
  AddTable("T", {{U"id", id}});
  instance->memoryPercent = 100;
  const std::string parts = AskPartition(address, {.table = "T", .by = {.columns = {U"id"}}});
  const auto copy = [&] { (void)AskPartition(address, {.table = parts}); };
  ReleaseCachedMemory();
  instance->virtualBytes = static_cast<double>(1024 * ReadProcessStatus(getpid(), "VmSize:") + kFree);
  const MemoryPeak peak(getpid());
  EXPECT_EQ(StatusOfRequest(copy), ZOLT_E_MEMORY_LIMIT);
  EXPECT_LT(peak.Growth(), kLittle);
  instance->virtualBytes = 0;
  EXPECT_EQ(StatusOfRequest(copy), Status());
}

// Each item begins a short list.
TEST_F(MemoryLimitTest, AppliesToManyItemsInFewBaskets) {
  constexpr std::size_t kItems = 3000;
  std::vector<double> basket(2 * kItems), item(basket.size()), time(basket.size());
  for (std::size_t i = 0; i < basket.size(); ++i) {
    basket[i] = static_cast<double>(i / kItems);
    item[i] = time[i] = static_cast<double>(i % kItems);
  }
  AddTable("T", {{U"basket", basket}, {U"item", item}, {U"time", time}});
  instance->memoryPercent = 1e-6;
  for (const bool areOrdered : {false, true}) {
    BasketRequest query{.basket = U"basket", .item = U"item"};
    ARMParms& wanted = query.parameters;
    wanted.minSupport = 1;
    wanted.minNumItems = wanted.sequMinNumItems = 1;
    wanted.maxNumItems = wanted.sequMaxNumItems = 2;
    if (areOrdered) {
      query.time = U"time";
      wanted.flags = ARMParms::kSequences | ARMParms::kSequenceTable;
      wanted.sequItemsetFilter = 2;
    }
    const MemoryPeak peak(getpid());
    EXPECT_EQ(StatusOfRequest([&] { AskRules(address, {"T"}, query); }), ZOLT_E_MEMORY_LIMIT);
    EXPECT_LT(peak.Growth(), 20'000'000);
  }
}

// Clients expect each key padded to the width of its column; the server must only pad a few at a time.
TEST_F(MemoryLimitTest, IsNotNeededForTheBlanksOfWideKeys) {
  constexpr std::size_t kGroups = 3000, kWidth = 30'000;
  RowLayout layout;
  layout.AddChrVar(U"key", kWidth);
  layout.AddNumVar(U"x");
  const auto keyOf = [&](std::size_t i) {
    return std::to_string(10'000 + i) + std::string(i == 7 ? kWidth - 5 : 0, 'z');
  };
  RowWriter writer(layout);
  for (std::size_t i = kGroups; i-- > 0;) writer.Add(keyOf(i)).Add(static_cast<double>(i));
  Publish("T", layout, {writer.Take()});
  const Selection rows{.table = "T", .by = {{U"key"}}};
  const std::array columns{Text(U"x")};
  std::size_t next = 0;
  const auto expectNext = [&](std::string_view key) {  // returns the value of the group's only row
    EXPECT_EQ(TrimRight(key), keyOf(next));
    return static_cast<double>(next++);
  };
  const auto expectLittle = [&](auto ask) {
    next = 0;
    ReleaseCachedMemory();
    const MemoryPeak peak(getpid());
    ask();
    EXPECT_EQ(next, kGroups);
    EXPECT_LT(peak.Growth(), std::int64_t{kGroups * kWidth / 2});
  };
  expectLittle([&] {
    AskGroupSummary(address, rows, columns, [&](const GroupStatistics& group) {
      EXPECT_EQ(group.columns.at(0).keyLength, std::int32_t{kWidth + 1});
      EXPECT_EQ(group.columns.at(0).sum, expectNext(group.keys.at(0)));
    });
  });
  expectLittle([&] {
    AskPercentiles(address, rows, columns, std::array{50.0}, [&](const PercentileInGroup& group) {
      EXPECT_EQ(group.value, expectNext(group.keys.at(0)));
    });
  });
  expectLittle([&] {
    AskDistinct(address, rows, columns, {}, 0, [&](const DistinctInGroup& group) {
      EXPECT_EQ(group.columns.at(0).distinct, 1);
      expectNext(group.keys.at(0));
    });
  });
  expectLittle([&] {
    const AggregateRequest query{.items = {{columns[0]}, {U"key", aggregator::max}}};
    const std::vector<QJTable> tables = AskAggregates(address, rows, query);
    for (std::size_t i = 0; i < tables.at(0).Rows(); ++i) {
      EXPECT_EQ(tables[1].Columns()[3].TextAt(i), keyOf(i));
      EXPECT_EQ(tables[0].Columns()[3].Numbers()[i], expectNext(tables[0].Columns()[1].TextAt(i)));
    }
  });
  expectLittle([&] {
    const CrossTabResult table = AskCrossTab(address, {"T"}, {.rows = {.column = U"key"}}).at(0);
    for (const std::string& key : table.rows.labels) expectNext(key);
  });

  // Tables derived from compressed ones.
  for (std::size_t i = 0; i < kGroups; ++i) writer.Add(keyOf(i)).Add(static_cast<double>(i % 3));
  Publish("C", layout, {writer.Take()}, true);
  expectLittle([&] {
    const std::string groups = AskGroupTable(address, {.table = "C", .by = {{U"key"}}}, {});
    next = static_cast<std::size_t>(AskNumRows(address, {groups, U"key = key_f"}));
    EXPECT_EQ(AskNumRows(address, {groups, U"length(key) = 30000"}), 1);
    AskDrop(address, groups);
  });
  expectLittle([&] {
    const std::string parts = AskPartition(address, {.table = "C", .by = {{U"x"}}});
    next = static_cast<std::size_t>(AskNumRows(address, {parts, U"mod(substr(key, 1, 5) - 10000, 3) = x"}));
    EXPECT_EQ(AskNumRows(address, {parts, U"length(key) = 30000 and x = 1"}), 1);
    AskDrop(address, parts);
  });
}

// The threads have enough memory to find the groups, but the request's own thread can't list them all.
TEST_F(MemoryLimitTest, AppliesBetweenScans) {
  instance->memoryPercent = 100;
  std::vector<double> id(3'000'000);
  std::iota(id.begin(), id.end(), 0);
  AddTable("T", {{U"id", id}});
  const auto list = [&](std::int32_t most) {
    return AskGroups(address, {.table = "T", .by = {{U"id"}}},
                     {.ranking = {.by = Ranking::Rows}, .most = most});
  };
  list(1);  // from now on each thread has a heap
  ReleaseCachedMemory();
  // Threads need half of this, and the list of groups half as much again. New heaps of threads count, too.
  instance->virtualBytes = static_cast<double>(ReadProcessStatus(getpid(), "VmSize:")) * 1024 + 380e6;
  EXPECT_EQ(StatusOfRequest([&] { list(1); }), Status());
  EXPECT_EQ(StatusOfRequest([&] { list(0); }), ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(StatusOfRequest([&] { list(1); }), Status());
}

TEST_F(MemoryLimitTest, AppliesToNetworksBeforeTheyAreBuilt) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  instance->memoryPercent = 95;
  NetworkRequest request{.target = U"y", .inputs = {U"x"}, .units = {20'000'000}};
  request.parameters.neuralFlags = ANNParms::kTrain;
  const MemoryPeak peak(getpid());
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, {"T"}, request); }), ZOLT_E_MEMORY_LIMIT);
  EXPECT_LT(peak.Growth(), 100'000'000);
}

}  // namespace
}  // namespace zolt
