// Cross products and sweeps, which dominate the time of regressions. Rates are multiply-adds per second.
#include <benchmark/benchmark.h>
#include <cblas.h>

#include <algorithm>
#include <random>
#include <vector>

#include "numeric/linear/cross_products.h"
#include "numeric/linear/least_squares.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace {

using zolt::PackedRow;

// The fixed seed makes the values repeatable; they lie between -1 and 1.
std::vector<double> RandomValues(std::int64_t count) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> uniform(-1, 1);
  std::vector<double> values(count);
  std::generate(values.begin(), values.end(), [&] { return uniform(random); });
  return values;
}

void CountUpdates(benchmark::State& state, double updates) {
  // Updates are those of one iteration; the library multiplies them by the number of iterations
  // and divides by the time.
  state.counters["rate"] = benchmark::Counter(updates, benchmark::Counter::kIsIterationInvariantRate);
}

// Arguments: rows and columns.
template <typename Accumulate>
void OverRows(benchmark::State& state, Accumulate accumulate) {
  const std::int64_t rows = state.range(0), n = state.range(1);
  const std::vector<double> data = RandomValues(rows * n);
  // Room for the full square, which BLAS needs. The sums are never cleared between iterations, so
  // they keep growing.
  std::vector<double> sums(n * n);
  for (auto _ : state) accumulate(data.data(), rows, n, sums.data());
  // Each row updates one triangle including the diagonal, which is 1,275 products for 50 columns.
  // All three methods are rated by this count, so their rates can be compared even for different
  // shapes.
  CountUpdates(state, static_cast<double>(rows * PackedRow(n)));
}

void CrossProductsOfRows(benchmark::State& state) {
  OverRows(state, [](const double* data, std::int64_t rows, std::int64_t n, double* sums) {
    zolt::CrossProducts products(static_cast<std::int32_t>(n), sums);
    for (std::int64_t row = 0; row < rows; ++row) products.Add(data + row * n);
    products.Finish();
  });
}

void RowByRow(benchmark::State& state) {
  OverRows(state, [](const double* data, std::int64_t rows, std::int64_t n, double* sums) {
    for (std::int64_t row = 0; row < rows; ++row) zscp(data + row * n, static_cast<std::int32_t>(n), sums, 1);
  });
}

void BlasOverAllRows(benchmark::State& state) {
  OverRows(state, [](const double* data, std::int64_t rows, std::int64_t n, double* sums) {
    const int columns = static_cast<int>(n);
    // Adds the product of the transposed data with the data to sums, in the lower triangle only.
    // The factor 1 before sums keeps what is already there.
    cblas_dsyrk(CblasRowMajor, CblasLower, CblasTrans, columns, static_cast<int>(rows), 1, data, columns, 1,
                sums, columns);
  });
}

void Shapes(benchmark::internal::Benchmark* benchmark) {
  // The second shape is the largest, with 1.6 GB of data.
  benchmark->Args({1'000'000, 50})->Args({1'000'000, 200})->Args({100'000, 1'000});
  benchmark->Unit(benchmark::kMillisecond);
}
BENCHMARK(CrossProductsOfRows)->Apply(Shapes);
BENCHMARK(BlasOverAllRows)->Apply(Shapes);
BENCHMARK(RowByRow)->Args({1'000'000, 50})->Args({100'000, 200})->Unit(benchmark::kMillisecond);

// Two class variables: customers, each with a few of many shops. On one thread.
void FitTwoClasses(benchmark::State& state) {
  constexpr std::int32_t kCustomers = 4'000, kShops = 1'500, kRows = 20'000;
  // Column 0 is the intercept, columns 1 to 4,000 are customers and 4,001 to 5,500 are shops. The
  // dependent variable follows as column 5,501. No row has two customers, so products of different
  // customer columns are zero.
  constexpr zolt::ColumnRange kRanges[] = {{0, 1}, {1, kCustomers}, {1 + kCustomers, kShops}};
  zolt::LeastSquaresProblem problem{
      .columns = kRanges[2].End(), .products = {}, .hasIntercept = true, .shape = {kRanges[1]}};
  // The square of the dependent variable has the last place, which gives the size.
  problem.products.resize(problem.shape.Place(problem.columns, problem.columns) + 1);
  std::mt19937_64 random(1);
  for (std::int32_t row = 0; row < kRows; ++row) {
    const auto customer = static_cast<std::int32_t>(random() % kCustomers);
    const auto shop = static_cast<std::int32_t>(random() % kShops);
    // Only the nonzero columns of a row, in ascending order. Customer 9 in shop 12 sets columns 0,
    // 10 and 4,013 to 1 and the dependent variable to 2 + 2 = 4. As this is a sum of both effects,
    // the model fits it up to rounding.
    const std::pair<std::int32_t, double> values[] = {
        {0, 1}, {1 + customer, 1}, {1 + kCustomers + shop, 1}, {problem.columns, customer % 7 + shop % 5}};
    for (const auto& [i, x] : values) {
      for (const auto& [j, y] : values) {
        // Only one triangle is stored, so 10 of the 16 pairs count.
        if (j <= i) problem.products[problem.shape.Place(i, j)] += x * y;
      }
    }
  }
  for (auto _ : state) benchmark::DoNotOptimize(FitLeastSquares(problem, kRanges).errorSS);
}
BENCHMARK(FitTwoClasses)->Unit(benchmark::kMillisecond);

// Merging partial results of 100 MB should run at memory speed.
void MergeArrays(benchmark::State& state) {
  std::vector<double> sums(12'500'000), more(sums.size(), 1);
  for (auto _ : state) zvxy111(sums.data(), sums.data(), more.data(), std::ssize(sums));
  // 24 bytes per element: two numbers are read and one is written. CopyArray reads one and writes
  // one, hence 16.
  state.SetBytesProcessed(state.iterations() * std::ssize(sums) * 24);
}

void CopyArray(benchmark::State& state) {
  std::vector<double> target(12'500'000), source(target.size(), 1);
  for (auto _ : state) {
    std::copy(source.begin(), source.end(), target.begin());
    // Makes the compiler treat the target as read, or it could drop the copy.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * std::ssize(target) * 16);
}
BENCHMARK(MergeArrays)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyArray)->Unit(benchmark::kMillisecond);

// Arguments: order of the matrix, number of threads. The matrix is diagonally dominant, so no pivot is
// rejected.
void FullSweep(benchmark::State& state, std::int32_t together) {
  const std::int32_t n = static_cast<std::int32_t>(state.range(0));
  std::vector<double> matrix = RandomValues(PackedRow(n));
  // For n = 200, the diagonal is at least 199, while the other 199 elements of a row are at most 1
  // in size.
  for (std::int64_t i = 0; i < n; ++i) matrix[PackedRow(i) + i] += n;
  zolt::SweepParms parms;
  parms.n = n;
  parms.threads = static_cast<std::int32_t>(state.range(1));
  parms.matrix = matrix.data();
  zolt::SweepObject object(parms);
  for (auto _ : state) {
    // With a large step, a single call sweeps all pivots; with a step of 1, there are n calls. The
    // minimum cuts the last range at n.
    for (std::int32_t k = 0; k < n; k += together) object.Sweep(k, std::min(n, k + together));
  }
  // Each of the n pivots updates the whole triangle: for n = 200, 20,100 elements 200 times.
  CountUpdates(state, static_cast<double>(PackedRow(n)) * n);
}

// The step exceeds any order used here, and is small enough that k + together doesn't overflow.
void SweepTogether(benchmark::State& state) { FullSweep(state, 1 << 30); }
void SweepOneByOne(benchmark::State& state) { FullSweep(state, 1); }

// Real time, as CPU time would by default cover only the main thread and hide the work of the
// others.
BENCHMARK(SweepTogether)
    ->ArgsProduct({{200, 1'000, 5'000}, {1, 2, 4, 8}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(SweepOneByOne)
    ->ArgsProduct({{200, 400, 1'000}, {1, 2, 4, 8}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
