/*
 * Finds for each cluster the largest and smallest distance between its points, and the nearest
 * other cluster. Threads measure the boxes cut from the tree, each job starting from a common
 * guess, and merge what they find into one array. Points split between processes need a further
 * search over the grid; otherwise the task group merges the arrays.
 */
#include "engines/clusters/extents.h"

#include <cmath>
#include <mutex>

#include "engines/clusters/distributed_extents.h"
#include "engines/clusters/extent_search.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {

Status MeasureClusters(ThreadPool& pool, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents) {
  const TaskGroup alone(pool);
  return MeasureClusters(DistributedPoints(alone), tree, clusters, count, extents);
}

Status MeasureClusters(const DistributedPoints& distributed, const PointTree& tree,
                       std::span<const std::int32_t> clusters, std::size_t count,
                       std::vector<ClusterExtent>& extents) {
  CheckInterruption(tree.Size() * 16 + count * (2 * sizeof(Extremes) + 16 * tree.Dimension()));
  const TaskGroup& taskGroup = distributed.OwnerGroup();
  ExtentSearch measuring(distributed, tree, clusters, count);
  const ExtentSearch::Found guess = measuring.Guess();
  std::vector<Extremes> all(count);
  std::mutex merging;
  const std::vector<PointTree::Node> boxes = tree.Cut(128);
  RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), boxes.size(), tree.Size() / 256 + 1, [&](std::size_t i) {
    ExtentSearch::Found found = guess;
    measuring.Measure(boxes[i], found);
    // Each job searches on its own copy of the guess and takes the mutex only to merge into `all`.
    const std::lock_guard lock(merging);
    for (const auto& [cluster, its] : found) all[static_cast<std::size_t>(cluster)].Merge(its);
    return Status();
  }));
  RETURN_IF_FAILED(taskGroup.Agree());
  if (distributed.HaveAll()) {
    taskGroup.Merge(std::span(all));
  } else {
    RETURN_IF_FAILED(MeasureOverGrid(taskGroup, measuring, all));
  }
  // An infinite measure means that no pair was found, as in a cluster of one point. isinf accepts
  // both signs.
  const auto known = [&](double measured) {
    return std::isinf(measured) ? kMissing : tree.DistanceOf(measured);
  };
  // Appends in cluster order, so a caller that indexes by cluster must pass an empty vector.
  for (const Extremes& each : all) {
    extents.push_back({known(each.largest), known(each.smallest), known(each.toOther), each.other});
  }
  return {};
}

}  // namespace zolt
