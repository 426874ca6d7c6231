#include "engines/graphs/path_measures.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Searches from one source after another. Path counts may overflow doubles; Count is a wider type then.
template <typename Count>
class PathSearch {
 public:
  explicit PathSearch(std::uint32_t size)
      : queue(size + 1), steps(size, kFar), paths(size), dependencies(size) {}

  // Adds to each vertex its share of the paths from `source`, and from the leaves attached to it, whose paths
  // only have one more edge. Returns false if path counts overflow.
  template <typename Sums>
  bool Run(const GraphView& graph, std::uint32_t source, Sums& sums, std::span<PathMeasures> found) {
    const std::size_t reached = FindPaths(graph, source);
    bool isFinite = true;
    double leaves = 0;
    for (const std::uint32_t other : graph[source]) leaves += IsLeaf(graph, other);
    for (std::size_t i = reached; i-- > 1;) {
      const std::uint32_t vertex = queue[i], next = steps[vertex] + 1;
      Dependency sum{};
      for (const std::uint32_t other : graph[vertex]) {
        const Count counts = kCounts[steps[other] == next];
        sum.share += counts * dependencies[other].share;
        sum.ways += counts * dependencies[other].ways;
      }
      const Count share = paths[vertex] * sum.share, through = paths[vertex] * sum.ways;
      isFinite &= through <= std::numeric_limits<Count>::max();  // false for NaN, too
      dependencies[vertex] = {(1 + share) / paths[vertex], 1 + sum.ways};
      sums.Add(vertex, (1 + leaves) * static_cast<double>(share),
               (1 + leaves) * static_cast<double>(through));
    }
    double distance = 0;
    for (std::size_t i = 0; i < reached; ++i) {
      distance += steps[queue[i]];
      steps[queue[i]] = kFar;
      paths[queue[i]] = 0;
    }
    const auto others = static_cast<double>(reached - 1);
    const auto setDistances = [&](std::uint32_t vertex, double itsDistance) {
      found[vertex].reach = others;
      found[vertex].closeness = others > 0 ? others / itsDistance * (others / (graph.size - 1)) : 0;
    };
    setDistances(source, distance);
    if (leaves == 0) return isFinite;
    Count ways = 0;
    for (const std::uint32_t other : graph[source]) {
      ways += dependencies[other].ways;
      if (IsLeaf(graph, other)) setDistances(other, distance + others - 1);
    }
    sums.Add(source, leaves * (others - 1), leaves * static_cast<double>(ways - 1));
    return isFinite && ways <= std::numeric_limits<Count>::max();
  }

  // Whether the vertex is a leaf whose only neighbour has other neighbours.
  static bool IsLeaf(const GraphView& graph, std::uint32_t vertex) {
    return graph[vertex].size() == 1 && graph[graph[vertex].front()].size() > 1;
  }

 private:
  static constexpr std::uint32_t kFar = 0xFFFFFFF0;
  static constexpr Count kCounts[] = {
      0, 1};  // multiplied instead of branching, since the condition is unpredictable

  struct Dependency {
    Count share;  // dependency of the source on the vertex, divided by its number of shortest paths
    Count ways;   // number of shortest paths that continue from the vertex or end there
  };

  // Breadth-first search: orders the vertices by distance and counts the shortest paths to each.
  std::size_t FindPaths(const GraphView& graph, std::uint32_t source) {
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
  std::vector<Dependency> dependencies;
};

// Sums over all sources, by vertex.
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
Status MeasureWith(const TaskGroup& taskGroup, const GraphView& graph, std::span<PathMeasures> found,
                   bool& isFinite) {
  constexpr std::size_t kMostChunks = 64, kLeast = 8;  // vertices
  const std::size_t chunks = std::clamp(graph.size / kLeast, std::size_t{1}, kMostChunks);
  // Checks memory once for all threads: with a million small graphs, more checks would take longer than the
  // search.
  CheckCapacity(std::vector<Count>(), 3 * std::min(chunks, taskGroup.Threads().Size()) * graph.size);
  std::ranges::fill(found, PathMeasures());
  PathSums sums(graph.size);
  PerThread<PathSearch<Count>> searches(taskGroup.Threads());
  std::atomic<bool> areFinite = true;
  RETURN_IF_FAILED(
      taskGroup.RunChunks(chunks, sums, [&](PoolThread& thread, std::size_t chunk, PathSums& part) {
        PathSearch<Count>& search = searches.Of(thread, graph.size);
        const std::size_t end = graph.size * (chunk + 1) / chunks;
        for (std::size_t source = graph.size * chunk / chunks; source < end && !thread.MustStop(); ++source) {
          const auto vertex = static_cast<std::uint32_t>(source);
          if (!search.IsLeaf(graph, vertex) && !search.Run(graph, vertex, part, found)) areFinite = false;
        }
        return Status();
      }));
  isFinite = taskGroup.AreAll(areFinite);
  taskGroup.Combine(found);
  for (std::size_t i = 0; i < found.size(); ++i) {
    const auto [share, through] = sums.Numbers()[i];
    found[i].betweenness = share / 2;  // each pair was counted from both ends
    found[i].stress = std::isfinite(through) ? through / 2 : kMissing;
  }
  return {};
}

}  // namespace

Status MeasurePaths(const TaskGroup& taskGroup, const GraphView& graph, std::span<PathMeasures> found) {
  bool isFinite = false;
  RETURN_IF_FAILED(MeasureWith<double>(taskGroup, graph, found, isFinite));
  if (isFinite) return {};
  RETURN_IF_FAILED(MeasureWith<long double>(taskGroup, graph, found, isFinite));
  for (std::size_t i = 0; i < found.size() && !isFinite; ++i) {
    if (!std::isfinite(found[i].betweenness)) found[i].betweenness = kMissing;
  }
  return {};
}

}  // namespace zolt
