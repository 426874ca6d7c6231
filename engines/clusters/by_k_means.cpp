/*
 * Runs k-means over the visible rows of all processes and passes the outcome on to the member
 * report. Limits and memory are settled first, then the points are prepared in one of two forms:
 * sparse chunks gathered by a scan, or a dense scan that FindKMeans gets directly. From there both
 * forms share one path, in which the centres found decide the cluster of each row.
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

// Collects the points of all rows in sparse form.
struct SparseCollector {
  const PointColumns& columns;
  PerThread<PointReader>& readers;
  PointReader* reader = nullptr;
  std::vector<std::vector<SparseRows>> chunks{};

  void Begin(PoolThread& thread) {
    reader = &readers.Of(thread, columns);
    // A collector fills just this one chunk. It has more only after Merge has taken over those of
    // others.
    chunks.resize(1);
  }
  void Add(const SelectedRows& rows) {
    bool arePoints[SelectedRows::kMost];
    SparseRows points;
    reader->ReadAll(rows, points, arePoints);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // ReadAll marks the rows that yield a point, and the others are skipped. A sparse point
      // therefore can't be traced back to its row by position.
      if (arePoints[i]) SparsePoints::RoomIn(chunks.front()).AddPoint(points.Columns(i), points.Values(i));
    }
  }
  void Merge(SparseCollector& other) { std::ranges::move(other.chunks, std::back_inserter(chunks)); }
};

}  // namespace

Status ClusterByKMeans(const ClusterTask& task) {
  RequestContext& ccx = task.ccx;
  const VisibleTable& visible = task.visible;
  const ClusterQuery& query = task.query;
  ClusterResult& result = task.result;
  const auto all = static_cast<std::size_t>(ccx.Grid().Sum(visible.file->LocalLiveRows()));
  // Also keeps the limits below at 1 or more wherever the query asks for at least 1.
  if (all == 0) return {};
  KMeansRules rules{.clusters = std::min(static_cast<std::size_t>(query.numClusters), all),
                    .mostIterations = query.maxIterations,
                    .tolerance = query.convergence,
                    .start = query.initType,
                    .seed = task.seed,
                    .samples = std::min(static_cast<std::size_t>(query.numSamples), all)};
  // Each of up to kCut.maxChunks row chunks may have its own sums.
  constexpr ChunkSizes kCut{.maxChunks = 64};
  const double numbers = static_cast<double>(rules.clusters) * static_cast<double>(task.Dimension() + 2);
  // A quarter of the 64 possible sets of sums is counted, that is 16. For 5 clusters of dimension
  // 8 these are 5 * 10 * 8 * 16 = 6400 bytes with 8-byte doubles.
  const double bytes = numbers * sizeof(double) * static_cast<double>(kCut.maxChunks) / 4;
  RETURN_IF_FAILED(ReconcileStatus(ccx, TablesOf(ccx).Limit().CheckTemporaryMemory(bytes)));

  // Only this kind of start gets the number of local rows, so the others are spared the additional
  // scan.
  if (rules.start == rules.kRuns) {
    RowCounter counter;
    RETURN_IF_FAILED(RowScan(ccx, visible).Run(counter));
    rules.localRows = counter.rows;
  }
  KMeansClusters found;
  if (result.columns.Terms()) {
    PerThread<PointReader> readers(ccx.Threads());
    SparseCollector collector{result.columns, readers};
    RETURN_IF_FAILED(RowScan(ccx, visible, kCut).Run(collector));
    SparsePoints points(ccx);
    // Moved, not copied, so that the points are in memory only once while FindKMeans works.
    points.chunks = std::move(collector.chunks);
    RETURN_IF_FAILED(FindKMeans(ccx, points, task.Dimension(), rules, found));
  } else {
    DenseScan points(DensePoints(result.columns), ccx, visible, kCut);
    RETURN_IF_FAILED(FindKMeans(ccx, points, task.Dimension(), rules, found));
  }
  result.iterations = found.iterations;
  result.clusters = std::move(found.clusters);
  if (result.clusters.empty()) return {};
  const NearestMembers finder(found.choice);
  return ReportMembers(task, {result.columns, finder, found.centres, Distance::Euclidean},
                       found.centres.Count());
}

}  // namespace zolt
