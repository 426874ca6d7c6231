// Time and memory of queries with many groups in each process of a grid. No process should need more than its
// proportional part of what a single process needs.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "bench/grid/shares.h"
#include "bench/load_rows.h"
#include "bench/made_rows.h"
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

// A label and the work that is measured under it. The position in kQuestions is the benchmark's
// second argument, so inserting an entry renumbers those after it.
struct Question {
  const char* name;
  std::function<void(const ServerAddress& address)> ask;
};

// Groups by a single column. Questions with two keys append the second to `by.columns`.
Selection By(const Text& column) {
  Selection rows{"rows"};
  rows.by.columns = {column};
  return rows;
}

ModelAnswer AskFits(const ServerAddress& address, const Selection& rows, const Text& response,
                    Family::Kind distribution) {
  ModelQuestion question{.response = response, .effects = {{U"c"}}};
  question.parameters.distribution = distribution;
  question.parameters.selectTables = model_table::parameterEstimates;
  // The client runs in the process that replies, so groups are discarded: storing them would count as the
  // server's memory.
  return AskFitModel(address, rows, question, [](const ModelAnswer::Group&) {});
}
// Unlike AskFits alone, which gets the groups sent to the client, this has the fits stored as a
// table and drops it. Both steps fall into the measured time.
void KeepFits(const ServerAddress& address, const Text& key, const Text& response,
              Family::Kind distribution) {
  AskDrop(address, AskFits(address, AsTable(By(key)), response, distribution).kept.at(0));
}

// Drops each table that the rules left, however many there are, so the caller need not know which
// ones its parameters produce.
void KeepPatterns(const ServerAddress& address, const BasketQuestion& question) {
  for (const std::string& made : AskRules(address, {"rows"}, question).kept) AskDrop(address, made);
}

// With windows of `step` width.
void KeepWindows(const ServerAddress& address, const Text& time, std::uint32_t statistic, double step,
                 double steps, std::int32_t shift, std::uint32_t flags = 0) {
  AggregationQuestion question{.items = {{U"b", statistic}}};
  // A reference, so that the settings below end up in `question`, which is sent at the end. A copy
  // would leave the windows unset.
  AggregateParms& bins = question.Every(time, {}).steps;
  bins.binStart = bins.windowBinStart = 0;
  bins.binEnd = step;
  // The window's length in units of `time`, not in steps: a step of 4 and 2 steps give 8.
  bins.windowBinEnd = steps * step;
  bins.windowShift = shift;
  bins.aggregateFlags = flags;
  // No group column here, so the windows run over the table as a whole.
  Selection rows{"rows"};
  rows.by.flags2 = flag2::withoutPartitions;
  AskDrop(address, AskAggregateTable(address, rows, question));
}

// Average rows per group: `customer` five, `shop` fifty, `order` about one.
const std::array kQuestions{
    Question{"baskets",
             [](const ServerAddress& address) {
               BasketQuestion question{.basket = U"customer", .item = U"item"};
               // Five rows per customer make ten pairs, so 2 million baskets yield about 20
               // million pairs to count.
               question.parameters.maxNumItems = 2;
               KeepPatterns(address, question);
             }},
    Question{"percentiles",
             [](const ServerAddress& address) {
               AskDrop(address, AskPercentileTable(address, By(U"customer"), std::array{Text(U"b")}));
             }},
    Question{"fits",
             [](const ServerAddress& address) { AskFits(address, By(U"shop"), U"b", Family::kNone); }},
    Question{"windows",
             [](const ServerAddress& address) {
               AggregationQuestion question{.items = {{.column = U"b"}}};
               AskAggregates(address, {"rows"}, question.Every(U"day", U"DAY", U"MONTH"));
             }},
    Question{"sums",
             [](const ServerAddress& address) {
               AggregationQuestion question{.items = {{.column = U"b"}}};
               AskDrop(address, AskAggregateTable(address, By(U"order"), question));
             }},
    Question{"summary",
             [](const ServerAddress& address) {
               AskDrop(address, AskSummaryTable(address, By(U"order"), std::array{Text(U"b")}));
             }},
    Question{"summary by two",
             [](const ServerAddress& address) {
               Selection rows = By(U"customer");
               // 2 million customers times 7000 days are 14 billion combinations, so hardly any
               // two rows share a group, though a customer alone has five.
               rows.by.columns.push_back(U"day");
               AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
             }},
    Question{"summary by few values",
             [](const ServerAddress& address) {
               Selection rows = By(U"item");
               rows.by.columns.push_back(U"day");
               AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
             }},
    Question{"groups",
             [](const ServerAddress& address) {
               // The reply is only ten groups, but ranking them takes the row counts of nearly ten
               // million.
               AskGroups(address, By(U"order"), {.ranking = {.by = Ranking::Rows}, .most = 10});
             }},
    Question{"distinct",
             [](const ServerAddress& address) {
               Selection rows = By(U"order");
               rows.by.most = 10;
               AskDistinct(address, rows, std::array{Text(U"b")});
             }},
    Question{"percentiles of single rows",
             [](const ServerAddress& address) {
               AskDrop(address, AskPercentileTable(address, By(U"order"), std::array{Text(U"b")}));
             }},
    Question{"density",
             [](const ServerAddress& address) {
               ClusterWish wish{.columns = {U"b", U"c"}};
               wish.parameters.method = ClusterParms::kDensity;
               // The radius fits ten million rows on a square with sides of a million: pi * 564^2
               // is about 10^6, a millionth of the area, and a millionth of the rows is ten.
               wish.parameters.clusterEps = 564;  // about ten of ten million rows are within this radius
               // A little below those ten, so a typical row has enough neighbours while many
               // others fall short.
               wish.parameters.clusterMinPoints = 8;
               AskClusters(address, {"rows"}, wish);
             }},
    Question{"logistic models",
             [](const ServerAddress& address) { AskFits(address, By(U"shop"), U"event", Family::kBinary); }},
    Question{"fits as a table",
             [](const ServerAddress& address) { KeepFits(address, U"customer", U"b", Family::kNone); }},
    Question{"logistic models as a table",
             [](const ServerAddress& address) { KeepFits(address, U"shop", U"event", Family::kBinary); }},
    Question{"summary by a format",
             [](const ServerAddress& address) {
               // Formats and columns correspond by position. Grouping `day` by month turns 7000
               // values into about 230, but with five rows per customer most groups still hold a
               // single row.
               const Selection rows{.table = "rows", .by = {{U"customer", U"day"}, {U"", U"MONYY7."}}};
               AskDrop(address, AskSummaryTable(address, rows, std::array{Text(U"b")}));
             }},
    Question{"sums by months",
             [](const ServerAddress& address) {
               AggregationQuestion question{.items = {{.column = U"b"}}};
               // Added with |=, so flags that Every has set remain, whereas KeepWindows replaces
               // them. 2 million customers times about 230 months are 460 million combinations for
               // ten million rows, so most of them have no row.
               question.Every(U"day", U"MONTH").steps.aggregateFlags |= AggregateParms::kNoFilling;
               AskDrop(address, AskAggregateTable(address, By(U"customer"), question));
             }},
    Question{"sums by many formatted values",
             [](const ServerAddress& address) {
               const Selection rows{.table = "rows", .by = {{U"order"}, {U"COMMA12."}}};
               AskDrop(address, AskAggregateTable(address, rows, {.items = {{.column = U"b"}}}));
             }},
    Question{"large baskets",
             [](const ServerAddress& address) {
               BasketQuestion question{.basket = U"shop", .item = U"day"};
               question.parameters.maxNumItems = 3;
               question.parameters.minSupport = 30;
               KeepPatterns(address, question);
             }},
    Question{"sequences",
             [](const ServerAddress& address) {
               BasketQuestion question{.basket = U"customer", .item = U"item", .time = U"day"};
               question.parameters.flags = ARMParms::kSequences;
               question.parameters.sequMaxNumItems = 3;
               // Sets both minimums. By chance, an ordered pair of items occurs with about a
               // hundred customers: some 25 million pairs of rows over 500 * 500 pairs of items.
               // The limit lies just above that.
               question.parameters.minSupport = question.parameters.sequMinSupport = 120;
               KeepPatterns(address, question);
             }},
    Question{
        "windows of many steps",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 365, 0); }},
    Question{
        "shifted windows",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 365, 1); }},
    Question{"long windows of medians",
             [](const ServerAddress& address) { KeepWindows(address, U"day", aggregator::q2, 30, 12, 0); }},
    Question{"windows for each row",
             [](const ServerAddress& address) {
               KeepWindows(address, U"day", aggregator::mean, 1, 30, 0, AggregateParms::kEachRow);
             }},
    Question{"windows with gaps",
             [](const ServerAddress& address) {
               // A step of 4 orders holds 0.4 rows on average, so most steps are empty, and a
               // window spans two of them.
               KeepWindows(address, U"order", aggregator::mean, 4, 2, 0, AggregateParms::kNoFilling);
             }},
    Question{
        "windows of half the time",
        [](const ServerAddress& address) { KeepWindows(address, U"customer", aggregator::mean, 1, 1e6, 0); }},
    Question{"running totals",
             [](const ServerAddress& address) {
               // 1e9 steps are 500 times the 2 million values of `customer`, so the window's
               // length does not cut off a total.
               KeepWindows(address, U"customer", aggregator::sum, 1, 1e9, 0, AggregateParms::kWindowToDate);
             }},
};

// Computes a cell from its row and column alone, so the loader needs no state between rows. The
// choices of the first three columns scale with `rows` to keep the group sizes: 50 rows per shop
// at any table size. Fewer than 50 rows would leave `shop` without a choice.
double ValueOf(std::uint64_t rows, std::uint64_t row, std::uint64_t column) {
  // The index is the position in kColumns below, so the two lists must change together: entry 3,
  // with 500 choices, is `item`. Positions 6 and 7 are past the end and get the fraction.
  const std::array<std::uint64_t, 6> choices{10 * rows, rows / 5, rows / 50, 500, 7000, 2};
  return column < choices.size() ? static_cast<double>(Pick(row, column, choices[column]))
                                 : std::trunc(1e6 * Fraction(row, column));
}

void SharesOfProcesses(benchmark::State& state) {
  // The first argument is the number of rows, the second selects the question.
  const auto& [name, ask] = kQuestions[static_cast<std::size_t>(state.range(1))];
  state.SetLabel(name);
  for (auto _ : state) {
    // Runs only in the process with the last rank, which is also the client. Elsewhere WithServer
    // ignores it and starts a worker.
    const auto measure = [&](const ServerAddress& address) {
      constexpr std::array<TextView, 8> kColumns{U"order", U"customer", U"shop", U"item",
                                                 U"day",   U"event",    U"b",    U"c"};
      const auto count = static_cast<std::uint64_t>(state.range());
      RowLayout layout;
      for (const TextView column : kColumns) layout.AddNumVar(column);
      LoadRows(address, "rows", layout, count, [&](std::uint64_t row, RowWriter& rows) {
        for (std::uint64_t i = 0; i < kColumns.size(); ++i) rows.Add(ValueOf(count, row, i));
      });
      // Only the question itself is inside the measurement; the upload above is finished by then.
      MeasureShares(state, [&] { ask(address); });
    };
    // Sets one thread per worker, so that processor seconds compare between grids of different
    // size.
    WithServer(measure, 1);
  }
}
// One iteration, for two reasons: the counters are assigned, so a second one would overwrite the
// first, and all processes must run the same number, although only the last one reports a time.
// New questions are registered through the size of kQuestions.
BENCHMARK(SharesOfProcesses)
    ->ArgNames({"rows", "question"})
    ->ArgsProduct({{10'000'000}, benchmark::CreateDenseRange(0, kQuestions.size() - 1, 1)})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
