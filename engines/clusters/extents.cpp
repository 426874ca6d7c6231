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
  std::size_t farthest = 0, nearest = 0;  // places of the last points that were found for these

  void TakeLargest(double distance, std::size_t place) {
    if (distance <= largest) return;
    largest = distance;
    farthest = place;
  }
  void TakeOther(double distance, std::int32_t cluster, std::size_t place) {
    if (distance > toOther || (distance == toOther && cluster > other)) return;
    toOther = distance;
    other = cluster;
    nearest = place;
  }
  void Merge(const Extremes& found) {
    largest = std::max(largest, found.largest);
    smallest = std::min(smallest, found.smallest);
    if (found.other != kNone) TakeOther(found.toOther, found.other, found.nearest);
  }
};

class Measuring {
 public:
  using Found = std::unordered_map<std::int32_t, Extremes>;

  Measuring(const PointTree& ofPoints, std::span<const std::int32_t> clusters, std::size_t count)
      : tree(ofPoints),
        clusterAt(tree.Size()),
        clusterIn(tree.NodeCount()),
        lows(count * tree.Dimension(), kInfinity),
        highs(count * tree.Dimension(), -kInfinity) {
    for (std::size_t place = 0; place < tree.Size(); ++place) {
      const std::int32_t cluster = clusterAt[place] = std::max(clusters[tree.PointAt(place)], kNone);
      if (cluster == kNone) continue;
      double *const low = &lows[FirstOf(cluster)], *const high = &highs[FirstOf(cluster)];
      for (std::size_t i = 0; i < tree.Dimension(); ++i) {
        low[i] = std::min(low[i], tree.Coordinate(place, i));
        high[i] = std::max(high[i], tree.Coordinate(place, i));
      }
    }
    FindClusters(tree.Root());
  }

  // From all points of a box to all others. Most boxes can't change what is known of their clusters.
  void Measure(Node box, Found& found) const {
    const std::int32_t cluster = clusterIn[box.number];
    if (cluster == kNone) return;
    if (cluster != kSeveral && !MayChange(box, tree.Root(), found[cluster])) {
      MeasureSmallest(box, found[cluster]);
    } else if (box.IsLeaf()) {
      MeasureLeaf(box, found);
    } else {
      Measure(box.Left(), found);
      Measure(box.Right(), found);
    }
  }
  // What a few points tell, and those that are farthest from them or nearest in another cluster, is close to
  // the truth already, and makes the search shorter for all others.
  Found Guess() const {
    constexpr int kRounds = 4;
    Found found;
    for (Node node : tree.Cut(32)) {
      while (!node.IsLeaf()) node = node.Left();
      MeasureLeaf(node, found);
    }
    for (int round = 0; round < kRounds; ++round) {
      std::vector<std::size_t> places;
      for (const auto& [cluster, its] : found) {
        if (its.largest >= 0) places.push_back(its.farthest);
        if (its.other != kNone) places.push_back(its.nearest);
      }
      for (const std::size_t place : places) MeasurePoint(place, found);
    }
    return found;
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

  void MeasureLeaf(Node leaf, Found& found) const {
    for (std::size_t place = tree.Begin(leaf); place < tree.End(leaf); ++place) MeasurePoint(place, found);
  }
  void MeasurePoint(std::size_t place, Found& found) const {
    if (clusterAt[place] == kNone) return;
    CheckInterruption();
    const std::vector<double> point = tree.Copy(place);
    const Seeker seeker{place, clusterAt[place], point.data(), found[clusterAt[place]]};
    FindOther(tree.Root(), seeker);
    FindSmallest(tree.Root(), seeker);
    FindLargest(tree.Root(), seeker);
  }

  std::size_t FirstOf(std::int32_t cluster) const {
    return static_cast<std::size_t>(cluster) * tree.Dimension();
  }
  bool HasOther(Node node, std::int32_t cluster) const {
    return clusterIn[node.number] != kNone && clusterIn[node.number] != cluster;
  }
  bool HasSame(Node node, std::int32_t cluster) const {
    if (clusterIn[node.number] != kSeveral) return clusterIn[node.number] == cluster;
    return tree.Touches(node, &lows[FirstOf(cluster)], &highs[FirstOf(cluster)]);
  }
  // Of equally near clusters the one with the lowest number is told.
  bool MayBeOther(Node node, double nearest, const Extremes& known) const {
    if (nearest != known.toOther) return nearest < known.toOther;
    return clusterIn[node.number] == kSeveral ? known.other > 0 : clusterIn[node.number] < known.other;
  }
  // Whether a point of the box, which has one cluster alone, may be nearer to another cluster than any before
  // it, or farther from its own one.
  bool MayChange(Node box, Node node, const Extremes& known) const {
    const std::int32_t cluster = clusterIn[box.number];
    const bool mayChange = (HasOther(node, cluster) && MayBeOther(node, tree.Nearest(box, node), known)) ||
                           (HasSame(node, cluster) && tree.Farthest(box, node) > known.largest);
    if (!mayChange || node.IsLeaf()) return mayChange;
    return MayChange(box, node.Left(), known) || MayChange(box, node.Right(), known);
  }

  // Of a box that has one cluster alone.
  void MeasureSmallest(Node box, Extremes& known) const {
    if (!box.IsLeaf()) {
      MeasureSmallest(box.Left(), known);
      MeasureSmallest(box.Right(), known);
      return;
    }
    const std::int32_t cluster = clusterIn[box.number];
    if (cluster == kNone) return;
    const auto findIn = [&](Node node) {
      tree.ForEachPoint(box, [&](const PointTree::Seeker& its) {
        if (clusterAt[its.place] != kNone) FindSmallest(node, {its.place, cluster, its.point, known});
      });
    };
    findIn(box);
    if (HasNearer(box, tree.Root(), known)) findIn(tree.Root());
  }
  // Whether other leaves may have points of its cluster that are nearer than any known ones.
  bool HasNearer(Node leaf, Node node, const Extremes& known) const {
    if (node.number == leaf.number || !HasSame(node, clusterIn[leaf.number])) return false;
    if (tree.Nearest(leaf, node) >= known.smallest) return false;
    return node.IsLeaf() || HasNearer(leaf, node.Left(), known) || HasNearer(leaf, node.Right(), known);
  }

  template <typename Visit>
  static void VisitHalves(Node node, bool isLeftFirst, Visit visit) {
    visit(isLeftFirst ? node.Left() : node.Right());
    visit(isLeftFirst ? node.Right() : node.Left());
  }
  template <typename Visit>
  void VisitNearerFirst(Node node, const Seeker& seeker, Visit visit) const {
    VisitHalves(node, tree.Nearest(node.Left(), seeker.point) <= tree.Nearest(node.Right(), seeker.point),
                visit);
  }
  void FindOther(Node node, const Seeker& seeker) const {
    if (!HasOther(node, seeker.cluster)) return;
    if (!MayBeOther(node, tree.Nearest(node, seeker.point), seeker.found)) return;
    if (!node.IsLeaf()) return VisitNearerFirst(node, seeker, [&](Node half) { FindOther(half, seeker); });
    tree.ForEachDistance(node, seeker.point, [&](std::uint32_t place, double distance) {
      const std::int32_t cluster = clusterAt[place];
      if (cluster != kNone && cluster != seeker.cluster) seeker.found.TakeOther(distance, cluster, place);
    });
  }
  void FindSmallest(Node node, const Seeker& seeker) const {
    if (!HasSame(node, seeker.cluster) || tree.Nearest(node, seeker.point) >= seeker.found.smallest) return;
    if (!node.IsLeaf()) return VisitNearerFirst(node, seeker, [&](Node half) { FindSmallest(half, seeker); });
    tree.ForEachDistance(node, seeker.point, [&](std::uint32_t place, double distance) {
      if (clusterAt[place] != seeker.cluster || place == seeker.place) return;
      seeker.found.smallest = std::min(seeker.found.smallest, distance);
    });
  }
  void FindLargest(Node node, const Seeker& seeker) const {
    if (!HasSame(node, seeker.cluster) || tree.Farthest(node, seeker.point) <= seeker.found.largest) return;
    if (!node.IsLeaf()) {
      const bool isLeftFirst =
          tree.Farthest(node.Left(), seeker.point) >= tree.Farthest(node.Right(), seeker.point);
      return VisitHalves(node, isLeftFirst, [&](Node half) { FindLargest(half, seeker); });
    }
    tree.ForEachDistance(node, seeker.point, [&](std::uint32_t place, double distance) {
      if (clusterAt[place] != seeker.cluster || place == seeker.place) return;
      seeker.found.TakeLargest(distance, place);
    });
  }

  const PointTree& tree;
  std::vector<std::int32_t> clusterAt;  // places
  std::vector<std::int32_t> clusterIn;  // nodes: one, kNone or kSeveral
  std::vector<double> lows, highs;      // corners of the boxes around clusters
};

}  // namespace

Status MeasureClusters(const Team& team, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents) {
  CheckInterruption(tree.Size() * 16 + count * (2 * sizeof(Extremes) + 16 * tree.Dimension()));
  const Measuring measuring(tree, clusters, count);
  const Measuring::Found guess = measuring.Guess();
  std::vector<Extremes> all(count);
  std::mutex merging;
  const std::vector<Node> boxes = tree.Cut(128);
  RETURN_IF_FAILED(team.RunJobs(boxes.size(), tree.Size() / 256 + 1, [&](std::size_t i) {
    Measuring::Found found = guess;
    measuring.Measure(boxes[i], found);
    const std::lock_guard lock(merging);
    for (const auto& [cluster, its] : found) all[static_cast<std::size_t>(cluster)].Merge(its);
    return Status();
  }));
  team.Merge(std::span(all));
  const auto known = [&](double told) { return std::isinf(told) ? kMissing : tree.DistanceOf(told); };
  for (const Extremes& each : all) {
    extents.push_back({known(each.largest), known(each.smallest), known(each.toOther), each.other});
  }
  return {};
}

}  // namespace zolt
