// K-means and DBSCAN on reproducible data, for comparison with other programs.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>
#include <ctime>

#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/clusters.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Times two clustering methods on points computed from row numbers, so repeated runs see the same
// data. Load fills table T on a new server and returns the column names, which go straight into
// the request. k_means_iteration subtracts a short run from a long one to isolate the cost of
// iterating, while density times whole requests and reports the clusters and the points left
// outside them.
constexpr std::uint64_t kColumns = 10, kClusters = 10;

template <typename MakeRow>
std::vector<Text> Load(const ServerAddress& server, std::uint64_t rows, std::uint64_t columns,
                       MakeRow makeRow) {
  constexpr std::uint64_t kBlockRows = 100'000;
  RowLayout layout;
  std::vector<Text> names;
  for (std::uint64_t i = 0; i < columns; ++i) {
    names.push_back(U"v" + FromAscii(std::to_string(i)));
    layout.AddNumVar(names.back());
  }
  TableUpload upload(server, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  // Holds rows one after another, each with `columns` doubles, because the bytes are sent as
  // records without conversion.
  std::vector<double> block(kBlockRows * columns);
  // Blocks are sent whole, so `rows` must be a multiple of 100,000: 4 million rows take 40 blocks,
  // but 150,000 would become 200,000.
  for (std::uint64_t first = 0; first < rows; first += kBlockRows) {
    for (std::uint64_t i = 0; i < kBlockRows; ++i) makeRow(first + i, &block[i * columns]);
    upload.Send(std::as_bytes(std::span(block)));
  }
  upload.Finish();
  return names;
}

// Time of ten additional iterations, without setup and results.
void k_means_iteration(benchmark::State& state) {
  const OwnServer server;
  const auto rows = static_cast<std::uint64_t>(state.range(0));
  ClusterRequest request{.columns =
                             Load(server.address, rows, kColumns, [](std::uint64_t row, double* values) {
                               // Rows of a group share a center, whose coordinates depend on the
                               // group alone; the row then adds its own offset in each column. The
                               // second arguments 0 to 9, 32 to 41 and 63 don't overlap, which
                               // keeps offsets, centers and the choice of group apart.
                               const std::uint64_t group = Pick(row, 63, kClusters);
                               for (std::uint64_t i = 0; i < kColumns; ++i) {
                                 values[i] = 2 * Fraction(group, 32 + i) + Fraction(row, i);
                               }
                             })};
  request.parameters.numClusters = kClusters;
  request.parameters.seed = 1;
  // Keeps tiny movements of the centers from ending a run before maxIterations. A run that stopped
  // early would spoil the division by 10 below, hence the check in secondsOf.
  request.parameters.convergence = 1e-300;
  const auto secondsOf = [&](std::int32_t iterations) {
    request.parameters.maxIterations = iterations;
    const auto start = std::chrono::steady_clock::now();
    const ClusterReply reply = AskClusters(server.address, {"T"}, request);
    if (reply.clusters.at(0).record.iterations != iterations) std::abort();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  double busy = 0;  // processors in use, summed over iterations
  for (auto _ : state) {
    const std::clock_t start = std::clock();
    const double few = secondsOf(2);
    const std::clock_t between = std::clock();
    // Setup and results occur in both runs and cancel out: if 2 iterations take 0.9 s and 12 take
    // 2.9 s, one takes 0.2 s.
    state.SetIterationTime((secondsOf(12) - few) / 10);
    busy += static_cast<double>(std::clock() - between - (between - start)) / CLOCKS_PER_SEC / 10;
  }
  state.counters["busy"] = benchmark::Counter(busy, benchmark::Counter::kAvgIterations);
}
// Without UseManualTime, the library would ignore SetIterationTime and time both runs together.
BENCHMARK(k_means_iteration)->Arg(4'000'000)->UseManualTime()->Unit(benchmark::kMillisecond);

// Two half moons with noise.
void density(benchmark::State& state) {
  const OwnServer server;
  const auto points = static_cast<std::uint64_t>(state.range(0));
  ClusterRequest request{.columns = Load(server.address, points, 2, [](std::uint64_t row, double* values) {
                           // As t goes from -1 to 1, the quotients trace the right half of the
                           // unit circle: t = 0 gives (1, 0), t = 1 gives (0, 1). The added
                           // fractions thicken the arc.
                           const double t = 2 * Fraction(row, 0) - 1;
                           double x = (1 - t * t) / (1 + t * t) + Fraction(row, 1) / 5,
                                  y = 2 * t / (1 + t * t) + Fraction(row, 2) / 5;
                           // Turns the arc by 180 degrees and shifts it, so that (1, 0) becomes
                           // (-0.5, 1) and the moons interlock.
                           if (row % 2 != 0) x = 0.5 - x, y = 1 - y;
                           // These rows are all even, so scattered points replace points of the
                           // first moon only: of 200,000 rows, it keeps 80,000 and the second moon
                           // 100,000.
                           if (row % 10 == 0) x = 4 * Fraction(row, 3) - 2, y = 4 * Fraction(row, 4) - 1.5;
                           values[0] = x, values[1] = y;
                         })};
  request.parameters.method = ClusterParms::kDensity;
  request.parameters.clusterEps = 0.02;
  request.parameters.clusterMinPoints = 19;
  for (auto _ : state) {
    const ClusterReply reply = AskClusters(server.address, {"T"}, request);
    std::int64_t noise = static_cast<std::int64_t>(points);
    // Noise is what remains after subtracting the sizes of all clusters from the number of points.
    for (const ReceivedCluster& cluster : reply.clusters) noise -= cluster.record.frequency;
    state.counters["noise"] = static_cast<double>(noise);
    state.counters["clusters"] = static_cast<double>(reply.clusters.size());
  }
}
BENCHMARK(density)->Arg(200'000)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
