#include "engines/graphs/path_measures.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// What is found from one vertex after the other. Numbers of paths soon become so large that doubles don't
// hold them; Count is wider where that happens.
template <typename Count>
class PathSearch {
 public:
  explicit PathSearch(std::uint32_t size) : queue(size + 1), steps(size, kFar), paths(size), behind(size) {}

  // The part of each vertex on the paths from `source` is added to it, and so are those on the paths from its
  // rays, which differ by one step. False when there are too many paths.
  template <typename Sums>
  bool Run(const GraphView& graph, std::uint32_t source, Sums& sums, std::span<PathMeasures> found) {
    const std::size_t reached = Spread(graph, source);
    bool isFine = true;
    double rays = 0;
    for (const std::uint32_t other : graph[source]) rays += IsRay(graph, other);
    for (std::size_t i = reached; i-- > 1;) {
      const std::uint32_t vertex = queue[i], next = steps[vertex] + 1;
      Behind sum{};
      for (const std::uint32_t other : graph[vertex]) {
        const Count counts = kCounts[steps[other] == next];
        sum.share += counts * behind[other].share;
        sum.ways += counts * behind[other].ways;
      }
      const Count share = paths[vertex] * sum.share, through = paths[vertex] * sum.ways;
      isFine &= through <= std::numeric_limits<Count>::max();  // no NaN either
      behind[vertex] = {(1 + share) / paths[vertex], 1 + sum.ways};
      sums.Add(vertex, (1 + rays) * static_cast<double>(share), (1 + rays) * static_cast<double>(through));
    }
    double distance = 0;
    for (std::size_t i = 0; i < reached; ++i) {
      distance += steps[queue[i]];
      steps[queue[i]] = kFar;
      paths[queue[i]] = 0;
    }
    const auto others = static_cast<double>(reached - 1);
    const auto tell = [&](std::uint32_t vertex, double itsDistance) {
      found[vertex].reach = others;
      found[vertex].closeness = others > 0 ? others / itsDistance * (others / (graph.size - 1)) : 0;
    };
    tell(source, distance);
    if (rays == 0) return isFine;
    Count ways = 0;
    for (const std::uint32_t other : graph[source]) {
      ways += behind[other].ways;
      if (IsRay(graph, other)) tell(other, distance + others - 1);
    }
    sums.Add(source, rays * (others - 1), rays * static_cast<double>(ways - 1));
    return isFine && ways <= std::numeric_limits<Count>::max();
  }

  // Whether all paths to a vertex lead through its only neighbour, which has others.
  static bool IsRay(const GraphView& graph, std::uint32_t vertex) {
    return graph[vertex].size() == 1 && graph[graph[vertex].front()].size() > 1;
  }

 private:
  static constexpr std::uint32_t kFar = 0xFFFFFFF0;
  static constexpr Count kCounts[] = {0, 1};  // in the place of branches that nobody can foresee

  struct Behind {
    Count share;  // of the paths that go on to others, by the number of those that come here
    Count ways;   // to go on, or to end here
  };

  // Puts the vertices into the order of their distances and counts the shortest paths to each.
  std::size_t Spread(const GraphView& graph, std::uint32_t source) {
    queue[0] = source;
    steps[source] = 0;
    paths[source] = 1;
    std::size_t end = 1;
    for (std::size_t i = 0; i < end; ++i) {
      const std::uint32_t vertex = queue[i], next = steps[vertex] + 1;
      const Count ways = paths[vertex];
      for (const std::uint32_t other : graph[vertex]) {
        const std::uint32_t known = steps[other];
        const bool isNew = known == kFar;
        queue[end] = other;
        end += isNew;
        steps[other] = isNew ? next : known;
        paths[other] += kCounts[isNew | (known == next)] * ways;
      }
    }
    return end;
  }

  std::vector<std::uint32_t> queue, steps;
  std::vector<Count> paths;
  std::vector<Behind> behind;
};

class PathSums {
 public:
  struct Sum {
    double share, through;
  };

  explicit PathSums(std::uint32_t size) : sums(size) {}

  void Add(std::uint32_t vertex, double share, double paths) {
    sums[vertex].share += share;
    sums[vertex].through += paths;
  }
  void Merge(const PathSums& other) {
    for (std::uint32_t i = 0; i < sums.size(); ++i) Add(i, other.sums[i].share, other.sums[i].through);
  }
  std::span<Sum> Numbers() { return sums; }

 private:
  std::vector<Sum> sums;  // by vertex
};

template <typename Count>
Status MeasureWith(const Team& team, const GraphView& graph, std::span<PathMeasures> found, bool& isFine) {
  constexpr std::size_t kMostPieces = 64, kLeast = 8;  // vertices
  const std::size_t pieces = std::clamp(graph.size / kLeast, std::size_t{1}, kMostPieces);
  // Not with each of a million small graphs: the answer takes longer than they do.
  AskForRoom(std::vector<Count>(), 3 * std::min(pieces, team.Workers().Size()) * graph.size);
  std::ranges::fill(found, PathMeasures());
  PathSums sums(graph.size);
  PerWorker<PathSearch<Count>> searches(team.Workers());
  std::atomic<bool> areFine = true;
  RETURN_IF_FAILED(team.RunPieces(pieces, sums, [&](Worker& worker, std::size_t piece, PathSums& part) {
    PathSearch<Count>& search = searches.Of(worker, graph.size);
    const std::size_t end = graph.size * (piece + 1) / pieces;
    for (std::size_t source = graph.size * piece / pieces; source < end && !worker.MustStop(); ++source) {
      const auto vertex = static_cast<std::uint32_t>(source);
      if (!search.IsRay(graph, vertex) && !search.Run(graph, vertex, part, found)) areFine = false;
    }
    return Status();
  }));
  isFine = team.AreAll(areFine);
  team.Unite(found);
  for (std::size_t i = 0; i < found.size(); ++i) {
    const auto [share, through] = sums.Numbers()[i];
    found[i].betweenness = share / 2;  // each pair was met from both of its ends
    found[i].stress = std::isfinite(through) ? through / 2 : kMissing;
  }
  return {};
}

}  // namespace

Status MeasurePaths(const Team& team, const GraphView& graph, std::span<PathMeasures> found) {
  bool isFine = false;
  RETURN_IF_FAILED(MeasureWith<double>(team, graph, found, isFine));
  if (isFine) return {};
  RETURN_IF_FAILED(MeasureWith<long double>(team, graph, found, isFine));
  for (std::size_t i = 0; i < found.size() && !isFine; ++i) {
    if (!std::isfinite(found[i].betweenness)) found[i].betweenness = kMissing;
  }
  return {};
}

}  // namespace zolt
