// Cost of a network evaluation during training; its matrix products alone are the baseline.
#include <benchmark/benchmark.h>
#include <cblas.h>

#include <chrono>
#include <cmath>
#include <vector>

#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/networks.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// Measures training and scoring of a network with 50 hidden units, and training with a class of
// 10,000 levels, next to the bare matrix products. Rows() starts a server on first use and fills
// its table T once; network_evaluation and score_rows share it. many_levels keeps a second server
// with a table of its own, while network_products needs none and runs dgemm in a thread pool of
// this process. The constants set the size of T as well as that of the products, so the two stay
// comparable.
constexpr std::int32_t kRows = 1'000'000, kInputs = 20, kHidden = 50;

// A server with a table T of the inputs x0 to x19 and the target y.
struct NetworkServer : OwnServer {
  NetworkServer() {
    RowLayout layout;
    for (std::int32_t i = 0; i < kInputs; ++i) layout.AddNumVar(U"x" + FromAscii(std::to_string(i)));
    layout.AddNumVar(U"y");
    TableUpload upload(address, "T", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    std::vector<double> rows;
    for (std::uint64_t row = 0; row < kRows; ++row) {
      double x[kInputs];
      // Stretches fractions between 0 and 1 to the range from -1 to 1, for example 0.25 to -0.5.
      // The numbers must follow the order of the layout.
      for (std::uint64_t i = 0; i < kInputs; ++i) rows.push_back(x[i] = 2 * Fraction(row, i) - 1);
      rows.push_back(x[0] * x[1] + x[2]);
      if (rows.size() < std::size_t{1} << 20 && row + 1 < kRows) continue;
      upload.Send(std::as_bytes(std::span(rows)));
      rows.clear();
    }
    upload.Finish();
  }
};

const ServerAddress& Rows() {
  static NetworkServer server;
  return server.address;
}

// Time of ten additional iterations, without setup and results.
void network_evaluation(benchmark::State& state) {
  const auto train = [&](std::int32_t iterations, double& evaluations) {
    NetworkRequest request{.target = U"y", .units = {kHidden}};
    request.parameters.neuralFlags = ANNParms::kTrain | ANNParms::kHistory;
    request.parameters.std = 2;
    request.parameters.seed = 1;
    // Zero tolerances, so that convergence doesn't end a run before its limit of iterations.
    request.parameters.fConv = request.parameters.gConv = 0;
    request.parameters.maxIter = iterations;
    const auto begin = std::chrono::steady_clock::now();
    const NetworkReply reply = AskNetwork(Rows(), {"T"}, request);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - begin;
    // The last entry in the fourth column of the history serves as the number of evaluations so
    // far.
    evaluations = reply.Find(U"OptIterHistory")->Columns()[3].Numbers().back();
    return seconds.count();
  };
  for (auto _ : state) {
    double few = 0, many = 0;
    const double shorter = train(1, few), longer = train(11, many);
    // An iteration can take several evaluations, so the time is divided by their reported number,
    // not by ten. With 0.5 s for 3 evaluations and 1.7 s for 15, the result is 1.2 / 12 = 0.1 s.
    state.SetIterationTime((longer - shorter) / (many - few));
  }
}
BENCHMARK(network_evaluation)->UseManualTime()->Unit(benchmark::kMillisecond);

// Scores all rows, with a table of predictions or only the total error.
void score_rows(benchmark::State& state) {
  NetworkRequest request{.target = U"y", .units = {kHidden}};
  request.parameters.neuralFlags = ANNParms::kTrain;
  request.parameters.seed = 1;
  request.parameters.maxIter = 1;
  // Trains for one iteration and keeps only the name of the model. The assignment resets all other
  // fields, so the flags must be set after it.
  request = {.model = AskNetwork(Rows(), {"T"}, request, true).made};
  request.parameters.neuralFlags = ANNParms::kScore;
  const bool asTable = state.range(0);
  for (auto _ : state) {
    const NetworkReply reply = AskNetwork(Rows(), {"T"}, request, asTable);
    // Dropped within the measured time, or each iteration would leave a table behind.
    if (asTable) AskDrop(Rows(), reply.made);
  }
  AskDrop(Rows(), request.model);
}
BENCHMARK(score_rows)
    ->ArgName("table")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

// Trains a network for a class with many levels, including setup.
void many_levels(benchmark::State& state) {
  constexpr std::uint64_t kSome = 100'000, kLevels = 10'000;
  static const std::unique_ptr<OwnServer> server = [] {
    auto made = std::make_unique<OwnServer>();
    RowLayout layout;
    for (const TextView name : {U"w", U"x", U"t"}) layout.AddNumVar(name);
    TableUpload upload(made->address, "LEVELS", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    std::vector<double> rows;
    for (std::uint64_t row = 0; row < kSome; ++row) {
      // Level 1234 adds 34 / 50 = 0.68 to w. On average a level has 10 rows.
      const double x = Fraction(row, 0), level = std::floor(kLevels * Fraction(row, 1));
      rows.insert(rows.end(), {x + std::fmod(level, 100) / 50 + Fraction(row, 2), x, level});
    }
    upload.Send(std::as_bytes(std::span(rows)));
    upload.Finish();
    return made;
  }();
  NetworkRequest request{.target = U"w", .inputs = {U"x", U"t"}, .nominal = {U"t"}};
  request.parameters.neuralFlags = ANNParms::kTrain;
  request.parameters.seed = 1;
  request.parameters.maxIter = 500;
  for (auto _ : state) (void)AskNetwork(server->address, {"LEVELS"}, request, true);
}
BENCHMARK(many_levels)->UseRealTime()->Unit(benchmark::kMillisecond);

// Products of rows and weights and their transposes, in batches that fit into the L1 and L2 caches.
void network_products(benchmark::State& state) {
  constexpr std::int32_t kBatch = 256;
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads(*host);
  ThreadPool pool(threads, std::thread::hardware_concurrency());
  const std::vector<double> rows(std::size_t{kRows} * kInputs, 0.5), weights(kInputs * kHidden, 0.1);
  for (auto _ : state) {
    // The division below gives 122 whole chunks of 32 batches, so no read passes the end of rows.
    constexpr std::size_t kChunkRows = 8192;  // rows per chunk, as in a scan
    (void)RunJobs(pool, kRows / kChunkRows, pool.Size(), [&](std::size_t chunk) {
      std::vector<double> values(kHidden * kBatch), gradient(weights.size());
      for (std::size_t row = chunk * kChunkRows; row < (chunk + 1) * kChunkRows; row += kBatch) {
        const double* const batch = &rows[row * kInputs];
        // The batch is stored by input, as 20 rows of 256 numbers. This gives 50 x 256 values,
        // each 20 * 0.1 * 0.5 = 1.
        cblas_dgemm(CblasRowMajor, CblasTrans, CblasNoTrans, kHidden, kBatch, kInputs, 1, weights.data(),
                    kHidden, batch, kBatch, 0, values.data(), kBatch);
        // Beta 1 adds up the batches: each adds 256 * 0.5 * 1 = 128 to every element, and a whole
        // chunk 4,096.
        cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, kInputs, kHidden, kBatch, 1, batch, kBatch,
                    values.data(), kBatch, 1, gradient.data(), kHidden);
      }
      return Status();
    });
  }
}
BENCHMARK(network_products)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
