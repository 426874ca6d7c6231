// Common queries on 10 million rows, from connect to reply. The table contains synthetic measurements: v1
// from 1 to 5, v2 from 1 to 15 and v3 to v6 from 0 to 100, 1,000, 10,000 and 100,000, with keys of 100 and of
// 100,000 values. If ZOLT_PORT is set, a running server is used, such as a grid or an earlier version; it
// keeps the tables.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "bench/memory_peak.h"
#include "bench/own_server.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "client/models.h"
#include "client/pairs.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "client/trees.h"
#include "tables/columns/cached_columns.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Sends one question after another to a server and times each from connect to reply. Server()
// takes the port in ZOLT_PORT or starts a server of its own, and loads T, SMALL and the dimension
// tables D1 to D3 unless they are there. Each QUESTION line becomes a benchmark that hands its
// expression to Ask, which runs it once to measure memory and then in the timed loop. Further
// tables, a view and a packed copy are made when a question first needs them, and stay for later
// ones. The order of the questions matters, because the last one changes T.
constexpr std::int64_t kRows = 10'000'000;
constexpr std::int64_t kBlockRows = 100'000;
// Keys of 5 and 8 bytes and six numbers of 8 bytes. FillRow, Columns and Load have to agree on
// this length.
constexpr std::int32_t kRowLength = 61;

// The remainder by 1000003 keeps the second product below 4.9 * 10^10, far from overflow. Results
// lie between 0 and 2147483646 and repeat after 1,000,003 rows. Row 0 gives 12345 * 48271 =
// 595905495 for every factor.
constexpr std::int64_t Mix(std::int64_t row, std::int64_t factor) {
  return (row * factor + 12345) % 1000003 * 48271 % 2147483647;
}

// Writes one row in the layout of Columns. Row 0, where every Mix is 595905495, gets id095,
// id005495, 1, 1, 90.5495, 905.495, 9054.95 and 90549.5.
void FillRow(std::int64_t row, std::byte* to) {
  char keys[14];
  std::snprintf(keys, sizeof keys, "id%03did%06d", static_cast<int>(Mix(row, 3) % 100),
                static_cast<int>(Mix(row, 7) % 100'000));
  const double values[6] = {
      static_cast<double>(Mix(row, 11) % 5 + 1),         static_cast<double>(Mix(row, 13) % 15 + 1),
      static_cast<double>(Mix(row, 17) % 1000000) / 1e4, static_cast<double>(Mix(row, 19) % 1000000) / 1e3,
      static_cast<double>(Mix(row, 23) % 1000000) / 1e2, static_cast<double>(Mix(row, 29) % 1000000) / 1e1};
  // Copies 13 characters, without the terminating zero. The numbers then start at an odd offset,
  // so they are copied as bytes rather than assigned.
  std::memcpy(to, keys, 13);
  std::memcpy(to + 13, values, sizeof values);
}

qjVarList Columns() {
  qjVarList columns;
  std::int32_t offset = 0;
  // A length of 0 stands for a number, which keeps the default length of qjVar; the offsets match
  // FillRow only if that is 8.
  for (const auto& [name, textLength] : std::initializer_list<std::pair<TextView, std::int32_t>>{
           {U"k1", 5}, {U"k2", 8}, {U"v1", 0}, {U"v2", 0}, {U"v3", 0}, {U"v4", 0}, {U"v5", 0}, {U"v6", 0}}) {
    qjVar column;
    column.name = name;
    column.offset = offset;
    if (textLength > 0) {
      column.type = qjVar::kCharacter;
      column.length = textLength;
    }
    offset += static_cast<std::int32_t>(column.length);
    columns.AddVar(std::move(column));
  }
  return columns;
}

// A server with the tables of the queries.
class TestServer {
 public:
  TestServer() {
    if (const char* const port = std::getenv("ZOLT_PORT")) {
      address.port = static_cast<std::uint16_t>(std::atoi(port));
    } else {
      address = own.emplace().address;
    }
    // D3 is loaded last, so its presence means that an earlier run has loaded all five tables.
    if (HasTable(address, "D3")) return;
    Load("T", kRows);
    Load("SMALL", 10);
    // The counts equal the numbers of possible keys in T, so each row of T has exactly one partner
    // in each dimension.
    LoadKeys("D1", NumericColumn(U"v2"), 15);
    LoadKeys("D2", CharacterColumn(U"k1", 5), 100);
    LoadKeys("D3", CharacterColumn(U"k2", 8), 100'000);
  }

  ServerAddress address;

 private:
  // Loads a table with a row for each value of a key of T.
  void LoadKeys(std::string_view name, const qjVar& key, int count) {
    RowLayout layout;
    layout.AddVar(key);
    layout.AddNumVar(U"x");
    RowWriter rows(layout);
    for (int i = 0; i < count; ++i) {
      char text[16];
      // The width follows from the key: 7 becomes id007 with length 5 and id000007 with length 8.
      // Numeric keys ignore the text and start at 1, like v2.
      std::snprintf(text, sizeof text, "id%0*d", static_cast<int>(key.length) - 2, i);
      key.type == qjVar::kNumeric ? rows.Add(i + 1) : rows.Add(text);
      rows.Add(i);
    }
    TableUpload upload(address, name, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    upload.Send(rows.Take());
    upload.Finish();
  }
  void Load(std::string_view name, std::int64_t rows) {
    TableUpload upload(address, name, Columns(), {.recordLength = kRowLength});
    // Blocks are always sent full, so a number of rows above kBlockRows must be a multiple of it.
    // T takes 100 blocks of 6.1 MB, SMALL a single one of 610 bytes.
    std::vector<std::byte> block(static_cast<std::size_t>(std::min(rows, kBlockRows) * kRowLength));
    for (std::int64_t row = 0; row < rows;) {
      for (std::size_t at = 0; at < block.size(); at += kRowLength) FillRow(row++, &block[at]);
      upload.Send(block);
    }
    upload.Finish();
  }

  // Empty if ZOLT_PORT is set. Otherwise it has to live as long as address is used.
  std::optional<OwnServer> own;
};

const ServerAddress& Server() {  // shared by all queries
  static const TestServer server;
  return server.address;
}

// Memory that a query takes. Measurement begins when its table has been loaded.
std::optional<MemoryPeak> memory;

template <typename Query>
void Ask(benchmark::State& state, Query query) {
  // The order matters: the common tables are loaded before memory is watched, and the first query
  // makes whatever else it needs before the loop is timed.
  const ServerAddress& server = Server();
  memory.emplace();
  benchmark::DoNotOptimize(query(server));  // the first run doesn't find cached memory
  state.counters["MB"] = memory->Growth() / 1e6;
  for (auto _ : state) benchmark::DoNotOptimize(query(server));
}

const Selection kAll{"T"};
// The first condition holds for three of the five values of v1 and the second for about half of
// the rows, so about 30% remain.
const Selection kSome{"T", U"v1 > 2 and v4 < 500"};
// v3 stays below 100, so p lies between 0 and 1 and can serve as a predicted probability.
const Selection kShare{"T", {}, {U"p"}, U"p = v3 / 100"};
const Selection kShareBy100{
    .table = "T", .columns = {U"p"}, .program = U"p = v3 / 100", .by = {.columns = {U"k1"}}};
const Selection kComputed{"T", U"ratio > 2", {U"ratio"}, U"ratio = v4 / v3"};

Selection By(TextView key) { return {.table = "T", .by = {.columns = {Text(key)}}}; }
const Selection kBy100 = By(U"k1"), kBy100000 = By(U"k2");
const std::vector<Text> kV3{U"v3"}, kK2AndV6{U"k2", U"v6"};
const std::vector<double> kPercentages{1, 5, 10, 25, 50, 75, 90, 95, 99};
const Text kFewKeys[] = {U"k1"};

// Processes groups while they arrive.
double SumUp(const ServerAddress& server, const Selection& rows) {
  double sum = 0;
  // Only v3 is asked for, so it is column 0 of each group.
  AskGroupSummary(server, rows, kV3, [&](const GroupStatistics& group) { sum += group.columns[0].sum; });
  return sum;
}

// Only the name of the result table is returned.
std::int64_t KeepSummary(const ServerAddress& server, const Selection& rows) {
  AskDrop(server, AskSummaryTable(server, rows, kV3, SummaryRows::OfGroups));
  return 0;
}

double AddMedians(const ServerAddress& server, const Selection& rows) {
  double sum = 0;
  // The percentages are left to the default; 50 has to be among them, or the sum stays 0.
  AskPercentiles(server, rows, kV3, {}, [&](const PercentileInGroup& found) {
    if (found.percentage == 50) sum += found.value;
  });
  return sum;
}

// 10 million distinct numbers in random order. Loaded on first use.
const Selection kDifferent{"DIFFERENT"};
const Selection& LoadDifferent(const ServerAddress& server) {
  [[maybe_unused]] static const bool isThere = [&] {
    if (HasTable(server, kDifferent.table)) return true;
    // Multiples of kStep modulo a prime above kRows are all different, so x has no duplicates.
    // Rows 0, 1 and 2 give 0, 6180341 and 2360663; the division by 8 is exact in binary and keeps
    // them distinct.
    constexpr std::int64_t kPrime = 10'000'019, kStep = 6'180'341;
    RowLayout layout;
    layout.AddNumVar(U"x");
    layout.AddNumVar(U"y");
    TableUpload upload(server, kDifferent.table, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    for (std::int64_t row = 0; row < kRows;) {
      RowWriter block(layout);
      for (const std::int64_t end = row + kBlockRows; row < end; ++row) {
        block.Add(static_cast<double>(row * kStep % kPrime) / 8).Add(static_cast<double>(row % 1000));
      }
      upload.Send(block.Take());
    }
    upload.Finish();
    // Restarts the measurement that Ask has begun, so the upload doesn't count as memory of the
    // query.
    memory.emplace();
    return true;
  }();
  return kDifferent;
}

// Keys of 100,000 numbers, of 5 million numbers, and of 5 million texts.
const std::string kKeys = "KEYS";
Selection ByKey(const ServerAddress& server, TextView key) {
  [[maybe_unused]] static const bool isThere = [&] {
    if (HasTable(server, kKeys)) return true;
    constexpr std::int64_t kPrime = 10'000'019, kStep = 6'180'341;
    RowLayout layout;
    layout.AddNumVar(U"few");
    layout.AddNumVar(U"many");
    layout.AddChrVar(U"texts", 8);
    layout.AddNumVar(U"v3");
    TableUpload upload(server, kKeys, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    for (std::int64_t row = 0; row < kRows;) {
      RowWriter block(layout);
      for (const std::int64_t end = row + kBlockRows; row < end; ++row) {
        // Row 1 gives 6180341: few is 80341, many is 1180341 and the text is t1180341. A key in
        // few has about 100 rows, one in many or texts about 2.
        const std::int64_t number = row * kStep % kPrime;
        char text[16];
        std::snprintf(text, sizeof text, "t%07d", static_cast<int>(number % 5'000'000));
        block.Add(static_cast<double>(number % 100'000)).Add(static_cast<double>(number % 5'000'000));
        block.Add(text).Add(static_cast<double>(row % 1000));
      }
      upload.Send(block.Take());
    }
    upload.Finish();
    memory.emplace();
    return true;
  }();
  return {.table = kKeys, .by = {.columns = {Text(key)}}};
}

Selection InList() {
  Text list;
  // Builds 0,1,2 and so on up to 49. v3 has steps of 0.0001, so hardly any row matches and the
  // search itself dominates.
  for (int i = 0; i < 50; ++i) list += (i > 0 ? U"," : U"") + FromAscii(std::to_string(i));
  return {"T", U"v3 in (" + list + U")"};
}

const Selection kLoop{"T", {}, {U"p"}, U"p = v3; do i = 1 to 10; p = p * 0.9 + v1; end;"};

std::int64_t Derive(const ServerAddress& server) {
  // The loop adds v3 times 1 to 10, so sum ends as 55 * v3.
  const Text program = U"sum = 0; do i = 1 to 10; sum + v3 * i; end; drop i;";
  AskDrop(server, AskDerive(server, {.rows = {"T"}, .columns = {U"k1"}, .program = program}));
  return 0;
}

// Creates a sorted copy, with all rows in one partition.
std::int64_t KeepSorted(const ServerAddress& server) {
  Selection rows{"T", {}, {U"one"}, U"one = 1"};
  rows.by = {.columns = {U"one"}, .order = {{U"v6"}, {U"v5"}}};
  AskDrop(server, AskPartition(server, rows));
  return 0;
}

// Only counts the received rows.
std::int64_t Fetch(const ServerAddress& server, const RowRequest& query) {
  const std::unique_ptr<RowStream> rows = OpenRows(server, query);
  std::int64_t count = 0;
  while (rows->Next()) ++count;
  return count;
}

// Both terms lie between 0 and 1, so about half of the rows belong to the class. The border runs
// diagonally through v3 and v4, so no single split on one of them describes it.
const Selection kClasses{"T", {}, {U"is_much"}, U"is_much = v3 / 100 + v4 / 1000 > 1;"};
TreeRequest GrowTree() {
  TreeRequest request{.target = U"is_much", .inputs = {U"v1", U"v2", U"v3", U"v4", U"v5", U"v6"}};
  request.parameters.treeFlag = QJPLIM_DTREE_PARMS::kGrow;
  request.parameters.bins = 20;
  request.parameters.maxLevel = 7;
  request.parameters.multiVar = 1;
  return request;
}

// Joins a fact table with three dimensions, as a table or a view.
std::int64_t Join(const ServerAddress& server, bool asView) {
  const std::string made = AskJoin(server, {"T"}, {{"D1", U"v2"}, {"D2", U"k1"}, {"D3", U"k2"}}, asView);
  // Part of the measured time; without it each iteration would leave a table or view behind.
  AskDrop(server, made);
  return 0;
}
// Measures the cost of reading the view.
const std::string& View(const ServerAddress& server) {
  // Made once and kept, since join_sum and fetch_100000_sorted_from_view both read it.
  static const std::string view = AskJoin(server, {"T"}, {{"D1", U"v2"}, {"D2", U"k1"}, {"D3", U"k2"}}, true);
  return view;
}
auto SumUpView(const ServerAddress& server) {
  // Each dimension has a column x, and the view tells them apart by a prefix.
  return AskSummary(server, {View(server)}, std::array{Text(U"Dim1_x"), Text(U"Dim2_x"), Text(U"Dim3_x")});
}

const std::string& Packed(const ServerAddress& server) {
  static const std::string packed = AskCompression(server, {"T"}, CompressionMode::Compress).copy;
  return packed;
}

// The expression is evaluated anew in every iteration, with server as the parameter of the lambda.
// Commas in ask must be inside parentheses, since braces don't protect them from the preprocessor.
#define QUESTION(name, ask)                                      \
  void name(benchmark::State& state) {                           \
    Ask(state, [](const ServerAddress& server) { return ask; }); \
  }                                                              \
  BENCHMARK(name)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond)

QUESTION(count_where, AskNumRows(server, kSome));
QUESTION(count_where_computed, AskNumRows(server, kComputed));
QUESTION(number_in_list, AskNumRows(server, InList()));
QUESTION(loop_of_ten, AskSummary(server, kLoop, std::array{Text(U"p")}));
QUESTION(derive_by_loop, Derive(server));
QUESTION(summary, AskSummary(server, kAll));
QUESTION(summary_where, AskSummary(server, kSome));
QUESTION(summary_by_100, SumUp(server, kBy100));
QUESTION(summary_by_100000, SumUp(server, kBy100000));
QUESTION(summary_by_number, SumUp(server, By(U"v6")));
QUESTION(summary_by_number_kept, KeepSummary(server, By(U"v6")));
QUESTION(summary_by_few_numbers, SumUp(server, ByKey(server, U"few")));
QUESTION(summary_by_many_numbers, SumUp(server, ByKey(server, U"many")));
QUESTION(summary_by_many_texts, SumUp(server, ByKey(server, U"texts")));
QUESTION(summary_by_many_numbers_kept, KeepSummary(server, ByKey(server, U"many")));
QUESTION(summary_by_many_texts_kept, KeepSummary(server, ByKey(server, U"texts")));
QUESTION(summary_by_2_keys_kept, KeepSummary(server, {.table = "T", .by = {.columns = {U"v2", U"k2"}}}));
QUESTION(sorted_kept, KeepSorted(server));
QUESTION(distinct, AskDistinct(server, kAll, kK2AndV6));
QUESTION(distinct_by_100, AskDistinct(server, kBy100, kK2AndV6));
QUESTION(top_10_by_value, AskTop(server, kAll, {.columns = {U"v6"}}));
QUESTION(top_10_by_sum,
         AskTop(server, kAll, {.columns = {U"k2"}, .ranking = {Ranking::Statistic, {}, U"v3"}}));
QUESTION(top_10_of_10000000_values, AskTop(server, LoadDifferent(server), {.columns = {U"x"}}));
QUESTION(top_10_of_10000000_by_rows,
         AskTop(server, LoadDifferent(server), {.columns = {U"x"}, .ranking = {Ranking::Rows}}));
QUESTION(top_10_of_10000000_by_sum, AskTop(server, LoadDifferent(server),
                                           {.columns = {U"x"}, .ranking = {Ranking::Statistic, {}, U"y"}}));
QUESTION(distinct_of_10000000_values, AskDistinct(server, LoadDifferent(server), std::array{Text(U"x")}));
// Starting at the end of the order makes the server settle nearly all positions, while hardly
// anything is sent.
QUESTION(fetch_last_of_10000000_values,
         Fetch(server, {.rows = LoadDifferent(server), .first = kRows - 1, .order = {{U"x"}}}));
QUESTION(percentiles, AskPercentiles(server, kAll, kV3, kPercentages));
QUESTION(percentiles_by_100000, AddMedians(server, kBy100000));
QUESTION(summary_of_share_by_100, AskGroupSummary(server, kShareBy100, std::array{Text(U"p")}));
QUESTION(assess_100_cut_offs,
         AskAssessment(server, kShare, {.predictions = {U"p"}, .target = U"v1", .events = {"1"}}));
QUESTION(histogram, AskHistogram(server, kAll, {.column = U"v3"}));
QUESTION(fetch_sorted, AskRows(server, {.rows = {"T"}, .count = 100, .order = {{U"v6", true}, {U"v5"}}}));
QUESTION(fetch_100000_sorted_from_packed,
         Fetch(server, {.rows = {Packed(server)}, .count = 100'000, .order = {{U"v6"}}}));
QUESTION(fetch_100000_sorted_from_view,
         Fetch(server, {.rows = {View(server)}, .count = 100'000, .order = {{U"v6"}}}));
QUESTION(fetch_last_by_number, Fetch(server, {.rows = {"T"}, .first = kRows - 1, .order = {{U"v6"}}}));
QUESTION(fetch_last_by_text, Fetch(server, {.rows = {"T"}, .first = kRows - 1, .order = {{U"k2"}}}));
QUESTION(fetch_last_by_both, Fetch(server, {.rows = {"T"}, .first = kRows - 1, .order = {{U"k2"}, {U"v6"}}}));
QUESTION(fetch_1000000_rows, Fetch(server, {.rows = {"T"}, .count = 1'000'000}));
QUESTION(frequency, AskFrequencies(server, kAll, kFewKeys));
QUESTION(crosstab, AskCrossTab(server, kAll, {.rows = {.column = U"k1"}, .columns = {.column = U"v2"}}));
QUESTION(correlation, AskCorrelations(server, kAll));
QUESTION(scatter, AskScatter(server, kAll, {.y = {U"v3", {}, 50}, .x = {U"v6", {}, 50}}).size());
QUESTION(scatter_matrix_of_6_columns,
         AskScatterMatrix(server, kAll, {}, {.y = {.pixels = 50}, .x = {.pixels = 50}}).size());
QUESTION(tree_of_7_levels, AskTree(server, kClasses, GrowTree()).nodes.size());
QUESTION(smooth_curve, AskSmoothCurves(server, kAll, {.columns = {U"v3", U"v6"}}));
// A sum of squares as an objective function and in a clause: at 20 points, and at one with derivatives.
const Text kLine = U"_objfnc_ = -(v3 - a - b*v6)**2;";
const std::vector<double> kSlopes{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19};
QUESTION(objective_at_20_points,
         AskOptimum(server, kAll, {.program = kLine, .parameters = {{U"a", {}}, {U"b", kSlopes}}}));
QUESTION(optimize_a_line, AskOptimum(server, kAll, {.program = kLine}));
// The same square at a = 1 and b = 2, as a condition. With v6 = 0, a v3 of 40 gives -1521 and
// counts, while 30 gives -841 and doesn't.
QUESTION(count_where_square, AskNumRows(server, {"T", U"-(v3 - 1 - 2*v6)**2 < -1000"}));
// With only 10 rows to read, what remains is mostly the fixed cost of a request.
QUESTION(summary_of_10_rows, AskSummary(server, {"SMALL"}));
QUESTION(join, Join(server, false));
QUESTION(join_as_view, Join(server, true));
QUESTION(join_sum, SumUpView(server));
// The first queries on a column: the second one creates its cached copy.
void nth_query(benchmark::State& state) {
  const ServerAddress& server = Server();
  for (auto _ : state) {
    state.PauseTiming();
    // Queries and tries again until ReleaseUnused reports success, but gives up after five rounds,
    // so the loop ends even if nothing can be released.
    for (int tries = 0; tries < 5 && !CachedColumns::ReleaseUnused(); ++tries) AskSummary(server, kAll, kV3);
    // Argument 3 runs two queries here, and the timed one is the third.
    for (int before = 1; before < state.range(0); ++before) AskSummary(server, kAll, kV3);
    state.ResumeTiming();
    benchmark::DoNotOptimize(AskSummary(server, kAll, kV3));
  }
}
BENCHMARK(nth_query)->DenseRange(1, 3)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
// Last, since it changes the rows.
QUESTION(update_many, AskUpdate(server, {"T", U"v1 > 2"}, U"v3 = v3 + 1"));

}  // namespace
}  // namespace zolt
