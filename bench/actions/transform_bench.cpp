// Imputation, outlier treatment, scaling and quantile binning of 20 columns with 10 million rows, with the
// result as a new table. The second benchmark creates 100 bins in each of 1,000 columns and measures their
// association with 10 classes.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>

#include "bench/memory_peak.h"
#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/administration.h"
#include "client/tables.h"
#include "client/transform.h"
#include "engines/transform/transformation.h"
#include "host/api/missing.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// The last column has classes, the others have 5 percent missing values.
double Value(std::uint64_t row, std::uint64_t column, bool isClass) {
  const std::uint64_t made = RowHash(16 * row, column);  // for up to 1,024 columns
  if (isClass) return static_cast<double>(made % 10);
  // The shift leaves 53 bits, which a double holds exactly, and the division makes a fraction from
  // 0 up to but not including 1. The values therefore run from 1 to just below e^3, about 20.1,
  // and crowd at the low end: a fraction of 0.5 gives 4.48.
  return made % 20 == 0 ? kMissing : std::exp(3 * static_cast<double>(made >> 11) / 0x1p53);
}

// Names the columns c0, c1 and so on and makes the last one the class column. Values are appended
// row by row in the order of the layout. A portion has at most 10,000 rows, which is 1.6 MB for 20
// columns and 80 MB for 1,001.
void Fill(const ServerAddress& server, std::size_t rows, std::size_t columns) {
  RowLayout layout;
  for (std::size_t i = 0; i < columns; ++i) {
    Text name = U"c";
    for (const char digit : std::to_string(i)) name += static_cast<QJChar>(digit);
    layout.AddNumVar(name);
  }
  const auto length = static_cast<std::int32_t>(layout.RowLength());
  TableUpload upload(server, "T", *layout.Columns(), {.recordLength = length});
  constexpr std::size_t kChunk = 10'000;
  for (std::size_t begin = 0; begin < rows; begin += kChunk) {
    std::vector<double> values;
    for (std::size_t row = begin; row < std::min(begin + kChunk, rows); ++row) {
      for (std::size_t i = 0; i < columns; ++i) values.push_back(Value(row, i, i + 1 == columns));
    }
    upload.Send(std::as_bytes(std::span(values)));
  }
  upload.Finish();
}

void AllPhases(benchmark::State& state) {
  const OwnServer server;
  Fill(server.address, static_cast<std::size_t>(state.range(0)), 20);
  ColumnTransformation phases{U"t"};
  phases.options.imputeMethod = static_cast<int>(Imputation::Mean);
  phases.options.outlierMethod = static_cast<int>(OutlierBounds::Percentile);
  phases.options.outlierTreat = static_cast<int>(OutlierTreatment::Winsor);
  // For the generated values these percentiles are near e^0.15 = 1.16 and e^2.85 = 17.3.
  // Winsorizing moves values beyond them to the bound instead of removing the rows.
  phases.options.outlierLowPerc = 5;
  phases.options.outlierUppPerc = 95;
  phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
  phases.options.binningMethod = static_cast<int>(Binning::Quantile);
  phases.options.nBinsRequested = 10;
  TransformRequest request{{phases}};
  request.parameters.scoreTable = 1;
  // Each request makes a new table of ten million rows, so it is dropped before the next
  // iteration. Dropping is part of the measured time.
  for (auto _ : state) AskDrop(server.address, AskTransform(server.address, {"T"}, request).made);
}
BENCHMARK(AllPhases)->Arg(10'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void ManyColumns(benchmark::State& state) {
  const OwnServer server;
  Fill(server.address, 20'000, 1001);
  // The target must be the last column that Fill creates, because only that one has classes.
  // Changing the 1,001 columns above means changing this name too.
  ColumnTransformation phases{.name = U"t", .targets = {U"c1000"}};
  phases.options.binningMethod = static_cast<int>(Binning::ChiMerge);
  TransformRequest request{{phases}};
  request.parameters.hasStatistics = request.parameters.statistics[3] = 1;
  // Created after the upload, so that the growth it reports starts from the memory in use once the
  // table is loaded.
  const MemoryPeak peak;
  for (auto _ : state) AskTransform(server.address, {"T"}, request);
  state.counters["MB"] = peak.Growth() / 1e6;
}
BENCHMARK(ManyColumns)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
