/*
 * Clusters the live rows of all processes with k-means and then reports the members of each
 * cluster. The requested numbers of clusters and samples are first limited by the number of rows,
 * and the memory for the sums is checked before the first scan. Columns with Terms() are collected
 * into sparse points that stay in memory, other columns are given to FindKMeans as a scan. Both
 * ways fill the same KMeansClusters, whose centres and choice then serve the report.
 */
#include "engines/clusters/k_means.h"
#include "engines/clusters/task.h"
#include "request/tables.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct RowCounter {
  std::size_t rows = 0;
  void Add(const SelectedRows& some) { rows += some.Size(); }
  void Merge(const RowCounter& other) { rows += other.rows; }
};

struct SparseCollector {
  const PointColumns& columns;
  PerWorker<PointReader>& readers;
  PointReader* reader = nullptr;
  std::vector<std::vector<SparseRows>> pieces{};

  void Begin(Worker& thread) {
    reader = &readers.Of(thread, columns);
    // Add writes to pieces.front() and reads through reader, so Begin has to run before the first
    // rows arrive.
    pieces.resize(1);
  }
  void Add(const SelectedRows& rows) {
    bool arePoints[SelectedRows::kMost];
    SparseRows points;
    reader->ReadAll(rows, points, arePoints);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (arePoints[i]) SparsePoints::RoomIn(pieces.front()).AddPoint(points.Columns(i), points.Values(i));
    }
  }
  // Appends whole pieces without joining them, so the order of the points follows the order of the
  // merges.
  void Merge(SparseCollector& other) { std::ranges::move(other.pieces, std::back_inserter(pieces)); }
};

}  // namespace

Status ClusterAroundCentres(const ClusterTask& task) {
  RequestContext& ccx = task.ccx;
  const Work& work = task.work;
  const ClusterQuestion& question = task.question;
  ClusterResult& result = task.result;
  const auto all = static_cast<std::size_t>(ccx.Grid().Sum(work.file->LocalLiveRows()));
  if (all == 0) return {};
  // all is at least 1 here. A request for 10 clusters over 4 rows becomes one for 4.
  KMeansRules rules{.clusters = std::min(static_cast<std::size_t>(question.numClusters), all),
                    .mostIterations = question.maxIterations,
                    .tolerance = question.convergence,
                    .start = question.initType,
                    .seed = task.seed,
                    .samples = std::min(static_cast<std::size_t>(question.numSamples), all)};
  // Each of up to kCut.mostPieces row chunks may have its own sums.
  constexpr Cut kCut{.mostPieces = 64};
  // Calculated in double, so that large requests can't wrap around. 10 clusters of dimension 6
  // need 10 * 8 = 80 numbers, which makes 80 * 8 * 64 / 4 = 10240 bytes with 8-byte doubles.
  const double numbers = static_cast<double>(rules.clusters) * static_cast<double>(task.Dimension() + 2);
  const double bytes = numbers * sizeof(double) * static_cast<double>(kCut.mostPieces) / 4;
  RETURN_IF_FAILED(ReconcileStatus(ccx, TablesOf(ccx).Limit().CheckForWork(bytes)));

  if (rules.start == rules.kRuns) {
    RowCounter counter;
    RETURN_IF_FAILED(RowScan(ccx, work).Run(counter));
    rules.localRows = counter.rows;
  }
  KMeansClusters found;
  if (result.columns.Terms()) {
    PerWorker<PointReader> readers(ccx.Workers());
    SparseCollector collector{result.columns, readers};
    RETURN_IF_FAILED(RowScan(ccx, work, kCut).Run(collector));
    SparsePoints points(ccx);
    points.pieces = std::move(collector.pieces);
    RETURN_IF_FAILED(FindKMeans(ccx, points, task.Dimension(), rules, found));
  } else {
    DenseScan points(DensePoints(result.columns), ccx, work, kCut);
    RETURN_IF_FAILED(FindKMeans(ccx, points, task.Dimension(), rules, found));
  }
  result.iterations = found.iterations;
  result.clusters = std::move(found.clusters);
  // The iterations are already stored, but without clusters there are no centres to assign rows
  // to.
  if (result.clusters.empty()) return {};
  const NearestMembers finder(found.choice);
  return TellMembers(task, {result.columns, finder, found.centres, Distance::Euclidean},
                     found.centres.Count());
}

}  // namespace zolt
