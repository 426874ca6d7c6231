#include "engines/clusters/extents.h"

#include <limits>
#include <mutex>
#include <unordered_map>

#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

using Node = PointTree::Node;

constexpr std::int32_t kNone = -1, kSeveral = -2;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

struct Extremes {
  double largest = -kInfinity, smallest = kInfinity, toOther = kInfinity;
  std::int32_t other = kNone;

  void TakeOther(double distance, std::int32_t cluster) {
    if (distance > toOther || (distance == toOther && cluster > other)) return;
    toOther = distance;
    other = cluster;
  }
  void Merge(const Extremes& found) {
    largest = std::max(largest, found.largest);
    smallest = std::min(smallest, found.smallest);
    if (found.other != kNone) TakeOther(found.toOther, found.other);
  }
};

class Measuring {
 public:
  Measuring(const PointTree& ofPoints, std::span<const std::int32_t> clusters)
      : tree(ofPoints), clusterAt(tree.Size()), clusterIn(tree.NodeCount()) {
    for (std::size_t place = 0; place < tree.Size(); ++place) {
      clusterAt[place] = std::max(clusters[tree.PointAt(place)], kNone);
    }
    FindClusters(tree.Root());
  }

  // From all points of a box to all others. What is known of the clusters makes the search shorter.
  void Measure(Node box, std::unordered_map<std::int32_t, Extremes>& found) const {
    std::vector<double> point(tree.Dimension());
    for (std::size_t place = tree.Begin(box); place < tree.End(box); ++place) {
      if (clusterAt[place] == kNone) continue;
      CheckInterruption();
      tree.Copy(place, point.data());
      const Seeker seeker{place, clusterAt[place], point.data(), found[clusterAt[place]]};
      FindOther(tree.Root(), seeker);
      FindSmallest(tree.Root(), seeker);
      FindLargest(tree.Root(), seeker);
    }
  }

 private:
  struct Seeker {
    std::size_t place;
    std::int32_t cluster;
    const double* point;
    Extremes& found;
  };

  std::int32_t FindClusters(Node node) {
    std::int32_t& all = clusterIn[node.number] = kNone;
    const auto add = [&](std::int32_t cluster) {
      if (cluster != kNone) all = all == kNone || all == cluster ? cluster : kSeveral;
    };
    if (node.IsLeaf()) {
      for (std::size_t place = tree.Begin(node); place < tree.End(node); ++place) add(clusterAt[place]);
    } else {
      add(FindClusters(node.Left()));
      add(FindClusters(node.Right()));
    }
    return all;
  }

  bool HasOther(Node node, const Seeker& seeker) const {
    return clusterIn[node.number] != kNone && clusterIn[node.number] != seeker.cluster;
  }
  bool HasSame(Node node, const Seeker& seeker) const {
    return clusterIn[node.number] == kSeveral || clusterIn[node.number] == seeker.cluster;
  }
  // Calls visit(place, distance) for the points of a leaf.
  template <typename Visit>
  void VisitLeaf(Node leaf, const Seeker& seeker, Visit visit) const {
    double distances[PointBlock::kPoints];
    tree.FindDistances(leaf, seeker.point, distances);
    const std::size_t begin = tree.Begin(leaf), size = tree.End(leaf) - begin;
    for (std::size_t i = 0; i < size; ++i) visit(begin + i, distances[i]);
  }
  // Both halves, the nearer one first.
  template <typename Visit>
  void VisitNearer(Node node, const Seeker& seeker, Visit visit) const {
    const Node left = node.Left(), right = node.Right();
    const bool isLeftFirst = tree.Nearest(left, seeker.point) <= tree.Nearest(right, seeker.point);
    visit(isLeftFirst ? left : right);
    visit(isLeftFirst ? right : left);
  }

  void FindOther(Node node, const Seeker& seeker) const {
    if (!HasOther(node, seeker) || tree.Nearest(node, seeker.point) >= seeker.found.toOther) return;
    if (!node.IsLeaf()) return VisitNearer(node, seeker, [&](Node half) { FindOther(half, seeker); });
    VisitLeaf(node, seeker, [&](std::size_t place, double distance) {
      const std::int32_t cluster = clusterAt[place];
      if (cluster != kNone && cluster != seeker.cluster) seeker.found.TakeOther(distance, cluster);
    });
  }
  void FindSmallest(Node node, const Seeker& seeker) const {
    if (!HasSame(node, seeker) || tree.Nearest(node, seeker.point) >= seeker.found.smallest) return;
    if (!node.IsLeaf()) return VisitNearer(node, seeker, [&](Node half) { FindSmallest(half, seeker); });
    VisitLeaf(node, seeker, [&](std::size_t place, double distance) {
      if (clusterAt[place] != seeker.cluster || place == seeker.place) return;
      seeker.found.smallest = std::min(seeker.found.smallest, distance);
    });
  }
  void FindLargest(Node node, const Seeker& seeker) const {
    if (!HasSame(node, seeker) || tree.Farthest(node, seeker.point) <= seeker.found.largest) return;
    if (!node.IsLeaf()) {
      const Node left = node.Left(), right = node.Right();
      const bool isLeftFirst = tree.Farthest(left, seeker.point) >= tree.Farthest(right, seeker.point);
      FindLargest(isLeftFirst ? left : right, seeker);
      FindLargest(isLeftFirst ? right : left, seeker);
      return;
    }
    VisitLeaf(node, seeker, [&](std::size_t place, double distance) {
      if (clusterAt[place] != seeker.cluster || place == seeker.place) return;
      seeker.found.largest = std::max(seeker.found.largest, distance);
    });
  }

  const PointTree& tree;
  std::vector<std::int32_t> clusterAt;  // places
  std::vector<std::int32_t> clusterIn;  // nodes: one, kNone or kSeveral
};

}  // namespace

Status MeasureClusters(WorkerPool& pool, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents) {
  CheckInterruption(tree.Size() * 16 + count * 2 * sizeof(Extremes));
  const Measuring measuring(tree, clusters);
  std::vector<Extremes> all(count);
  std::mutex merging;
  const std::vector<Node> boxes = tree.Cut(128);
  RETURN_IF_FAILED(RunJobs(pool, boxes.size(), tree.Size() / 256 + 1, [&](std::size_t i) {
    std::unordered_map<std::int32_t, Extremes> found;
    measuring.Measure(boxes[i], found);
    const std::lock_guard lock(merging);
    for (const auto& [cluster, its] : found) all[static_cast<std::size_t>(cluster)].Merge(its);
    return Status();
  }));
  const auto known = [](double distance) { return std::isinf(distance) ? kMissing : distance; };
  for (const Extremes& each : all) {
    extents.push_back({known(each.largest), known(each.smallest), known(each.toOther), each.other});
  }
  return {};
}

}  // namespace zolt
