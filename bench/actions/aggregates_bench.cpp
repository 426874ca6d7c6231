// Aggregation by time, from connect to reply: 10 million rows on the days of ten years with a key of 100
// values, and a series of a million steps for moving windows.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "bench/load_rows.h"
#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/aggregates.h"
#include "request/flags.h"

namespace zolt {
namespace {

// Times aggregation requests over generated tables, each measured as a full round trip from
// request to reply. Server() holds the large tables SALES and SERIES and ServerOfFewRows() a small
// one; both load on first use, ahead of the timed loops, and then live until the program ends.
// Queries on SALES go through Ask and bring their results back to the client. The other two
// benchmarks leave a result table on the server, which they drop in each iteration so that tables
// don't pile up.
constexpr std::uint64_t kDays = 3652, kGroups = 100;
// Days count from January 1, 1960: 50 years of 365 days plus 13 leap days make 18,263. Ten years
// with two leap days are the 3,652 of kDays, so the range ends with December 31, 2019.
constexpr double kFirstDay = 18'263;  // January 1, 2010

const ServerAddress& Server() {
  static const OwnServer server;
  // Initialized after `server`, which it needs, and only once; later calls just return the
  // address.
  [[maybe_unused]] static const bool isLoaded = [] {
    RowLayout sales;
    sales.AddNumVar(U"day");
    sales.AddChrVar(U"g", 5);
    sales.AddNumVar(U"x");
    LoadRows(server.address, "SALES", sales, 10'000'000, [](std::uint64_t row, RowWriter& to) {
      char key[16];
      std::snprintf(key, sizeof key, "id%03d", static_cast<int>(Pick(row, 1, kGroups)));
      // Values must be added in the order of the columns above. A key such as id042 fills its 5
      // characters exactly.
      to.Add(kFirstDay + static_cast<double>(Pick(row, 2, kDays))).Add(key).Add(Fraction(row, 3) * 100);
    });
    RowLayout series;
    series.AddNumVar(U"t");
    series.AddNumVar(U"x");
    LoadRows(server.address, "SERIES", series, 1'000'000, [](std::uint64_t row, RowWriter& to) {
      to.Add(static_cast<double>(row)).Add(Fraction(row, 3) * 100);
    });
    return true;
  }();
  return server.address;
}

// Sends one request with an aggregate of x for each aggregator. An empty interval leaves out the
// steps in time, and empty groups leave out the key, so Median and Mode, which pass both empty,
// aggregate the whole table at once.
void Ask(benchmark::State& state, std::initializer_list<std::uint32_t> aggregators, const Text& interval,
         const std::vector<Text>& groups = {U"g"}) {
  AggregateRequest query;
  for (const std::uint32_t each : aggregators) query.items.push_back({U"x", each});
  if (!interval.empty()) query.Every(U"day", interval);
  const ServerAddress& server = Server();
  const auto ask = [&] {
    return AskAggregates(server, {.table = "SALES", .by = {.columns = groups}}, query);
  };
  (void)ask();  // the first request caches column properties
  for (auto _ : state) benchmark::DoNotOptimize(ask());
}
void MonthsBy100(benchmark::State& state) { Ask(state, {aggregator::sum, aggregator::mean}, U"MONTH"); }
void Months(benchmark::State& state) { Ask(state, {aggregator::sum, aggregator::mean}, U"MONTH", {}); }
void DaysBy100(benchmark::State& state) { Ask(state, {aggregator::sum, aggregator::mean}, U"DAY"); }
void MediansOfMonthsBy100(benchmark::State& state) { Ask(state, {aggregator::q2}, U"MONTH"); }
void MediansOfMonths(benchmark::State& state) { Ask(state, {aggregator::q2}, U"MONTH", {}); }

const ServerAddress& ServerOfFewRows() {
  static const OwnServer server;
  [[maybe_unused]] static const bool isLoaded = [] {
    RowLayout visits;
    visits.AddNumVar(U"day");
    visits.AddNumVar(U"g");
    visits.AddNumVar(U"x");
    LoadRows(server.address, "VISITS", visits, 10'000, [](std::uint64_t row, RowWriter& to) {
      to.Add(kFirstDay + static_cast<double>(Pick(row, 2, kDays)))
          .Add(static_cast<double>(Pick(row, 1, 6'300)))
          .Add(Fraction(row, 3) * 100);
    });
    return true;
  }();
  return server.address;
}

// Far more days than rows, so only steps with rows are requested. Grouping by partition would take longer
// than finding the groups.
void DaysBy6300OfFewRows(benchmark::State& state) {
  AggregateRequest query{.items = {{U"x"}}};
  // 3,652 days times 6,300 groups are 23 million possible steps, but 10,000 rows can occupy at
  // most 10,000 of them, which bounds the result.
  query.Every(U"day", U"DAY").steps.aggregateFlags |= AggregateParms::kNoFilling;
  const ServerAddress& server = ServerOfFewRows();
  Selection rows{.table = "VISITS", .by = {.columns = {U"g"}}};
  // Argument 0 sets the flag, 1 leaves it out.
  if (!state.range(0)) rows.by.flags2 = flag2::withoutPartitions;
  for (auto _ : state) AskDrop(server, AskAggregateTable(server, rows, query));
}

void Median(benchmark::State& state) { Ask(state, {aggregator::q2}, {}, {}); }
void Mode(benchmark::State& state) { Ask(state, {aggregator::mode}, {}, {}); }

// Moving sums and means over 365 values, stored on the server.
void MovingWindow(benchmark::State& state) {
  AggregateRequest query{.items = {{U"x"}, {U"x", aggregator::mean}}};
  AggregateParms& steps = query.Every(U"t", {}).steps;
  // t rises by 1 with each row, so a window from 0 to 365 spans 365 rows. Adding up a million such
  // windows one by one would take about 365 million additions.
  steps.binStart = steps.windowBinStart = 0;
  steps.binEnd = 1;
  steps.windowBinEnd = 365;
  const ServerAddress& server = Server();
  Selection rows{.table = "SERIES"};
  rows.by.flags2 = flag2::withoutPartitions;
  // Untimed first request, as in Ask.
  AskDrop(server, AskAggregateTable(server, rows, query));
  for (auto _ : state) AskDrop(server, AskAggregateTable(server, rows, query));
}

// MeasureProcessCPUTime counts all threads of this process, not just the one in the loop, which
// mostly waits for replies. UseRealTime lets elapsed time decide the number of iterations.
BENCHMARK(MonthsBy100)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Months)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(DaysBy6300OfFewRows)
    ->ArgName("partitions")
    ->Arg(0)
    ->Arg(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(DaysBy100)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(MediansOfMonthsBy100)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(MediansOfMonths)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Median)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Mode)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(MovingWindow)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
