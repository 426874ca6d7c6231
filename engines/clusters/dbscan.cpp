#include "engines/clusters/dbscan.h"

#include <atomic>
#include <iterator>
#include <limits>
#include <numeric>
#include <utility>

#include "host/api/interruption.h"

namespace zolt {
namespace {

using Node = PointTree::Node;
using QueryPoint = PointTree::QueryPoint;

constexpr std::size_t kJobs = 256;

// Lock-free union-find over positions in the tree. The smallest position of a set is its representative.
class DisjointSets {
 public:
  explicit DisjointSets(std::size_t size) : parents(size) {
    for (std::size_t i = 0; i < size; ++i) parents[i].store(static_cast<std::uint32_t>(i), kRelaxed);
  }

  std::uint32_t Find(std::uint32_t place) {
    for (;;) {
      std::uint32_t parent = parents[place].load(kRelaxed);
      const std::uint32_t next = parents[parent].load(kRelaxed);
      if (next == parent) return parent;
      parents[place].compare_exchange_weak(parent, next, kRelaxed);  // path halving
      place = next;
    }
  }
  void Join(std::uint32_t a, std::uint32_t b) {
    for (;;) {
      a = Find(a), b = Find(b);
      if (a == b) return;
      if (a < b) std::swap(a, b);
      std::uint32_t root = a;
      if (parents[a].compare_exchange_strong(root, b, kRelaxed)) return;
    }
  }

 private:
  static constexpr auto kRelaxed = std::memory_order_relaxed;
  std::vector<std::atomic<std::uint32_t>> parents;
};

// Finds the clusters of the points of this process, and joins those that extend over several processes.
class DensitySearch {
 public:
  DensitySearch(const DistributedPoints& distributedPoints, const PointTree& ofPoints,
                std::span<const double> furtherRows, const DensityRules& itsRules)
      : distributed(distributedPoints),
        taskGroup(distributed.OwnerGroup()),
        tree(ofPoints),
        boxes(tree.Cut(kJobs)),
        rules{tree.Bound(itsRules.radius), itsRules.leastRows},
        rowsBefore(tree.Size() + 1),
        isDense(tree.Size()),
        denseBefore(tree.Size() + 1),
        joined(tree.Size()),
        hasSingleSet(tree.NodeCount()) {
    for (std::size_t place = 0; place < tree.Size(); ++place) {
      const double further = furtherRows.empty() ? 0 : furtherRows[tree.PointAt(place)];
      rowsBefore[place + 1] = rowsBefore[place] + further + 1;
    }
  }

  Status Run(DenseClusters& found) {
    RETURN_IF_FAILED(ForEachBox([&](Node box) { MarkDense(box); }));
    RETURN_IF_FAILED(UpdateCopiesByPosition(isDense));
    for (std::size_t place = 0; place < tree.Size(); ++place) {
      denseBefore[place + 1] = denseBefore[place] + isDense[place];
      if (isDense[place]) dense.push_back(static_cast<std::uint32_t>(place));
    }
    RETURN_IF_FAILED(ForEachBox([&](Node box) { JoinWithin(box); }));
    RETURN_IF_FAILED(ForEachOwn([&](const QueryPoint& query) {
      if (isDense[query.place]) JoinNeighbours(tree.Root(), query);
    }));
    RETURN_IF_FAILED(NumberClusters(found.count));
    found.clusters.resize(tree.Size());
    RETURN_IF_FAILED(ForEachOwn([&](const QueryPoint& query) {
      std::int32_t cluster = isDense[query.place] ? ClusterOf(query.place) : kNone;
      if (!isDense[query.place]) FindFirstCluster(tree.Root(), query, cluster);
      found.clusters[tree.PointAt(query.place)] = cluster == kNone ? found.kNoise : cluster;
    }));
    return distributed.UpdateCopies(found.clusters);
  }

 private:
  static constexpr std::int32_t kNone = std::numeric_limits<std::int32_t>::max();

  // Numbers of rows and points within the radius of a point.
  struct Neighbourhood {
    double rows = 0;
    std::size_t points = 0;
  };

  template <typename Visit>
  Status ForEachBox(Visit visit) {
    return RunJobs(taskGroup.Threads(), boxes.size(), tree.Size() / 256 + 1, [&](std::size_t i) {
      visit(boxes[i]);
      return Status();
    });
  }
  template <typename Visit>
  Status ForEachOwn(Visit visit) {
    return ForEachBox([&](Node box) {
      tree.ForEachPoint(box, [&](const QueryPoint& query) {
        if (distributed.IsLocal(tree.PointAt(query.place))) visit(query);
      });
    });
  }
  // Replaces the values of copies with those that their owners computed.
  template <typename Value>
  Status UpdateCopiesByPosition(std::vector<Value>& ofPlaces) const {
    if (taskGroup.IsAlone()) return {};
    std::vector<Value> ofPoints(tree.Size());
    for (std::size_t i = 0; i < ofPlaces.size(); ++i) ofPoints[tree.PointAt(i)] = ofPlaces[i];
    RETURN_IF_FAILED(distributed.UpdateCopies(ofPoints));
    for (std::size_t i = 0; i < ofPlaces.size(); ++i) ofPlaces[i] = ofPoints[tree.PointAt(i)];
    return {};
  }
  bool IsEnough(const Neighbourhood& found) const {
    return found.points > 1 && found.rows - 1 >= rules.leastRows;
  }
  Neighbourhood CountAll(Node node) const {
    const std::size_t begin = tree.Begin(node), end = tree.End(node);
    return {rowsBefore[end] - rowsBefore[begin], end - begin};
  }

  // If all points of a box are neighbours of each other, none needs a search of its own.
  void MarkDense(Node box) {
    if (tree.Width(box) <= rules.radius && IsEnough(CountAll(box))) {
      std::fill(&isDense[tree.Begin(box)], &isDense[tree.Begin(box)] + CountAll(box).points, true);
    } else if (!box.IsLeaf()) {
      MarkDense(box.Left());
      MarkDense(box.Right());
    } else {
      tree.ForEachPoint(box, [&](const QueryPoint& query) {
        if (!distributed.IsLocal(tree.PointAt(query.place))) return;
        Neighbourhood found;
        isDense[query.place] = HasEnoughNeighbours(tree.Root(), query, found);
      });
    }
  }
  bool HasEnoughNeighbours(Node node, const QueryPoint& query, Neighbourhood& found) const {
    if (tree.Nearest(node, query.point) > rules.radius) return false;
    if (tree.Farthest(node, query.point) <= rules.radius) {
      const Neighbourhood all = CountAll(node);
      found.rows += all.rows;
      found.points += all.points;
      return IsEnough(found);
    }
    if (!node.IsLeaf()) {
      return HasEnoughNeighbours(node.Left(), query, found) ||
             HasEnoughNeighbours(node.Right(), query, found);
    }
    tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
      // An infinite distance minus itself is no distance.
      if (!(distance <= rules.radius) || IsEnough(found)) return;
      found.rows += rowsBefore[place + 1] - rowsBefore[place];
      ++found.points;
    });
    return IsEnough(found);
  }

  // The positions of a node's dense points.
  std::span<const std::uint32_t> DenseOf(Node node) const {
    const std::size_t begin = denseBefore[tree.Begin(node)];
    return {dense.data() + begin, denseBefore[tree.End(node)] - begin};
  }
  bool HasSingleSet(Node node) const { return hasSingleSet[node.number].load(std::memory_order_acquire); }
  // Records that all dense points of the node are in one set, which never changes again.
  void MarkSingleSet(Node node) { hasSingleSet[node.number].store(true, std::memory_order_release); }
  void JoinAll(Node node) {
    const std::span<const std::uint32_t> places = DenseOf(node);
    for (const std::uint32_t place : places) joined.Join(places[0], place);
    for (std::uint32_t i = node.number; i < node.EndNumber(); ++i) {
      hasSingleSet[i].store(true, std::memory_order_release);
    }
  }
  void JoinWithin(Node box) {
    if (tree.Width(box) <= rules.radius) return JoinAll(box);
    if (box.IsLeaf()) return;
    JoinWithin(box.Left());
    JoinWithin(box.Right());
  }

  void JoinNeighbours(Node node, const QueryPoint& query) {
    const std::span<const std::uint32_t> places = DenseOf(node);
    if (places.empty()) return;
    const bool isSingleSet = HasSingleSet(node);
    if (isSingleSet && joined.Find(places[0]) == joined.Find(query.place)) return;
    if (tree.Nearest(node, query.point) > rules.radius) return;
    if (tree.Farthest(node, query.point) <= rules.radius) {
      if (!isSingleSet) JoinAll(node);
      joined.Join(places[0], query.place);
      return;
    }
    if (node.IsLeaf()) {
      tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
        if (distance <= rules.radius && isDense[place]) joined.Join(place, query.place);
      });
      if (!isSingleSet && IsOneSet(places)) MarkSingleSet(node);
      return;
    }
    JoinNeighbours(node.Left(), query);
    JoinNeighbours(node.Right(), query);
    const auto isDone = [&](Node half) { return DenseOf(half).empty() || HasSingleSet(half); };
    if (isSingleSet || !isDone(node.Left()) || !isDone(node.Right())) return;
    if (joined.Find(places.front()) == joined.Find(places.back())) MarkSingleSet(node);
  }
  bool IsOneSet(std::span<const std::uint32_t> places) {
    return std::ranges::all_of(
        places, [&](std::uint32_t place) { return joined.Find(place) == joined.Find(places[0]); });
  }

  // Merges the sets that processes have found: those that share a point, owned or copied, are one cluster.
  Status NumberClusters(std::size_t& count) {
    const std::vector<std::uint32_t> first = FindSets();
    std::vector<double> points;  // smallest point of each set
    for (const std::uint32_t place : first) {
      for (std::size_t i = 0; i < tree.Dimension(); ++i) points.push_back(tree.Coordinate(place, i));
    }
    std::size_t begin = 0;  // number of the first set of this process
    if (!taskGroup.IsAlone()) {
      RETURN_IF_FAILED(taskGroup.Agree());
      const std::vector<std::size_t> counts = GatherOverGrid(*taskGroup.Grid(), first.size());
      begin = std::accumulate(counts.begin(), counts.begin() + taskGroup.Rank(), begin);
      RETURN_IF_FAILED(taskGroup.Gather(points));
    }
    DisjointSets sets(points.size() / tree.Dimension());
    RETURN_IF_FAILED(JoinOverCopies(begin, sets));
    const std::vector<std::int32_t> clusters = OrderClusters(points, sets, count);
    for (std::size_t i = 0; i < first.size(); ++i) numbers[joined.Find(first[i])] = clusters[begin + i];
    return {};
  }
  // Numbers the clusters by their smallest points. Returns the cluster of each set.
  std::vector<std::int32_t> OrderClusters(std::span<const double> points, DisjointSets& sets,
                                          std::size_t& count) const {
    const std::size_t dimension = tree.Dimension();
    const auto pointOf = [&](std::uint32_t set) { return points.subspan(set * dimension, dimension); };
    const auto isBefore = [&](std::uint32_t a, std::uint32_t b) {
      return std::ranges::lexicographical_compare(pointOf(a), pointOf(b));
    };
    std::vector<std::uint32_t> smallest(points.size() / dimension), clusters;
    for (std::uint32_t set = 0; set < smallest.size(); ++set) {
      const std::uint32_t all = sets.Find(set);  // representative of the merged sets
      if (all == set) clusters.push_back(set);
      if (all == set || isBefore(set, smallest[all])) smallest[all] = set;
    }
    std::ranges::sort(clusters, isBefore, [&](std::uint32_t cluster) { return smallest[cluster]; });
    count = clusters.size();
    std::vector<std::int32_t> ofSets(smallest.size());
    for (std::size_t i = 0; i < count; ++i) ofSets[clusters[i]] = static_cast<std::int32_t>(i);
    for (std::uint32_t set = 0; set < ofSets.size(); ++set) ofSets[set] = ofSets[sets.Find(set)];
    return ofSets;
  }
  // Numbers the sets of this process. Returns the position of the smallest point of each.
  std::vector<std::uint32_t> FindSets() {
    const auto isBefore = [&](std::uint32_t a, std::uint32_t b) {
      for (std::size_t i = 0; i < tree.Dimension(); ++i) {
        const double x = tree.Coordinate(a, i), y = tree.Coordinate(b, i);
        if (x != y) return x < y;
      }
      return false;
    };
    numbers.assign(tree.Size(), kNone);
    std::vector<std::uint32_t> first;
    for (const std::uint32_t place : dense) {
      std::int32_t& number = numbers[joined.Find(place)];
      if (number == kNone) {
        number = static_cast<std::int32_t>(first.size());
        first.push_back(place);
      } else if (isBefore(place, first[static_cast<std::size_t>(number)])) {
        first[static_cast<std::size_t>(number)] = place;
      }
    }
    return first;
  }
  Status JoinOverCopies(std::size_t begin, DisjointSets& sets) {
    if (taskGroup.IsAlone()) return {};
    // Numbers of two sets that have a dense point in common.
    struct Pair {
      std::uint32_t set, other;
      auto operator<=>(const Pair&) const = default;
    };
    const auto setOf = [&](std::uint32_t place) {
      return static_cast<std::uint32_t>(begin) + static_cast<std::uint32_t>(ClusterOf(place));
    };
    std::vector<std::uint32_t> ofOwners(tree.Size());
    for (const std::uint32_t place : dense) ofOwners[place] = setOf(place);
    RETURN_IF_FAILED(UpdateCopiesByPosition(ofOwners));
    std::vector<Pair> pairs;
    for (const std::uint32_t place : dense) {
      const Pair pair{ofOwners[place], setOf(place)};
      if (pair.set != pair.other && (pairs.empty() || pairs.back() != pair)) pairs.push_back(pair);
    }
    std::ranges::sort(pairs);
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    RETURN_IF_FAILED(taskGroup.Gather(pairs));
    for (const auto& [set, other] : pairs) sets.Join(set, other);
    return {};
  }
  std::int32_t ClusterOf(std::uint32_t densePlace) { return numbers[joined.Find(densePlace)]; }

  void FindFirstCluster(Node node, const QueryPoint& query, std::int32_t& first) {
    const std::span<const std::uint32_t> places = DenseOf(node);
    if (places.empty() || (HasSingleSet(node) && ClusterOf(places[0]) >= first)) return;
    if (tree.Nearest(node, query.point) > rules.radius) return;
    if (HasSingleSet(node) && tree.Farthest(node, query.point) <= rules.radius) {
      first = ClusterOf(places[0]);
      return;
    }
    if (node.IsLeaf()) {
      tree.ForEachDistance(node, query.point, [&](std::uint32_t place, double distance) {
        if (distance <= rules.radius && isDense[place]) first = std::min(first, ClusterOf(place));
      });
      return;
    }
    FindFirstCluster(node.Left(), query, first);
    FindFirstCluster(node.Right(), query, first);
  }

  const DistributedPoints& distributed;
  const TaskGroup& taskGroup;
  const PointTree& tree;
  const std::vector<Node> boxes;  // jobs for the threads
  const DensityRules rules;
  // By position in the tree.
  std::vector<double> rowsBefore;
  std::vector<std::uint8_t> isDense;
  std::vector<std::uint32_t> denseBefore, dense;
  DisjointSets joined;
  std::vector<std::int32_t> numbers;            // of the sets' clusters, by representative
  std::vector<std::atomic<bool>> hasSingleSet;  // by node
};

}  // namespace

Status FindDenseClusters(const DistributedPoints& distributed, const PointTree& tree,
                         std::span<const double> furtherRows, const DensityRules& rules,
                         DenseClusters& found) {
  CheckInterruption(tree.Size() * 64);
  return DensitySearch(distributed, tree, furtherRows, rules).Run(found);
}

}  // namespace zolt
