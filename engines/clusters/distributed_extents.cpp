#include "engines/clusters/distributed_extents.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "host/api/interruption.h"
#include "sparse/move_records.h"

namespace zolt {
namespace {

// Exchanges points between the processes until no distance can improve.
class DistributedMeasurement {
 public:
  DistributedMeasurement(const TaskGroup& itsTaskGroup, ExtentSearch& itsPoints)
      : taskGroup(itsTaskGroup), grid(*taskGroup.Grid()), mine(itsPoints), tree(mine.Tree()) {}

  // `known` contains the distances that each process has found, and then those of all.
  Status Run(std::vector<Extremes>& known) {
    RETURN_IF_FAILED(GatherOutlines());
    std::vector<std::size_t> places = TakePlaces(known);
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(known));
    // Starts with few points, since each result prunes the search for all others.
    for (int round = 0; round < 4; ++round) {
      Batches batches(outlines.size());
      for (const std::size_t place : places) {
        for (std::size_t i = 0; i < outlines.size(); ++i) Send(place, i, known, batches[i]);
      }
      RETURN_IF_FAILED(MeasureReceived(batches, known, places));
    }
    return SendAll(known);
  }

 private:
  using Node = PointTree::Node;
  static constexpr std::int32_t kNone = Extremes::kNone;
  static constexpr std::size_t kNoPlace = Extremes::kNoPlace;

  // The upper levels of another process's tree, with its clusters.
  struct Outline {
    PointTree tree;
    std::optional<ClusterBoxes> boxes;  // empty for this process and for those without points
  };
  // Points that another process compares with its own.
  struct PointBatch {
    std::vector<std::int32_t> clusters;
    std::vector<double> points;
  };
  using Batches = std::vector<PointBatch>;  // by process

  static std::vector<std::size_t> TakePlaces(std::vector<Extremes>& known) {
    std::vector<std::size_t> places;
    for (Extremes& each : known) {
      for (std::size_t* const place : {&each.farthest, &each.nearest}) {
        if (*place != kNoPlace) places.push_back(*place);
        *place = kNoPlace;
      }
    }
    return places;
  }

  Status GatherOutlines() {
    constexpr std::uint32_t kLeast = 16, kMostDepth = 13;  // blocks of points in a box
    std::uint32_t depth = 0;
    while (depth < kMostDepth && tree.Root().end >> (depth + 1) >= kLeast) ++depth;
    std::vector<double> corners;
    std::vector<std::int32_t> clusters;
    if (tree.Size() > 0) {
      VisitUpperLevels(tree.Root(), depth, [&](Node node) {
        const PointTree::Box box = tree.BoxOf(node);
        corners.insert(corners.end(), box.low, box.low + 2 * tree.Dimension());
        clusters.push_back(mine.Boxes().In(node));
      });
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    std::vector<std::vector<double>> allCorners = GatherLists(grid, corners);
    std::vector<std::vector<std::int32_t>> allClusters = GatherLists(grid, clusters);
    taskGroup.Merge(std::span(mine.Ranges()));
    outlines.resize(allCorners.size());
    for (std::size_t i = 0; i < outlines.size(); ++i) {
      if (allClusters[i].empty() || std::cmp_equal(i, taskGroup.Rank())) continue;
      outlines[i].tree = PointTree(tree, std::move(allCorners[i]));
      outlines[i].boxes.emplace(outlines[i].tree, std::move(allClusters[i]), mine.Ranges());
    }
    return {};
  }
  // Visits nodes in preorder, which is how the outline numbers them.
  template <typename Visit>
  static void VisitUpperLevels(Node node, std::uint32_t depth, Visit visit) {
    visit(node);
    if (depth == 0) return;
    VisitUpperLevels(node.Left(), depth - 1, visit);
    VisitUpperLevels(node.Right(), depth - 1, visit);
  }

  bool MayChange(PointTree::Box box, std::int32_t cluster, std::size_t process,
                 const std::vector<Extremes>& known) const {
    const Outline& there = outlines[process];
    return there.boxes &&
           there.boxes->MayChange(box, cluster, there.tree.Root(), known[static_cast<std::size_t>(cluster)]);
  }
  void Send(std::size_t place, std::size_t process, const std::vector<Extremes>& known,
            PointBatch& batch) const {
    if (!mine.IsLocal(place)) return;
    const std::vector<double> point = tree.Copy(place);
    const std::int32_t cluster = mine.ClusterAt(place);
    if (!MayChange({point.data(), point.data()}, cluster, process, known)) return;
    batch.clusters.push_back(cluster);
    batch.points.insert(batch.points.end(), point.begin(), point.end());
  }

  // Sends all points that may still improve a distance, in batches: the results of a batch exclude many of
  // the next points.
  Status SendAll(std::vector<Extremes>& known) {
    constexpr std::size_t kLeavesAtOnce = 4096;
    std::vector<std::vector<Node>> leaves(outlines.size());
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), leaves.size(), leaves.size(), [&](std::size_t i) {
      if (outlines[i].boxes && tree.Size() > 0) ChooseLeaves(tree.Root(), i, known, leaves[i]);
      return Status();
    }));
    std::size_t most = 0;
    for (const std::vector<Node>& its : leaves) most = std::max(most, its.size());
    RETURN_IF_FAILED(taskGroup.Agree());
    most = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(most)));
    for (std::size_t begin = 0; begin < most; begin += kLeavesAtOnce) {
      Batches batches(outlines.size());
      RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), leaves.size(), leaves.size(), [&](std::size_t i) {
        for (std::size_t k = begin; k < std::min(begin + kLeavesAtOnce, leaves[i].size()); ++k) {
          const std::size_t end = tree.End(leaves[i][k]);
          for (std::size_t place = tree.Begin(leaves[i][k]); place < end; ++place) {
            Send(place, i, known, batches[i]);
          }
        }
        return Status();
      }));
      std::vector<std::size_t> places;
      RETURN_IF_FAILED(MeasureReceived(batches, known, places));
    }
    return {};
  }
  void ChooseLeaves(Node node, std::size_t process, const std::vector<Extremes>& known,
                    std::vector<Node>& leaves) const {
    const std::int32_t cluster = mine.Boxes().In(node);
    if (cluster == kNone) return;
    if (cluster != ClusterBoxes::kSeveral && !MayChange(tree.BoxOf(node), cluster, process, known)) return;
    if (!node.IsLeaf()) {
      ChooseLeaves(node.Left(), process, known, leaves);
      ChooseLeaves(node.Right(), process, known, leaves);
      return;
    }
    CheckInterruption();
    PointBatch batch;
    for (std::size_t place = tree.Begin(node); place < tree.End(node) && batch.clusters.empty(); ++place) {
      Send(place, process, known, batch);
    }
    if (!batch.clusters.empty()) leaves.push_back(node);
  }

  // Exchanges points and measures from those received. Returns in `places` the positions of local points that
  // improved a distance.
  Status MeasureReceived(Batches& batches, std::vector<Extremes>& known, std::vector<std::size_t>& places) {
    constexpr std::size_t kTogether = 64;
    std::vector<std::vector<double>> points;
    std::vector<std::vector<std::int32_t>> clusters;
    for (PointBatch& batch : batches) {
      points.push_back(std::move(batch.points));
      clusters.push_back(std::move(batch.clusters));
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    RETURN_IF_FAILED(ExchangeLists(grid, points));
    RETURN_IF_FAILED(ExchangeLists(grid, clusters));
    std::vector<Extremes> now = known;
    std::mutex merging;
    for (std::size_t i = 0; i < clusters.size(); ++i) {
      const std::size_t jobs = (clusters[i].size() + kTogether - 1) / kTogether;
      RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), jobs, jobs, [&](std::size_t job) {
        CheckInterruption();
        ExtentSearch::Found found;
        for (std::size_t k = job * kTogether; k < std::min((job + 1) * kTogether, clusters[i].size()); ++k) {
          const std::int32_t cluster = clusters[i][k];
          Extremes& its = found.try_emplace(cluster, known[static_cast<std::size_t>(cluster)]).first->second;
          mine.MeasureRemotePoint(&points[i][k * tree.Dimension()], cluster, its);
        }
        const std::lock_guard lock(merging);
        for (const auto& [cluster, its] : found) now[static_cast<std::size_t>(cluster)].Merge(its);
        return Status();
      }));
    }
    known = std::move(now);
    places = TakePlaces(known);
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(known));
    return {};
  }

  const TaskGroup& taskGroup;
  Communicator& grid;
  ExtentSearch& mine;
  const PointTree& tree;
  std::vector<Outline> outlines;  // by process
};

}  // namespace

Status MeasureOverGrid(const TaskGroup& taskGroup, ExtentSearch& mine, std::vector<Extremes>& known) {
  return DistributedMeasurement(taskGroup, mine).Run(known);
}

}  // namespace zolt
