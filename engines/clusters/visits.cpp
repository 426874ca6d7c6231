/*
 * Finds the extremes of clusters whose points lie in several processes, by exchanging single
 * points instead of whole trees. Run first gathers a coarse outline of the other processes' trees
 * and merges what each process has found, so that all hold the same bounds in `known`. Four rounds
 * then send the points behind the newest extremes, and SendAll sends those that the tightened
 * bounds still admit. Both go through Meet, which exchanges points, measures the ones that come
 * and merges the results. Exchanges and merges are collective, so all processes must reach them
 * equally often and in the same order.
 */
#include "engines/clusters/visits.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "groups/move_records.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

class Visits {
 public:
  Visits(const Team& itsTeam, ExtentSearch& itsPoints)
      : team(itsTeam), grid(*team.Grid()), mine(itsPoints), tree(mine.Tree()) {}

  // `known` is what each process has found, and then what all have.
  Status Run(std::vector<Extremes>& known) {
    RETURN_IF_FAILED(GatherOutlines());
    // A place refers to the tree of this process and means nothing elsewhere. So the places leave
    // `known` before it is merged, and only this process remembers them for the first round.
    std::vector<std::size_t> places = TakePlaces(known);
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(known));
    // As few points as possible at first, as each makes the search shorter for all others.
    for (int round = 0; round < 4; ++round) {
      Visitors visitors(outlines.size());
      for (const std::size_t place : places) {
        for (std::size_t i = 0; i < outlines.size(); ++i) Send(place, i, known, visitors[i]);
      }
      RETURN_IF_FAILED(Meet(visitors, known, places));
    }
    return SendAll(known);
  }

 private:
  using Node = PointTree::Node;
  static constexpr std::int32_t kNone = Extremes::kNone;
  static constexpr std::size_t kNoPlace = Extremes::kNoPlace;

  // A coarse tree of another process's boxes, with the clusters in them. Without `boxes` MayChange
  // answers no, so nothing is sent to that process.
  struct Outline {
    PointTree tree;
    std::optional<ClusterBoxes> boxes;  // not of this process, nor where there are no points
  };
  // Points on their way to one process. The coordinates of point k start at k times the dimension,
  // so both lists must grow together.
  struct Crowd {
    std::vector<std::int32_t> clusters;
    std::vector<double> points;
  };
  using Visitors = std::vector<Crowd>;  // by process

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
    // Halves the tree while a box keeps at least 16 blocks. With 100 blocks, 100 >> 1 = 50 and 100
    // >> 2 = 25 pass but 100 >> 3 = 12 does not, so the depth is 2 and 1 + 2 + 4 = 7 boxes are
    // drawn.
    std::uint32_t depth = 0;
    while (depth < kMostDepth && tree.Root().end >> (depth + 1) >= kLeast) ++depth;
    std::vector<double> corners;
    std::vector<std::int32_t> clusters;
    if (tree.Size() > 0) {
      Draw(tree.Root(), depth, [&](Node node) {
        const PointTree::Box box = tree.BoxOf(node);
        // Takes both corners at once, which needs the high one to lie right behind the low one.
        corners.insert(corners.end(), box.low, box.low + 2 * tree.Dimension());
        clusters.push_back(mine.Boxes().In(node));
      });
    }
    RETURN_IF_FAILED(team.Agree());
    std::vector<std::vector<double>> allCorners = GatherLists(grid, corners);
    std::vector<std::vector<std::int32_t>> allClusters = GatherLists(grid, clusters);
    // Comes before the boxes are built, as they take the ranges of all processes.
    team.Merge(std::span(mine.Ranges()));
    outlines.resize(allCorners.size());
    for (std::size_t i = 0; i < outlines.size(); ++i) {
      if (allClusters[i].empty() || std::cmp_equal(i, team.Rank())) continue;
      outlines[i].tree = PointTree(tree, std::move(allCorners[i]));
      outlines[i].boxes.emplace(outlines[i].tree, std::move(allClusters[i]), mine.Ranges());
    }
    return {};
  }
  // In the order of the numbers that the nodes get in an outline.
  template <typename Visit>
  static void Draw(Node node, std::uint32_t depth, Visit visit) {
    visit(node);
    if (depth == 0) return;
    Draw(node.Left(), depth - 1, visit);
    Draw(node.Right(), depth - 1, visit);
  }

  // `cluster` indexes `known`, so a node with no cluster or with several must be sorted out before
  // the call.
  bool MayChange(PointTree::Box box, std::int32_t cluster, std::size_t process,
                 const std::vector<Extremes>& known) const {
    const Outline& there = outlines[process];
    return there.boxes &&
           there.boxes->MayChange(box, cluster, there.tree.Root(), known[static_cast<std::size_t>(cluster)]);
  }
  void Send(std::size_t place, std::size_t process, const std::vector<Extremes>& known, Crowd& crowd) const {
    if (!mine.IsOwn(place)) return;
    const std::vector<double> point = tree.Copy(place);
    const std::int32_t cluster = mine.ClusterAt(place);
    if (!MayChange({point.data(), point.data()}, cluster, process, known)) return;
    crowd.clusters.push_back(cluster);
    crowd.points.insert(crowd.points.end(), point.begin(), point.end());
  }

  // All points that may still change anything, some at a time: what these find keeps others at home.
  Status SendAll(std::vector<Extremes>& known) {
    constexpr std::size_t kLeavesAtOnce = 4096;
    std::vector<std::vector<Node>> leaves(outlines.size());
    // One job for each process, and each job writes to its own list, so no lock is needed.
    RETURN_IF_FAILED(RunJobs(team.Workers(), leaves.size(), leaves.size(), [&](std::size_t i) {
      if (outlines[i].boxes && tree.Size() > 0) ChooseLeaves(tree.Root(), i, known, leaves[i]);
      return Status();
    }));
    std::size_t most = 0;
    for (const std::vector<Node>& its : leaves) most = std::max(most, its.size());
    RETURN_IF_FAILED(team.Agree());
    // Meet is collective, so a process with fewer leaves must still take part in each turn. If the
    // longest list has 10000 leaves, all make 3 turns, from 0, 4096 and 8192.
    most = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(most)));
    for (std::size_t begin = 0; begin < most; begin += kLeavesAtOnce) {
      Visitors visitors(outlines.size());
      RETURN_IF_FAILED(RunJobs(team.Workers(), leaves.size(), leaves.size(), [&](std::size_t i) {
        for (std::size_t k = begin; k < std::min(begin + kLeavesAtOnce, leaves[i].size()); ++k) {
          const std::size_t end = tree.End(leaves[i][k]);
          for (std::size_t place = tree.Begin(leaves[i][k]); place < end; ++place) {
            // Each point is tested again, as `known` may have changed since the leaves were
            // chosen.
            Send(place, i, known, visitors[i]);
          }
        }
        return Status();
      }));
      std::vector<std::size_t> places;
      RETURN_IF_FAILED(Meet(visitors, known, places));
    }
    return {};
  }
  void ChooseLeaves(Node node, std::size_t process, const std::vector<Extremes>& known,
                    std::vector<Node>& leaves) const {
    const std::int32_t cluster = mine.Boxes().In(node);
    if (cluster == kNone) return;
    // Bounds are kept by cluster, so a node with several is not judged as a whole: its children
    // are, or the points of a leaf.
    if (cluster != ClusterBoxes::kSeveral && !MayChange(tree.BoxOf(node), cluster, process, known)) return;
    if (!node.IsLeaf()) {
      ChooseLeaves(node.Left(), process, known, leaves);
      ChooseLeaves(node.Right(), process, known, leaves);
      return;
    }
    CheckInterruption();
    Crowd crowd;
    // Stops at the first point that would be sent. This crowd is only a test and is thrown away.
    for (std::size_t place = tree.Begin(node); place < tree.End(node) && crowd.clusters.empty(); ++place) {
      Send(place, process, known, crowd);
    }
    if (!crowd.clusters.empty()) leaves.push_back(node);
  }

  // Sends the visitors and measures those that come. `places` are those of the points here that change what
  // was known.
  Status Meet(Visitors& visitors, std::vector<Extremes>& known, std::vector<std::size_t>& places) {
    constexpr std::size_t kTogether = 64;
    std::vector<std::vector<double>> points;
    std::vector<std::vector<std::int32_t>> clusters;
    for (Crowd& crowd : visitors) {
      points.push_back(std::move(crowd.points));
      clusters.push_back(std::move(crowd.clusters));
    }
    RETURN_IF_FAILED(team.Agree());
    RETURN_IF_FAILED(ExchangeLists(grid, points));
    RETURN_IF_FAILED(ExchangeLists(grid, clusters));
    // Jobs read `known` while others finish, so the results are collected in a copy.
    std::vector<Extremes> now = known;
    std::mutex merging;
    for (std::size_t i = 0; i < clusters.size(); ++i) {
      // Rounded up: 130 visitors give (130 + 63) / 64 = 3 jobs, of 64, 64 and 2.
      const std::size_t jobs = (clusters[i].size() + kTogether - 1) / kTogether;
      RETURN_IF_FAILED(RunJobs(team.Workers(), jobs, jobs, [&](std::size_t job) {
        CheckInterruption();
        ExtentSearch::Found found;
        for (std::size_t k = job * kTogether; k < std::min((job + 1) * kTogether, clusters[i].size()); ++k) {
          const std::int32_t cluster = clusters[i][k];
          Extremes& its = found.try_emplace(cluster, known[static_cast<std::size_t>(cluster)]).first->second;
          mine.MeasureVisitor(&points[i][k * tree.Dimension()], cluster, its);
        }
        const std::lock_guard lock(merging);
        for (const auto& [cluster, its] : found) now[static_cast<std::size_t>(cluster)].Merge(its);
        return Status();
      }));
    }
    known = std::move(now);
    // As in Run, the places are taken out before the merge.
    places = TakePlaces(known);
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(known));
    return {};
  }

  const Team& team;
  Communicator& grid;
  // Not const, as GatherOutlines merges its ranges with those of the team in place.
  ExtentSearch& mine;
  const PointTree& tree;
  std::vector<Outline> outlines;  // by process
};

}  // namespace

Status MeasureOverGrid(const Team& team, ExtentSearch& mine, std::vector<Extremes>& known) {
  return Visits(team, mine).Run(known);
}

}  // namespace zolt
