// Branch-and-bound search for the largest and the smallest distances of clusters among the points of a
// process.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engines/clusters/distributed_points.h"
#include "host/api/interruption.h"

namespace zolt {

// The extreme distances found for a cluster so far.
struct Extremes {
  static constexpr std::int32_t kNone = -1;  // no cluster
  static constexpr std::size_t kNoPlace = std::numeric_limits<std::size_t>::max();
  static constexpr double kInfinity = std::numeric_limits<double>::infinity();

  double largest = -kInfinity, smallest = kInfinity, toOther = kInfinity;
  std::int32_t other = kNone;
  // Positions in the tree of the points with the largest distance and the smallest one to another cluster.
  std::size_t farthest = kNoPlace, nearest = kNoPlace;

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
    TakeLargest(found.largest, found.farthest);
    smallest = std::min(smallest, found.smallest);
    if (found.other != kNone) TakeOther(found.toOther, found.other, found.nearest);
  }
};

// The range of a coordinate.
struct ClusterRange {
  double low = Extremes::kInfinity, high = -Extremes::kInfinity;

  void Merge(const ClusterRange& other) {
    low = std::min(low, other.low);
    high = std::max(high, other.high);
  }
};

// The clusters that occur in the boxes of a tree. `ranges` are the coordinate ranges of all clusters.
class ClusterBoxes {
 public:
  using Node = PointTree::Node;
  static constexpr std::int32_t kNone = Extremes::kNone, kSeveral = -2;

  ClusterBoxes(const PointTree& ofPoints, std::vector<std::int32_t> ofNodes,
               const std::vector<ClusterRange>& all)
      : tree(ofPoints), clusters(std::move(ofNodes)), ranges(all) {}

  std::int32_t In(Node node) const { return clusters[node.number]; }  // a single cluster, kNone or kSeveral
  bool HasOther(Node node, std::int32_t cluster) const { return In(node) != kNone && In(node) != cluster; }
  bool HasSame(Node node, std::int32_t cluster) const {
    if (In(node) != kSeveral) return In(node) == cluster;
    const auto [low, high] = tree.BoxOf(node);
    const ClusterRange* const its = &ranges[static_cast<std::size_t>(cluster) * tree.Dimension()];
    for (std::size_t i = 0; i < tree.Dimension(); ++i) {
      if (low[i] > its[i].high || high[i] < its[i].low) return false;
    }
    return true;
  }
  // Of equally near clusters the one with the lowest number is reported.
  bool MayBeOther(Node node, double nearest, const Extremes& known) const {
    if (nearest != known.toOther) return nearest < known.toOther;
    return In(node) == kSeveral ? known.other > 0 : In(node) < known.other;
  }
  // Whether a point of `box`, which contains a single cluster, may improve on the known nearest other cluster
  // or the known largest distance.
  bool MayChange(PointTree::Box box, std::int32_t cluster, Node node, const Extremes& known) const {
    const PointTree::Box its = tree.BoxOf(node);
    const bool mayChange = (HasOther(node, cluster) && MayBeOther(node, tree.Nearest(box, its), known)) ||
                           (HasSame(node, cluster) && tree.Farthest(box, its) > known.largest);
    if (!mayChange || node.IsLeaf()) return mayChange;
    return MayChange(box, cluster, node.Left(), known) || MayChange(box, cluster, node.Right(), known);
  }

 private:
  const PointTree& tree;
  const std::vector<std::int32_t> clusters;
  const std::vector<ClusterRange>& ranges;
};

// Searches the extreme distances of all clusters, from the points that this process owns.
class ExtentSearch {
 public:
  using Node = PointTree::Node;
  using Found = std::unordered_map<std::int32_t, Extremes>;

  ExtentSearch(const DistributedPoints& distributedPoints, const PointTree& ofPoints,
               std::span<const std::int32_t> ofThem, std::size_t count)
      : distributed(distributedPoints),
        tree(ofPoints),
        clusterAt(tree.Size()),
        ranges(count * tree.Dimension()),
        boxes(tree, FindClusters(ofThem), ranges) {}

  // Measures from all owned points of a box to all other points. Most boxes are skipped, since they can't
  // improve what is known of their clusters.
  void Measure(Node box, Found& found) const {
    const std::int32_t cluster = boxes.In(box);
    if (cluster == kNone) return;
    if (cluster != kSeveral && !boxes.MayChange(tree.BoxOf(box), cluster, tree.Root(), found[cluster])) {
      MeasureSmallest(box, found[cluster]);
    } else if (box.IsLeaf()) {
      MeasureLeaf(box, found);
    } else {
      Measure(box.Left(), found);
      Measure(box.Right(), found);
    }
  }
  // Computes good initial bounds, which prune the search: measures from a few points, then repeatedly from
  // the points that are farthest from them or nearest to them in another cluster.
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
        if (its.farthest != kNoPlace) places.push_back(its.farthest);
        if (its.nearest != kNoPlace) places.push_back(its.nearest);
      }
      for (const std::size_t place : places) MeasurePoint(place, found);
    }
    return found;
  }
  // Whether the point at a position is owned by this process and belongs to a cluster.
  bool IsLocal(std::size_t place) const {
    return clusterAt[place] != kNone && distributed.IsLocal(tree.PointAt(place));
  }
  std::int32_t ClusterAt(std::size_t place) const { return clusterAt[place]; }
  const PointTree& Tree() const { return tree; }
  const ClusterBoxes& Boxes() const { return boxes; }
  std::vector<ClusterRange>& Ranges() { return ranges; }

  // Measures from a point of another process.
  void MeasureRemotePoint(const double* point, std::int32_t cluster, Extremes& known) const {
    const QueryPoint query{kNoPlace, cluster, point, known};
    FindOther(tree.Root(), query);
    FindLargest(tree.Root(), query);
  }

 private:
  static constexpr std::int32_t kNone = Extremes::kNone, kSeveral = ClusterBoxes::kSeveral;
  static constexpr std::size_t kNoPlace = Extremes::kNoPlace;

  struct QueryPoint {
    std::size_t place;
    std::int32_t cluster;
    const double* point;
    Extremes& found;
  };

  std::vector<std::int32_t> FindClusters(std::span<const std::int32_t> ofPoints) {
    for (std::size_t place = 0; place < tree.Size(); ++place) {
      const std::int32_t cluster = clusterAt[place] = std::max(ofPoints[tree.PointAt(place)], kNone);
      if (cluster == kNone) continue;
      ClusterRange* const its = &ranges[static_cast<std::size_t>(cluster) * tree.Dimension()];
      for (std::size_t i = 0; i < tree.Dimension(); ++i) {
        its[i].Merge({tree.Coordinate(place, i), tree.Coordinate(place, i)});
      }
    }
    std::vector<std::int32_t> ofNodes(tree.NodeCount());
    if (tree.Size() > 0) FindClusters(tree.Root(), ofNodes);
    return ofNodes;
  }
  std::int32_t FindClusters(Node node, std::vector<std::int32_t>& ofNodes) const {
    std::int32_t& all = ofNodes[node.number] = kNone;
    const auto add = [&](std::int32_t cluster) {
      if (cluster != kNone) all = all == kNone || all == cluster ? cluster : kSeveral;
    };
    if (node.IsLeaf()) {
      for (std::size_t place = tree.Begin(node); place < tree.End(node); ++place) add(clusterAt[place]);
    } else {
      add(FindClusters(node.Left(), ofNodes));
      add(FindClusters(node.Right(), ofNodes));
    }
    return all;
  }

  void MeasureLeaf(Node leaf, Found& found) const {
    for (std::size_t place = tree.Begin(leaf); place < tree.End(leaf); ++place) MeasurePoint(place, found);
  }
  void MeasurePoint(std::size_t place, Found& found) const {
    if (!IsLocal(place)) return;
    CheckInterruption();
    const std::vector<double> point = tree.Copy(place);
    const QueryPoint query{place, clusterAt[place], point.data(), found[clusterAt[place]]};
    FindOther(tree.Root(), query);
    FindSmallest(tree.Root(), query);
    FindLargest(tree.Root(), query);
  }

  // For a box that contains a single cluster.
  void MeasureSmallest(Node box, Extremes& known) const {
    if (!box.IsLeaf()) {
      MeasureSmallest(box.Left(), known);
      MeasureSmallest(box.Right(), known);
      return;
    }
    const std::int32_t cluster = boxes.In(box);
    if (cluster == kNone) return;
    const auto findIn = [&](Node node) {
      tree.ForEachPoint(box, [&](const PointTree::QueryPoint& its) {
        if (IsLocal(its.place)) FindSmallest(node, {its.place, cluster, its.point, known});
      });
    };
    findIn(box);
    if (HasNearer(box, tree.Root(), known)) findIn(tree.Root());
  }
  // Whether other leaves may have points of the same cluster at a smaller distance than the known one.
  bool HasNearer(Node leaf, Node node, const Extremes& known) const {
    if (node.number == leaf.number || !boxes.HasSame(node, boxes.In(leaf))) return false;
    if (tree.Nearest(leaf, node) >= known.smallest) return false;
    return node.IsLeaf() || HasNearer(leaf, node.Left(), known) || HasNearer(leaf, node.Right(), known);
  }

  template <typename Visit>
  static void VisitHalves(Node node, bool isLeftFirst, Visit visit) {
    visit(isLeftFirst ? node.Left() : node.Right());
    visit(isLeftFirst ? node.Right() : node.Left());
  }
  template <typename Visit>
  void VisitNearerFirst(Node node, const QueryPoint& query, Visit visit) const {
    VisitHalves(node, tree.Nearest(node.Left(), query.point) <= tree.Nearest(node.Right(), query.point),
                visit);
  }
  void FindOther(Node node, const QueryPoint& query) const {
    if (!boxes.HasOther(node, query.cluster)) return;
    if (!boxes.MayBeOther(node, tree.Nearest(node, query.point), query.found)) return;
    if (!node.IsLeaf()) return VisitNearerFirst(node, query, [&](Node half) { FindOther(half, query); });
    tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
      const std::int32_t cluster = clusterAt[place];
      if (cluster != kNone && cluster != query.cluster) query.found.TakeOther(distance, cluster, place);
    });
  }
  void FindSmallest(Node node, const QueryPoint& query) const {
    if (!boxes.HasSame(node, query.cluster)) return;
    if (tree.Nearest(node, query.point) >= query.found.smallest) return;
    if (!node.IsLeaf()) return VisitNearerFirst(node, query, [&](Node half) { FindSmallest(half, query); });
    tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
      if (clusterAt[place] != query.cluster || place == query.place) return;
      query.found.smallest = std::min(query.found.smallest, distance);
    });
  }
  void FindLargest(Node node, const QueryPoint& query) const {
    if (!boxes.HasSame(node, query.cluster)) return;
    if (tree.Farthest(node, query.point) <= query.found.largest) return;
    if (!node.IsLeaf()) {
      const bool isLeftFirst =
          tree.Farthest(node.Left(), query.point) >= tree.Farthest(node.Right(), query.point);
      return VisitHalves(node, isLeftFirst, [&](Node half) { FindLargest(half, query); });
    }
    tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
      if (clusterAt[place] != query.cluster || IsItself(query, place)) return;
      query.found.TakeLargest(distance, place);
    });
  }

  // Points of other processes have no position here, but may have a copy, which isn't owned.
  bool IsItself(const QueryPoint& query, std::size_t place) const {
    return query.place == kNoPlace ? !IsLocal(place) : place == query.place;
  }

  const DistributedPoints& distributed;
  const PointTree& tree;
  std::vector<std::int32_t> clusterAt;  // by position
  std::vector<ClusterRange> ranges;     // of the clusters' coordinates
  const ClusterBoxes boxes;
};

}  // namespace zolt
