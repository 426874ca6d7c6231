// Grouping with few to many groups, from connect to reply: the grouping queries of common database benchmarks
// on 10 million rows, with results stored as tables, and queries with about as many groups as rows on a
// million rows.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "bench/load_rows.h"
#include "bench/memory_peak.h"
#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/aggregates.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "request/flags.h"

namespace zolt {
namespace {

// Measures how grouping copes with anything from a hundred groups to nearly one per row. Server()
// loads table X with 10 million rows and Y with a million on first use, and Ask runs a query
// against it, first untimed and then in the timed loop. A query is any callable that takes the
// address of the server: Keep builds those that store a table, PrintedBy those that run the
// command line, and plain functions cover the rest. The last two benchmarks start servers of their
// own, since they watch memory with unusually wide texts.
constexpr std::uint64_t kRows = 10'000'000, kFew = 100, kMany = 100'000, kFewerRows = 1'000'000;

// Pads with zeros, so all texts have the same length: (42, 3) gives id042 and (42, 10) gives
// id0000000042, which fit the columns of 5 and 12 characters.
std::string Id(std::uint64_t number, int digits) {
  char text[24];
  std::snprintf(text, sizeof text, "id%0*d", digits, static_cast<int>(number));
  return text;
}

const ServerAddress& Server() {
  static const OwnServer server;
  [[maybe_unused]] static const bool isLoaded = [] {
    RowLayout rows;
    rows.AddChrVar(U"id1", 5);
    rows.AddChrVar(U"id2", 5);
    rows.AddChrVar(U"id3", 12);
    for (const TextView name : {U"id4", U"id5", U"id6", U"v1", U"v2", U"v3"}) rows.AddNumVar(name);
    LoadRows(server.address, "X", rows, kRows, [](std::uint64_t row, RowWriter& to) {
      const auto pick = [&](std::uint64_t column, std::uint64_t choices) {
        return static_cast<double>(Pick(row, column, choices) + 1);
      };
      to.Add(Id(Pick(row, 1, kFew), 3)).Add(Id(Pick(row, 2, kFew), 3)).Add(Id(Pick(row, 3, kMany), 10));
      to.Add(pick(4, kFew)).Add(pick(5, kFew)).Add(pick(6, kMany));
      // v3 has six decimals, as it is a whole number divided by a million.
      to.Add(pick(7, 5)).Add(pick(8, 15)).Add(pick(9, 100'000'000) / 1e6);
    });
    RowLayout fewer;
    for (const TextView name : {U"g", U"h", U"a", U"b", U"v", U"x", U"t"}) fewer.AddNumVar(name);
    LoadRows(server.address, "Y", fewer, kFewerRows, [](std::uint64_t row, RowWriter& to) {
      // In the order of the columns g, h, a, b, v, x and t. If Pick spreads evenly, a million
      // draws from the million values of g hit about 632,000 of them, so most groups have just one
      // or two rows.
      constexpr std::uint64_t kLevels[] = {1'000'000, 10'000, 1000, 1000, 5000, 1'000'000, 100'000};
      for (std::uint64_t i = 0; i < std::size(kLevels); ++i) {
        to.Add(static_cast<double>(Pick(row, i, kLevels[i])));
      }
    });
    return true;
  }();
  return server.address;
}

template <typename Query>
void Ask(benchmark::State& state, Query query) {
  constexpr int kFirstOnes = 3;  // the first requests cache column properties
  const ServerAddress& server = Server();
  for (int i = 0; i < kFirstOnes; ++i) query(server);
  for (auto _ : state) query(server);
}

// Returns a callable with its own copies of the selection and the request, so it can be built
// before main and run at any time. Dropping the table is part of the measured time.
auto Keep(const std::string& table, std::vector<Text> by, std::vector<RequestedAggregate> items) {
  Selection rows{.table = table, .by = {.columns = std::move(by), .flags2 = flag2::withoutPartitions}};
  return [=, query = AggregateRequest{.items = std::move(items)}](const ServerAddress& server) {
    AskDrop(server, AskAggregateTable(server, rows, query));
  };
}

namespace a = aggregator;
const auto kSumBy1 = Keep("X", {U"id1"}, {{U"v1", a::sum}});
const auto kSumBy12 = Keep("X", {U"id1", U"id2"}, {{U"v1", a::sum}});
const auto kSumBy3 = Keep("X", {U"id3"}, {{U"v1", a::sum}, {U"v3", a::mean}});
const auto kMeansBy4 = Keep("X", {U"id4"}, {{U"v1", a::mean}, {U"v2", a::mean}, {U"v3", a::mean}});
const auto kSumsBy6 = Keep("X", {U"id6"}, {{U"v1", a::sum}, {U"v2", a::sum}, {U"v3", a::sum}});
const auto kMedianBy45 = Keep("X", {U"id4", U"id5"}, {{U"v3", a::q2}, {U"v3", a::std}});
const auto kRangeBy3 = Keep("X", {U"id3"}, {{U"v1", a::max}, {U"v2", a::min}});
// The six keys allow 10^18 combinations, so practically each of the 10 million rows forms its own
// group.
const auto kSumByAll =
    Keep("X", {U"id1", U"id2", U"id3", U"id4", U"id5", U"id6"}, {{U"v3", a::sum}, {U"v3", a::n}});

const auto kDistinctBy10000 = Keep("Y", {U"h"}, {{U"x", a::nDistinct}});
// g and a together allow a billion pairs, so nearly all of the million rows are alone in their
// group.
const auto kSumByMillion = Keep("Y", {U"g", U"a"}, {{U"x", a::sum}});
// Written out because Keep has no parameter for `edge`. With 10,000 values of h, a group has about
// 100 rows.
void FirstAndLast(const ServerAddress& server) {
  const AggregateRequest query{.items = {{U"x", a::firstNotEmpty}, {U"x", a::lastNotEmpty}}, .edge = U"t"};
  const Selection rows{.table = "Y", .by = {.columns = {U"h"}, .flags2 = flag2::withoutPartitions}};
  AskDrop(server, AskAggregateTable(server, rows, query));
}
void DistinctByMillion(const ServerAddress& server) {
  benchmark::DoNotOptimize(
      AskDistinct(server, {.table = "Y", .by = {.columns = {U"g"}}}, std::vector<Text>{U"v"}));
}
void SumsOfMillion(const ServerAddress& server) {
  const Selection rows{.table = "Y", .by = {.columns = {U"g"}}};
  benchmark::DoNotOptimize(AskAggregates(server, rows, {.items = {{U"x", a::sum}}}));
}
// a and b have 1,000 values each, so up to a million groups must be counted although only ten are
// returned.
void BestOfMillion(const ServerAddress& server) {
  const Selection rows{.table = "Y", .by = {.columns = {U"a", U"b"}}};
  benchmark::DoNotOptimize(AskGroups(server, rows, {.ranking = {.by = Ranking::Rows}, .most = 10}));
}
void Intervals(const ServerAddress& server) {
  constexpr int kMostValues = 50;
  benchmark::DoNotOptimize(
      AskFrequencies(server, {.table = "Y", .by = {.mergeLimit = kMostValues}}, std::vector<Text>{U"x"}));
}

// Runs the command line, including its output.
auto PrintedBy(const std::string& words) {
  // The command line program is expected in the same directory as this one.
  const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "zolt";
  return [=](const ServerAddress& server) {
    const std::string port = "ZOLT_PORT=" + std::to_string(server.port);
    // The assignment in front sets the port for this command only, and the quotes allow spaces in
    // the path. A failed command aborts, so that an early exit can't pass for a fast query.
    if (std::system((port + " '" + program.string() + "' " + words + " >/dev/null").c_str()) != 0)
      std::abort();
  };
}
const auto kPrintDistinctByMillion = PrintedBy("distinct Y v --by g");
const auto kPrintSumsOfMillion = PrintedBy("aggregate Y x:sum --by g");

// The name of the query also becomes its label in the report. For queries from PrintedBy, the CPU
// time leaves out the command line, which is a process of its own; the real time includes it.
#define MEASURE(query) \
  BENCHMARK_CAPTURE(Ask, query, query)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond)
MEASURE(kSumBy1);
MEASURE(kSumBy12);
MEASURE(kSumBy3);
MEASURE(kMeansBy4);
MEASURE(kSumsBy6);
MEASURE(kMedianBy45);
MEASURE(kRangeBy3);
MEASURE(kSumByAll);
MEASURE(kDistinctBy10000);
MEASURE(kSumByMillion);
MEASURE(FirstAndLast);
MEASURE(DistinctByMillion);
MEASURE(SumsOfMillion);
MEASURE(kPrintDistinctByMillion);
MEASURE(kPrintSumsOfMillion);
MEASURE(BestOfMillion);
MEASURE(Intervals);

// Short texts in a wide column.
void DistinctTexts(benchmark::State& state) {
  constexpr std::uint64_t kTexts = 10'000;
  const OwnServer server;
  RowLayout layout;
  // The texts have 12 characters at either width, so at 10,000 nearly the whole column is padding
  // and the two results differ by the width alone.
  layout.AddChrVar(U"text", state.range(0));
  LoadRows(server.address, "WIDE", layout, kTexts,
           [](std::uint64_t row, RowWriter& to) { to.Add(Id(row, 10)); });
  double peak = 0;
  for (auto _ : state) {
    // A new object for each iteration makes the growth start from the memory in use just before
    // the request; the largest one is reported.
    const MemoryPeak memory;
    benchmark::DoNotOptimize(AskDistinct(server.address, {"WIDE"}));
    peak = std::max(peak, memory.Growth());
  }
  state.counters["peak"] = benchmark::Counter(peak, {}, benchmark::Counter::kIs1024);
}
BENCHMARK(DistinctTexts)
    ->ArgName("width")
    ->Arg(12)
    ->Arg(10'000)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// One long text among short ones, as in a CSV file of a few hundred kilobytes. The table is stored
// compressed.
void OneLongText(benchmark::State& state) {
  const char* const kQueries[] = {"summary WIDE", "distinct WIDE", "top WIDE text"};
  const OwnServer server;
  const auto file = std::filesystem::temp_directory_path() / ("wide" + std::to_string(getpid()) + ".csv");
  {
    // The block closes the file, and so writes it out completely, before the command line reads
    // it. Row 0 gets the long text and later rows short ones such as text17.
    std::ofstream lines(file);
    lines << "number,text\n0," << std::string(static_cast<std::size_t>(state.range(1)), 'x') << '\n';
    for (std::int64_t row = 1; row < state.range(0); ++row) lines << row << ",text" << row << '\n';
  }
  PrintedBy("load '" + file.string() + "' WIDE 2>/dev/null")(server.address);
  std::filesystem::remove(file);
  state.SetLabel(kQueries[state.range(2)]);
  // Messages are discarded here, and PrintedBy discards the regular output.
  const auto ask = PrintedBy(kQueries[state.range(2)] + std::string(" 2>/dev/null"));
  const MemoryPeak memory;
  for (auto _ : state) ask(server.address);
  state.counters["peak"] = benchmark::Counter(memory.Growth(), {}, benchmark::Counter::kIs1024);
}
// The two products add up to six runs: each question on 10,000 rows with a text of 100,000
// characters, then on a single row with a million. At full width, the first text column would take
// 10,000 * 100,000 characters, or a billion.
BENCHMARK(OneLongText)
    ->ArgNames({"rows", "width", "question"})
    ->ArgsProduct({{10'000}, {100'000}, {0, 1, 2}})
    ->ArgsProduct({{1}, {1'000'000}, {0, 1, 2}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
