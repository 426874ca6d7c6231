// Correlations of 100 columns over a million rows. The matrix product they require is the baseline; it runs
// on one processor, so compare CPU times.
#include <benchmark/benchmark.h>
#include <cblas.h>

#include <cstdlib>
#include <random>

#include "bench/own_server.h"
#include "client/pairs.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Compares a request for correlations with the bare matrix product underneath it. Both sides use
// normally distributed values from the same generator and the same number of rows and columns. The
// product works on a matrix in memory, while the request reads a table that was uploaded before
// the timing. kRows must be a multiple of kBlockRows, because the table is filled with whole
// blocks.
constexpr int kColumns = 100, kRows = 1'000'000, kBlockRows = 10'000;

// The fixed seed makes the values reproducible, and a shorter result is the beginning of a longer
// one. They lie row by row, 100 values each.
std::vector<double> MakeValues(int rows) {
  std::mt19937_64 random(1);
  std::normal_distribution normal;
  std::vector<double> values(static_cast<std::size_t>(rows) * kColumns);
  for (double& value : values) value = normal(random);
  return values;
}

void dsyrk(benchmark::State& state) {
  const std::vector<double> values = MakeValues(kRows);
  std::vector<double> products(kColumns * kColumns);
  for (auto _ : state) {
    // In column-major order each matrix column is one table row, so the product sums over the
    // million rows and is 100 by 100. Only its lower triangle is written, 5,050 values. The factor
    // 0 overwrites the result of the previous iteration instead of adding to it.
    cblas_dsyrk(CblasColMajor, CblasLower, CblasNoTrans, kColumns, kRows, 1, values.data(), kColumns, 0,
                products.data(), kColumns);
    benchmark::DoNotOptimize(products.data());
  }
}
BENCHMARK(dsyrk)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void correlation_of_100_columns(benchmark::State& state) {
  const OwnServer server;
  RowLayout layout;
  for (int i = 0; i < kColumns; ++i) layout.AddNumVar(U"v" + FromAscii(std::to_string(i)));
  TableUpload upload(server.address, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  const std::vector<double> block = MakeValues(kBlockRows);
  // Sends the same 10,000 rows a hundred times, which avoids holding 800 MB of values here.
  for (int rows = 0; rows < kRows; rows += kBlockRows) upload.Send(std::as_bytes(std::span(block)));
  upload.Finish();
  for (auto _ : state) benchmark::DoNotOptimize(AskCorrelations(server.address, {"T"}));
}
BENCHMARK(correlation_of_100_columns)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
