#include "engines/clusters/extents.h"

#include <cmath>
#include <mutex>

#include "engines/clusters/extent_search.h"
#include "engines/clusters/visits.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {

Status MeasureClusters(WorkerPool& pool, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents) {
  const Team alone(pool);
  return MeasureClusters(DealtPoints(alone), tree, clusters, count, extents);
}

Status MeasureClusters(const DealtPoints& dealt, const PointTree& tree,
                       std::span<const std::int32_t> clusters, std::size_t count,
                       std::vector<ClusterExtent>& extents) {
  CheckInterruption(tree.Size() * 16 + count * (2 * sizeof(Extremes) + 16 * tree.Dimension()));
  const Team& team = dealt.Others();
  ExtentSearch measuring(dealt, tree, clusters, count);
  const ExtentSearch::Found guess = measuring.Guess();
  std::vector<Extremes> all(count);
  std::mutex merging;
  const std::vector<PointTree::Node> boxes = tree.Cut(128);
  RETURN_IF_FAILED(RunJobs(team.Workers(), boxes.size(), tree.Size() / 256 + 1, [&](std::size_t i) {
    ExtentSearch::Found found = guess;
    measuring.Measure(boxes[i], found);
    const std::lock_guard lock(merging);
    for (const auto& [cluster, its] : found) all[static_cast<std::size_t>(cluster)].Merge(its);
    return Status();
  }));
  RETURN_IF_FAILED(team.Agree());
  if (dealt.HaveAll()) {
    team.Merge(std::span(all));
  } else {
    RETURN_IF_FAILED(MeasureOverGrid(team, measuring, all));
  }
  const auto known = [&](double told) { return std::isinf(told) ? kMissing : tree.DistanceOf(told); };
  for (const Extremes& each : all) {
    extents.push_back({known(each.largest), known(each.smallest), known(each.toOther), each.other});
  }
  return {};
}

}  // namespace zolt
