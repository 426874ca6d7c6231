// Time and memory of queries with many groups in each process of a grid. No process should need more than its
// proportional part of what a single process needs.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "bench/grid/process_load.h"
#include "bench/load_rows.h"
#include "bench/reproducible_random.h"
#include "client/administration.h"
#include "client/aggregates.h"
#include "client/clusters.h"
#include "client/distributions.h"
#include "client/groups.h"
#include "client/models.h"
#include "client/rules.h"
#include "client/statistics.h"
#include "numeric/likelihood/family.h"
#include "request/flags.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

// One measured step and its label. SharesOfProcesses picks an entry of kQueries by index and calls
// `ask` once on the loaded table. Whatever `ask` does, dropping its tables included, counts as
// load.
struct Query {
  const char* name;
  std::function<void(const ServerAddress& address)> ask;
};

Selection By(const Text& column) {
  Selection rows{"rows"};
  rows.by.columns = {column};
  return rows;
}

ModelResult AskFits(const ServerAddress& address, const Selection& rows, const Text& response,
                    Family::Kind distribution) {
  ModelRequest query{.response = response, .effects = {{U"c"}}};
  query.parameters.distribution = distribution;
  // Assigned, not added with |=, so the estimates are the one kind of table requested.
  query.parameters.selectTables = model_table::parameterEstimates;
  // The client runs in the process that replies, so groups are discarded: storing them would count as the
  // server's memory.
  return AskFitModel(address, rows, query, [](const ModelResult::Group&) {});
}
void KeepFits(const ServerAddress& address, const Text& key, const Text& response,
              Family::Kind distribution) {
  // at() throws if the result names no table, so a query that kept nothing cannot pass for a fast
  // one.
  AskDrop(address, AskFits(address, AsTable(By(key)), response, distribution).temporaryTables.at(0));
}

void KeepPatterns(const ServerAddress& address, const BasketRequest& query) {
  // A query may leave several tables. The loop ranges over a data member of the result directly,
  // which keeps a temporary result alive until the loop ends.
  for (const std::string& made : AskRules(address, {"rows"}, query).temporaryTables) AskDrop(address, made);
}

// With windows of `step` width.
void KeepWindows(const ServerAddress& address, const Text& time, std::uint32_t statistic, double step,
                 double steps, std::int32_t shift, std::uint32_t flags = 0) {
  AggregateRequest query{.items = {{U"b", statistic}}};
  // `bins` has to refer into `query` itself: the lines below set the windows through it, and the
  // last line sends `query`.
  AggregateParms& bins = query.Every(time, {}).steps;
  // The first bin runs from 0 to `step`, its window from 0 to `steps * step`. The long windows of
  // medians, with a step of 30 and 12 steps, get a bin of 30 and a window of 360.
  bins.binStart = bins.windowBinStart = 0;
  bins.binEnd = step;
  bins.windowBinEnd = steps * step;
  bins.windowShift = shift;
  // Replaces the flags instead of adding to them, so a caller must pass each flag that it wants.
  bins.aggregateFlags = flags;
  Selection rows{"rows"};
  rows.by.flags2 = flag2::withoutPartitions;
  AskDrop(address, AskAggregateTable(address, rows, query));
}

// Average rows per group: `customer` five, `shop` fifty, `order` about one.
const std::array kQueries{
    Query{"baskets",
          [](const ServerAddress& address) {
            BasketRequest query{.basket = U"customer", .item = U"item"};
            query.parameters.maxNumItems = 2;
            KeepPatterns(address, query);
          }},
    Query{"percentiles",
          [](const ServerAddress& address) {
            AskDrop(address, AskPercentileTable(address, By(U"customer"), std::array{Text(U"b")}));
          }},
    Query{"fits", [](const ServerAddress& address) { AskFits(address, By(U"shop"), U"b", Family::kNone); }},
    Query{"windows",
          [](const ServerAddress& address) {
            AggregateRequest query{.items = {{.column = U"b"}}};
            AskAggregates(address, {"rows"}, query.Every(U"day", U"DAY", U"MONTH"));
          }},
    Query{"sums",
          [](const ServerAddress& address) {
            // `order` has 100 million possible values for ten million rows, so nearly every row is
            // a group of its own and the result is almost as long as the table.
            AggregateRequest query{.items = {{.column = U"b"}}};
            AskDrop(address, AskAggregateTable(address, By(U"order"), query));
          }},
    Query{"summary",
          [](const ServerAddress& address) {
            AskDrop(address, AskSummaryTable(address, By(U"order"), std::array{Text(U"b")}));
          }},
    Query{"summary by two",
          [](const ServerAddress& address) {
            Selection rows = By(U"customer");
            rows.by.columns.push_back(U"day");
            AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
          }},
    Query{"summary by few values",
          [](const ServerAddress& address) {
            Selection rows = By(U"item");
            // 500 items times 7000 days are 3.5 million possible groups with about three rows
            // each: few values in either column, but many combinations.
            rows.by.columns.push_back(U"day");
            AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
          }},
    Query{"groups",
          [](const ServerAddress& address) {
            AskGroups(address, By(U"order"), {.ranking = {.by = Ranking::Rows}, .most = 10});
          }},
    Query{"distinct",
          [](const ServerAddress& address) {
            Selection rows = By(U"order");
            rows.by.most = 10;
            AskDistinct(address, rows, std::array{Text(U"b")});
          }},
    Query{"percentiles of single rows",
          [](const ServerAddress& address) {
            AskDrop(address, AskPercentileTable(address, By(U"order"), std::array{Text(U"b")}));
          }},
    Query{"density",
          [](const ServerAddress& address) {
            ClusterRequest request{.columns = {U"b", U"c"}};
            request.parameters.method = ClusterParms::kDensity;
            // `b` and `c` spread over a million values each, so the rows lie in a square of 10^12.
            // A circle of radius 564 covers about 10^6 of it and holds 10^7 * 10^6 / 10^12 = 10
            // rows. Another row count needs another radius to keep that.
            request.parameters.clusterEps = 564;  // about ten of ten million rows are within this radius
            request.parameters.clusterMinPoints = 8;
            AskClusters(address, {"rows"}, request);
          }},
    Query{"logistic models",
          [](const ServerAddress& address) { AskFits(address, By(U"shop"), U"event", Family::kBinary); }},
    Query{"fits as a table",
          [](const ServerAddress& address) { KeepFits(address, U"customer", U"b", Family::kNone); }},
    Query{"logistic models as a table",
          [](const ServerAddress& address) { KeepFits(address, U"shop", U"event", Family::kBinary); }},
    Query{"summary by a format",
          [](const ServerAddress& address) {
            // The formats belong to the columns by position, so `day` is grouped by month: 7000
            // days are about 230 months. The five rows of a customer rarely share one, so there
            // are still nearly as many groups as rows.
            const Selection rows{.table = "rows", .by = {{U"customer", U"day"}, {U"", U"MONYY7."}}};
            AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
          }},
    Query{"sums by months",
          [](const ServerAddress& address) {
            AggregateRequest query{.items = {{.column = U"b"}}};
            query.Every(U"day", U"MONTH").steps.aggregateFlags |= AggregateParms::kNoFilling;
            AskDrop(address, AskAggregateTable(address, By(U"customer"), query));
          }},
    Query{"sums by many formatted values",
          [](const ServerAddress& address) {
            // With commas, even 100,000,000 has only 11 characters, so a width of 12 keeps
            // different orders different.
            const Selection rows{.table = "rows", .by = {{U"order"}, {U"COMMA12."}}};
            AskDrop(address, AskAggregateTable(address, rows, {.items = {{.column = U"b"}}}));
          }},
    Query{"large baskets",
          [](const ServerAddress& address) {
            BasketRequest query{.basket = U"shop", .item = U"day"};
            query.parameters.maxNumItems = 3;
            // 50 rows per shop make 1225 pairs of days, 245 million in 200,000 shops. Spread over
            // 24.5 million possible pairs, that is about ten shops for each, well below this
            // minimum.
            query.parameters.minSupport = 30;
            KeepPatterns(address, query);
          }},
    Query{"sequences",
          [](const ServerAddress& address) {
            BasketRequest query{.basket = U"customer", .item = U"item", .time = U"day"};
            query.parameters.flags = ARMParms::kSequences;
            query.parameters.sequMaxNumItems = 3;
            query.parameters.minSupport = query.parameters.sequMinSupport = 120;
            KeepPatterns(address, query);
          }},
    Query{
        "windows of many steps",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 365, 0); }},
    Query{
        "shifted windows",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 365, 1); }},
    Query{"long windows of medians",
          [](const ServerAddress& address) { KeepWindows(address, U"day", aggregator::q2, 30, 12, 0); }},
    Query{"windows for each row",
          [](const ServerAddress& address) {
            KeepWindows(address, U"day", aggregator::mean, 1, 30, 0, AggregateParms::kEachRow);
          }},
    Query{"windows with gaps",
          [](const ServerAddress& address) {
            // Ten million rows on 100 million values leave 0.4 rows for a step of 4, so about two
            // thirds of the steps are empty.
            KeepWindows(address, U"order", aggregator::mean, 4, 2, 0, AggregateParms::kNoFilling);
          }},
    Query{
        "windows of half the time",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 1e6, 0); }},
    Query{"running totals",
          [](const ServerAddress& address) {
            KeepWindows(address, U"customer", aggregator::sum, 1, 1e9, 0, AggregateParms::kWindowToDate);
          }},
};

// Makes one cell of the table. Three of the columns have choices that grow with `rows`, which
// keeps the rows per group constant: ten million rows give 100 million orders, 2 million customers
// and 200,000 shops. `rows` must be at least 50, or `shop` would have no choices.
double ValueOf(std::uint64_t rows, std::uint64_t row, std::uint64_t column) {
  // In the order of kColumns below. The two columns after these six, `b` and `c`, get whole
  // numbers made from a fraction instead.
  const std::array<std::uint64_t, 6> choices{10 * rows, rows / 5, rows / 50, 500, 7000, 2};
  return column < choices.size() ? static_cast<double>(Pick(row, column, choices[column]))
                                 : std::trunc(1e6 * Fraction(row, column));
}

// Every process of the grid enters this function, but only the last one runs `measure`. The others
// work inside WithServer until the server ends.
void SharesOfProcesses(benchmark::State& state) {
  const auto& [name, ask] = kQueries[static_cast<std::size_t>(state.range(1))];
  state.SetLabel(name);
  for (auto _ : state) {
    const auto measure = [&](const ServerAddress& address) {
      constexpr std::array<TextView, 8> kColumns{U"order", U"customer", U"shop", U"item",
                                                 U"day",   U"event",    U"b",    U"c"};
      const auto count = static_cast<std::uint64_t>(state.range());
      RowLayout layout;
      for (const TextView column : kColumns) layout.AddNumVar(column);
      // The table is loaded anew for each query, because WithServer builds a new server, and
      // before the measurement starts.
      LoadRows(address, "rows", layout, count, [&](std::uint64_t row, RowWriter& rows) {
        for (std::uint64_t i = 0; i < kColumns.size(); ++i) rows.Add(ValueOf(count, row, i));
      });
      MeasureProcessLoad(state, [&] { ask(address); });
    };
    // One thread per worker whatever the size of the grid, instead of the default, which divides
    // kThreads among the workers.
    WithServer(measure, 1);
  }
}
// The iteration count has to be fixed: the workers never set a time, so a count derived from time
// could differ between processes, which must all enter WithServer equally often. The range of
// queries includes its end and grows with kQueries.
BENCHMARK(SharesOfProcesses)
    ->ArgNames({"rows", "query"})
    ->ArgsProduct({{10'000'000}, benchmark::CreateDenseRange(0, kQueries.size() - 1, 1)})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
