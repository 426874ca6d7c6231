// Common requests whose time could grow much faster than their data, each with two sizes: many pairs of
// values, one large basket or busy customer among small ones, running percentiles, one long text, a target
// with many classes, and thousands of statistics.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <functional>
#include <string>

#include "actions/stats/association_records.h"
#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/aggregates.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/rules.h"
#include "client/tables.h"
#include "client/transform.h"
#include "engines/transform/transformation.h"
#include "request/flags.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// `add(row, rows)` adds a row.
using AddRow = std::function<void(std::uint64_t row, RowWriter& rows)>;
// Sends the rows in portions of 64 and the remainder with the last row: 100 rows go out after rows
// 63 and 99. The portions are small because a row can be very wide; 64 rows with a text column of
// 176,000 characters already stand for 11 million characters. `add` must add one value per column,
// in the order of the layout.
void Load(const ServerAddress& server, const RowLayout& layout, std::uint64_t count, const AddRow& add,
          bool compress = false) {
  constexpr std::uint64_t kAtOnce = 64;
  TableUpload upload(server, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength()), .compress = compress});
  RowWriter rows(layout);
  for (std::uint64_t row = 0; row < count; ++row) {
    add(row, rows);
    if (row % kAtOnce == kAtOnce - 1 || row + 1 == count) upload.Send(rows.Take());
  }
  upload.Finish();
}

RowLayout Numbers(std::initializer_list<TextView> names) {
  RowLayout layout;
  for (const TextView name : names) layout.AddNumVar(name);
  return layout;
}

void measures_of_continuous_columns(benchmark::State& state) {
  const OwnServer server;
  // Nearly every row has its own value in both columns. 4,000 rows thus span a table of up to
  // 4,000 by 4,000 cells, 16 million, of which at most 4,000 are occupied. Work per possible cell
  // grows sixteenfold between the two sizes, work per occupied cell only fourfold.
  Load(server.address, Numbers({U"a", U"b"}), static_cast<std::uint64_t>(state.range()),
       [](std::uint64_t row, RowWriter& rows) { rows.Add(Fraction(row, 0)).Add(Fraction(row, 1)); });
  Selection rows{"T"};
  rows.by.flags = flag::withoutEmpty;
  for (auto _ : state) {
    const CrossTabResult found =
        AskCrossTab(server.address, rows, {.rows = {.column = U"a"}, .columns = {.column = U"b"}}).at(0);
    CountTable counts(found.rows.labels.size(), found.columns.labels.size());
    // The result lists cells as parallel arrays: entry i has its row, its column and its count at
    // the same index. The loop therefore runs over the listed cells and not over the whole table.
    for (std::size_t i = 0; i < found.cellRows.size(); ++i) {
      counts.Add(static_cast<std::size_t>(found.cellRows[i]), static_cast<std::size_t>(found.cellColumns[i]),
                 found.cells[0][i]);
    }
    benchmark::DoNotOptimize(AssociationsOf(counts, true, true));
  }
}
// The benchmark library normally counts the CPU time of the calling thread only. Measuring the
// process includes the work of its other threads.
BENCHMARK(measures_of_continuous_columns)
    ->Arg(1000)
    ->Arg(4000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

// A hundred baskets, one of which has far more items than the others.
void rules_beside_a_large_basket(benchmark::State& state) {
  const OwnServer server;
  const auto large = static_cast<std::uint64_t>(state.range());
  // The first 400 rows form baskets 0 to 99 with four rows each. The others all go to basket 100
  // with the distinct items 0, 1, 2 and so on. That basket alone contains 1,215,450 sets of four
  // items when it has 75 items and 20,260,275 when it has 150, so listing its subsets takes about
  // 17 times as long for twice the items.
  Load(server.address, Numbers({U"basket", U"item"}), 400 + large, [](std::uint64_t row, RowWriter& rows) {
    rows.Add(row < 400 ? static_cast<double>(row / 4) : 100.0)
        .Add(static_cast<double>(row < 400 ? Pick(row, 0, 300) : row - 400));
  });
  BasketRequest query{U"basket", U"item"};
  query.parameters.minNumItems = 2;
  query.parameters.maxNumItems = 4;
  // A set in the large basket needs two of the small baskets as well to reach this support, so few
  // of its many subsets can count.
  query.parameters.minSupport = 3;
  query.parameters.flags = ARMParms::kRules;
  for (auto _ : state) benchmark::DoNotOptimize(AskRules(server.address, {"T"}, query));
}
BENCHMARK(rules_beside_a_large_basket)
    ->Arg(75)
    ->Arg(150)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

// Times the scoring of customers with sequences that were found beforehand. 200 customers have
// eight rows each, and customer 200 has all the others. In 600 rows there are over five billion
// ways to choose four in order, against 20 million in 150 rows, so trying each choice would take
// about 264 times as long for four times the rows.
void sequences_of_a_busy_customer(benchmark::State& state) {
  const OwnServer server;
  const auto busy = static_cast<std::uint64_t>(state.range());
  Load(server.address, Numbers({U"customer", U"item", U"day"}), 1600 + busy,
       [](std::uint64_t row, RowWriter& rows) {
         rows.Add(row < 1600 ? static_cast<double>(row / 8) : 200.0)
             .Add(static_cast<double>(Pick(row, 0, 20)))
             .Add(static_cast<double>(row));
       });
  BasketRequest query{U"customer", U"item", U"day"};
  query.parameters.sequMinNumItems = 2;
  query.parameters.sequMaxNumItems = 4;
  query.parameters.sequMinSupport = 3;
  query.parameters.flags = ARMParms::kSequences | ARMParms::kSequenceTable;
  // This request runs once, before the timing, and leaves the found sequences in a temporary
  // table. Its name goes into each scoring request as a further table, so it must not be dropped
  // in the loop.
  const std::string found = AskRules(server.address, {"T"}, query).temporaryTables.at(0);
  query.parameters.flags = ARMParms::kSequences | ARMParms::kScoreSequences;
  for (auto _ : state) {
    const Selection rows{.table = "T", .furtherTables = {found}};
    // Each iteration makes a new temporary table. Dropping it at once keeps them from piling up,
    // and the time for this counts too.
    AskDrop(server.address, AskRules(server.address, rows, query).temporaryTables.at(0));
  }
}
BENCHMARK(sequences_of_a_busy_customer)
    ->Arg(150)
    ->Arg(600)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

void running_statistic(benchmark::State& state, std::uint32_t code) {
  const OwnServer server;
  Load(server.address, Numbers({U"i", U"x"}), static_cast<std::uint64_t>(state.range()),
       [](std::uint64_t row, RowWriter& rows) {
         // Rounding down to whole numbers below 100,000 makes values repeat, which the mode and
         // the distinct count need to have real work: 200,000 rows have two rows per value on
         // average.
         rows.Add(static_cast<double>(row)).Add(std::floor(Fraction(row, 0) * 1e5));
       });
  AggregateRequest query{.items = {{U"x", code}}};
  AggregateParms& steps = query.Every(U"i", {}).steps;
  steps.binStart = 0;
  steps.binEnd = 1;
  // 2^30 is far more than the largest i, 199,999, so these limits by themselves cut off no row.
  steps.windowBinStart = -0x1p30;
  steps.windowBinEnd = 0x1p30;
  steps.aggregateFlags = AggregateParms::kWindowToDate;
  for (auto _ : state) benchmark::DoNotOptimize(AskAggregates(server.address, {"T"}, query));
}
// Registers one benchmark per statistic, with the name as part of the benchmark's name. The sizes
// differ by a factor of ten, so time proportional to the rows grows tenfold and quadratic time a
// hundredfold.
#define RUNNING(name, code)                        \
  BENCHMARK_CAPTURE(running_statistic, name, code) \
      ->Arg(20'000)                                \
      ->Arg(200'000)                               \
      ->Unit(benchmark::kMillisecond)              \
      ->MeasureProcessCPUTime()
RUNNING(median, aggregator::q2);
RUNNING(mode, aggregator::mode);
RUNNING(distinct, aggregator::nDistinct);

// One long text widens all rows.
void LoadLongRows(const ServerAddress& server, std::uint64_t count, std::size_t length) {
  RowLayout layout;
  layout.AddNumVar(U"k");
  layout.AddChrVar(U"text", static_cast<std::int64_t>(length));
  // Only row 7 fills the column; the others have five characters. With 1,000 rows and a length of
  // 176,000, the column could hold 176 million characters but holds 180,995. Code that handles
  // rows at their full width shows up by its time.
  Load(
      server, layout, count,
      [=](std::uint64_t row, RowWriter& rows) {
        rows.Add(static_cast<double>(row)).Add(std::string(row == 7 ? length : 5, 'x'));
      },
      true);
}

void partitions_of_long_rows(benchmark::State& state) {
  const OwnServer server;
  LoadLongRows(server.address, static_cast<std::uint64_t>(state.range()), 176'000);
  Selection rows{"T"};
  // Column k is the row number, so every row has a value of its own and the number of groups grows
  // with the number of rows.
  rows.by.columns = {U"k"};
  for (auto _ : state) AskDrop(server.address, AskPartition(server.address, rows, {}, true));
}
BENCHMARK(partitions_of_long_rows)
    ->Arg(250)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

void file_of_long_rows(benchmark::State& state) {
  const OwnServer server;
  LoadLongRows(server.address, static_cast<std::uint64_t>(state.range()), 52'000);
  // The process number in the name keeps simultaneous runs from writing to the same file.
  const std::string path =
      std::filesystem::temp_directory_path() / ("zolt_long_rows_" + std::to_string(getpid()));
  for (auto _ : state) ExportTable(server.address, "T", {}, path);
  // The size has to be read before the file is removed. The column has room for 3.3 billion
  // characters in 64,000 rows but holds fewer than 400,000, so the size shows which of the two the
  // file follows.
  state.counters["MB"] = static_cast<double>(std::filesystem::file_size(path)) / 1e6;
  std::filesystem::remove(path);
}
BENCHMARK(file_of_long_rows)->Arg(4000)->Arg(64'000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

void bins_for_many_classes(benchmark::State& state, Binning method) {
  const OwnServer server;
  const auto classes = static_cast<std::uint64_t>(state.range());
  // With 16,000 classes there are about six rows per class. A full table of 1,000 initial bins by
  // 16,000 classes would have 16 million counts, although 100,000 rows can occupy at most 100,000
  // of them.
  Load(server.address, Numbers({U"x", U"y"}), 100'000, [=](std::uint64_t row, RowWriter& rows) {
    rows.Add(Fraction(row, 0)).Add(static_cast<double>(Pick(row, 1, classes)));
  });
  TransformRequest request;
  ColumnTransformation& phases = request.phases.emplace_back();
  phases.columns = {U"x"};
  phases.targets = {U"y"};
  phases.options.binningMethod = static_cast<std::int32_t>(method);
  request.parameters.defaultBinningInit = static_cast<std::int32_t>(FirstBins::Quantile);
  request.parameters.defaultNBins = 1000;
  for (auto _ : state) benchmark::DoNotOptimize(AskTransform(server.address, {"T"}, request));
}
// Gives both methods the same sizes, so that their times can be compared. Four times the classes
// with unchanged rows shows how much of the time depends on the classes.
#define BINS(name, method)                               \
  BENCHMARK_CAPTURE(bins_for_many_classes, name, method) \
      ->Arg(4000)                                        \
      ->Arg(16'000)                                      \
      ->Unit(benchmark::kMillisecond)                    \
      ->MeasureProcessCPUTime()
BINS(mdlp, Binning::Mdlp);
BINS(chimerge, Binning::ChiMerge);

void many_statistics(benchmark::State& state) {
  const OwnServer server;
  const auto columns = static_cast<std::size_t>(state.range());
  RowLayout layout;
  AggregateRequest query;
  // Layout and query grow in the same loop, so that each statistic names an existing column. With
  // only 100 rows, the cost per column and per statistic outweighs that of reading data.
  for (std::size_t i = 0; i < columns; ++i) {
    const Text name = FromAscii("c" + std::to_string(i));
    layout.AddNumVar(name);
    query.items.push_back({name, aggregator::mean});
  }
  Load(server.address, layout, 100, [=](std::uint64_t row, RowWriter& rows) {
    for (std::size_t i = 0; i < columns; ++i) rows.Add(static_cast<double>(row * i));
  });
  for (auto _ : state) benchmark::DoNotOptimize(AskAggregates(server.address, {"T"}, query));
}
BENCHMARK(many_statistics)->Arg(1000)->Arg(8000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace zolt
