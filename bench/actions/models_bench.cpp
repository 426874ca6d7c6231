// Model fitting, from connect to reply. For the fit of many columns, the equivalent BLAS product is the
// baseline.
#include <benchmark/benchmark.h>
#include <cblas.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <string>

#include "bench/own_server.h"
#include "client/models.h"
#include "client/pairs.h"
#include "client/tables.h"
#include "numeric/likelihood/family.h"
#include "results/model_tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Times model fits, correlations, smoothed curves and scoring on one server, next to plain dsyrk
// products of the same size. The benchmarks that need the server get it from Models() and ask Load
// for a table T of their shape; Load keeps T while the shape stays the same and otherwise replaces
// it. MODEL pairs a TableShape with a Model, and Fit turns the two into a request and times only
// the exchange with the server. Cells come from Mix, which depends on nothing but row and factor,
// so repeated runs see the same data.
constexpr std::int64_t Mix(std::int64_t row, std::int64_t factor) {
  return (row * factor + 12345) % 1000003 * 48271 % 2147483647;
}

// Numbers between 0 and 1 in columns c1, c2, ..., after a `group`, a `class` with 5 levels and an `event`
// that depends on c2.
struct TableShape {
  std::int64_t rows;
  int columns;
  std::int64_t groups = 1;

  auto operator<=>(const TableShape&) const = default;
};

Text NameOf(int column) { return U'c' + FromAscii(std::to_string(column)); }

class ModelServer : public OwnServer {
 public:
  // Only one table is stored at a time, since they are large.
  std::string Load(const TableShape& shape) {
    // The library may call a benchmark function several times to settle its number of iterations;
    // the table then stays, as it does between neighbouring benchmarks of equal shape.
    if (shape == loaded) return "T";
    if (loaded.rows > 0) AskDrop(address, "T");
    RowLayout layout;
    layout.AddNumVar(U"group");
    layout.AddNumVar(U"class");
    layout.AddNumVar(U"event");
    for (int column = 1; column <= shape.columns; ++column) layout.AddNumVar(NameOf(column));
    const auto length = static_cast<std::int32_t>(layout.RowLength());
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = length});
    std::vector<double> rows;
    for (std::int64_t row = 0; row < shape.rows; ++row) {
      const auto number = [row](int column) {
        // Adding 1 keeps the number above 0, and Mix stays below 2^31 - 1, so the result is also
        // below 1. Row 0 gives 595905496 / 2^31, about 0.277. Factors start at 13, so no column
        // repeats the 7 of group or the 11 of class.
        return static_cast<double>(Mix(row, 11 + 2 * column) + 1) * 0x1p-31;
      };
      rows.push_back(static_cast<double>(Mix(row, 7) % shape.groups));
      rows.push_back(static_cast<double>(Mix(row, 11) % 5));
      // The chance of an event rises from 0.3 to 0.7 with c2. In row 0 both numbers are 0.277, the
      // limit is 0.411, and the event is 1.
      rows.push_back(number(1) < 0.3 + 0.4 * number(2));
      for (int column = 1; column <= shape.columns; ++column) rows.push_back(number(column));
      // Sends whole rows in blocks of at least 2^20 numbers, and whatever is left at the last row.
      // With 5 columns a row has 8 numbers, so a block has 131,072 rows.
      if (rows.size() < std::size_t{1} << 20 && row + 1 < shape.rows) continue;
      upload.Send(std::as_bytes(std::span(rows)));
      rows.clear();
    }
    upload.Finish();
    loaded = shape;
    return "T";
  }

 private:
  TableShape loaded{};
};

ModelServer& Models() {
  static ModelServer server;
  return server;
}

// The MODEL lines fill this by position, so a new field belongs at the end.
struct Model {
  int numbers;  // number of numeric inputs
  bool hasClass = false, byGroup = false;
  Family::Kind distribution = Family::kNone;
  bool ofGroups = false;    // groups as a class variable with many levels
  bool areCrossed = false;  // with a slope for each level
  bool isSelected = false;
};

void Fit(benchmark::State& state, const TableShape& shape, const Model& model) {
  ModelServer& server = Models();
  Selection rows{.table = server.Load(shape)};
  if (model.byGroup) rows.by.columns = {U"group"};
  ModelRequest query{.response = model.distribution == Family::kBinary ? U"event" : U"c1", .effects = {}};
  // Inputs start at c2, since c1 is the response or, for a binary model, decides the event. The
  // table needs at least numbers + 1 columns.
  for (int column = 2; column < 2 + model.numbers; ++column) query.effects.push_back({NameOf(column)});
  if (model.hasClass) {
    query.effects.push_back({U"class"});
    query.classes = {U"class"};
  }
  if (model.ofGroups) {
    query.effects.push_back({U"group"});
    // This replaces the list rather than extending it, so hasClass and ofGroups are alternatives.
    query.classes = {U"group"};
  }
  // The product of group and c2 is a slope for each level only if ofGroups has made group a class
  // variable.
  if (model.areCrossed) query.effects.push_back({U"group", NameOf(2)});
  if (model.isSelected) {
    query.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kSelect;
    query.parameters.stayLevel = 0.05;
  }
  query.parameters.distribution = model.distribution;
  query.parameters.selectTables = model_table::parameterEstimates;
  if (model.areCrossed) query.parameters.selectTables |= model_table::modelAnova;
  for (auto _ : state) benchmark::DoNotOptimize(AskFitModel(server.address, rows, query));
}

template <int kRows, int kColumns>
void Dsyrk(benchmark::State& state) {
  std::vector<double> data(std::size_t{kRows} * kColumns, 0.5), product(std::size_t{kColumns} * kColumns);
  for (auto _ : state) {
    // Computes only the lower triangle of the transposed data times the data. With beta 0 each
    // iteration overwrites the product; at 250,000 rows every element of the triangle becomes
    // 250,000 * 0.25 = 62,500.
    cblas_dsyrk(CblasRowMajor, CblasLower, CblasTrans, kColumns, kRows, 1, data.data(), kColumns, 0,
                product.data(), kColumns);
  }
}

void Correlate100Columns(benchmark::State& state) {
  ModelServer& server = Models();
  const Selection rows{.table = server.Load({1'000'000, 100})};
  std::vector<Text> columns;
  for (int column = 1; column <= 100; ++column) columns.push_back(NameOf(column));
  for (auto _ : state) benchmark::DoNotOptimize(AskCorrelations(server.address, rows, columns));
}

// A curve for each column on the first one.
void smooth_100_curves_of_1000000_rows(benchmark::State& state) {
  ModelServer& server = Models();
  const Selection rows{.table = server.Load({1'000'000, 101})};
  SmoothingRequest query{.columns = {}, .onlyFirst = true};
  for (int column = 1; column <= 101; ++column) query.columns.push_back(NameOf(column));
  for (auto _ : state) benchmark::DoNotOptimize(AskSmoothCurves(server.address, rows, query));
}
BENCHMARK(smooth_100_curves_of_1000000_rows)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// The braces of a shape or a model don't protect commas from the preprocessor, so both arrive in
// pieces and __VA_ARGS__ joins them again.
#define MODEL(name, ...)                                          \
  void name(benchmark::State& state) { Fit(state, __VA_ARGS__); } \
  BENCHMARK(name)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond)

// Four numbers and the five levels of class make the nine columns.
MODEL(fit_9_columns_of_10000000_rows, {10'000'000, 5}, {4, true});
MODEL(fit_100000_groups, {10'000'000, 5, 100'000}, {4, false, true});
MODEL(fit_500_columns_of_250000_rows, {250'000, 501}, {500});
BENCHMARK(Dsyrk<250'000, 501>)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
MODEL(fit_2500_columns_of_10000_rows, {10'000, 2501}, {2500});
MODEL(fit_6300_levels_of_10000_rows, {10'000, 5, 6'300}, {1, false, false, Family::kNone, true});
MODEL(logistic_6300_levels_of_10000_rows, {10'000, 5, 6'300}, {1, false, false, Family::kBinary, true});
MODEL(fit_100000_levels_of_1000000_rows, {1'000'000, 5, 100'000}, {1, false, false, Family::kNone, true});
MODEL(logistic_100000_levels_of_1000000_rows, {1'000'000, 5, 100'000},
      {1, false, false, Family::kBinary, true});

MODEL(select_among_1000_levels, {40'000, 5, 1000}, {2, false, false, Family::kNone, true, false, true});
MODEL(select_among_4000_levels, {40'000, 5, 4000}, {2, false, false, Family::kNone, true, false, true});
MODEL(fit_slopes_of_1000_levels, {40'000, 5, 1000}, {1, false, false, Family::kNone, true, true});
MODEL(fit_slopes_of_4000_levels, {40'000, 5, 4000}, {1, false, false, Family::kNone, true, true});

MODEL(logistic_9_columns_of_1000000_rows, {1'000'000, 5, 1000}, {4, true, false, Family::kBinary});
MODEL(logistic_4_columns_of_1000000_rows, {1'000'000, 5, 1000}, {4, false, false, Family::kBinary});
MODEL(logistic_1000_groups, {1'000'000, 5, 1000}, {4, false, true, Family::kBinary});
MODEL(logistic_100000_groups, {10'000'000, 5, 100'000}, {2, false, true, Family::kBinary});
MODEL(poisson_4_columns_of_1000000_rows, {1'000'000, 5, 1000}, {4, false, false, Family::kPoisson});
MODEL(gamma_4_columns_of_1000000_rows, {1'000'000, 5, 1000}, {4, false, false, Family::kGamma});

// Uses the command line, which applies a score program to the rows.
void predict_with_levels(benchmark::State& state) {
  ModelServer& server = Models();
  (void)server.Load({1'000'000, 2, state.range(0)});
  // The command line program must be in the directory of this benchmark.
  const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "zolt";
  const auto run = [&](const std::string& words) {
    const std::string port = "ZOLT_PORT=" + std::to_string(server.address.port);
    // Without this check, a command that fails at once would count as a fast prediction.
    if (std::system((port + " '" + program.string() + "' " + words + " >/dev/null").c_str()) != 0)
      std::abort();
  };
  run("fit T c1 = group --class group --model M --replace");
  // Only predictions are timed, including the start of a shell and a process. Each one writes P
  // again, hence --replace.
  for (auto _ : state) run("predict T M --into P --replace");
  run("drop M P");
}
BENCHMARK(predict_with_levels)
    ->ArgName("levels")
    ->Arg(1000)
    ->Arg(16'000)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

BENCHMARK(Correlate100Columns)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Dsyrk<1'000'000, 100>)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
