// Graphs whose edges have no direction, in parts that have none between them: the connected parts of a graph,
// which are its hypergroups, or the communities of these, each seen alone.
//
//   GraphParts hypergroups;
//   RETURN_IF_FAILED(FindHypergroups(grid, pool, edges, vertices, hypergroups));
//   const GraphView graph = hypergroups[0];
//   for (const std::uint32_t neighbour : graph[7]) ...;
//   hypergroups.Vertices(0)[7];  // which one that is in the whole
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/sparse_matrix.h"
#include "host/api/grid.h"
#include "workers/pool.h"

namespace zolt {

// One part, whose vertices have numbers of their own from 0 on.
struct GraphView {
  std::uint32_t size;
  const std::size_t* begins;  // where the neighbours of each vertex begin, then the end
  const std::uint32_t* neighbours;

  std::span<const std::uint32_t> operator[](std::uint32_t vertex) const {
    return {neighbours + begins[vertex], begins[vertex + 1] - begins[vertex]};
  }
  std::size_t Ends() const { return begins[size] - begins[0]; }  // two for each edge
};

// What a view shows.
struct Adjacency {
  std::vector<std::size_t> begins{0};
  std::vector<std::uint32_t> neighbours;

  GraphView View() const {
    return {static_cast<std::uint32_t>(begins.size() - 1), begins.data(), neighbours.data()};
  }
};

// The last process of a grid finds the edges of all parts. Others have none until it deals them.
class GraphParts {
 public:
  std::size_t Count() const { return begins.size() - 1; }
  GraphView operator[](std::size_t part) const {
    return {begins[part + 1] - begins[part], &edges.begins[begins[part]], edges.neighbours.data()};
  }
  std::span<const std::uint32_t> Vertices(std::size_t part) const {
    return std::span(order).subspan(begins[part], begins[part + 1] - begins[part]);
  }
  // Which of so many processes works on a part. The last one, which has no rows, gets that with most
  // vertices.
  std::size_t OwnerOf(std::size_t part, std::size_t processes) const {
    const std::size_t begin = begins[part], end = begins[part + 1];
    return 2 * (end - begin) > order.size() ? processes - 1 : (begin + end) / 2 * processes / order.size();
  }
  struct Place {
    std::uint32_t part, number;  // among the vertices of the part
  };
  const Place& PlaceOf(std::uint32_t vertex) const { return places[vertex]; }

  // To the owners of the parts, or all of them to all processes. Collective.
  Status DealEdges(Communicator& grid, WorkerPool& pool, bool toAll);
  void KeepPlacesOnly();
  // Each part falls into those that have the same label. These are numbers from 0 on. Only the last process
  // has the edges for that.
  Status Split(WorkerPool& pool, std::span<const std::uint32_t> labels, bool withEdges,
               GraphParts& made) const;

 private:
  friend Status FindHypergroups(Communicator& grid, WorkerPool& pool,
                                std::vector<std::vector<SparseEntry<NoValue>>>& edges, std::uint32_t vertices,
                                GraphParts& made, bool withEdges);

  // The vertices of a part follow each other in `vertices`, and `partBegins` tells where each part begins and
  // the end.
  void Arrange(std::vector<std::uint32_t> vertices, std::vector<std::uint32_t> partBegins);
  // `visit(vertex, use)` calls `use(neighbour)` for each neighbour that a vertex has in its part.
  template <typename Visit>
  Status Link(WorkerPool& pool, Visit visit);

  std::vector<std::uint32_t> order, begins{0};
  std::vector<Place> places;  // by vertex
  Adjacency edges;            // in the order of `order`; neighbours by their places
};

// An edge as rows have it: `row` is the vertex where it ends, `column` that where it begins.
using GraphEdge = SparseEntry<NoValue>;

// The connected parts, numbered by their first vertices. Within a part vertices stand as a walk meets them
// that goes on from the last one it has heard of. Edges that come again count once, loops don't. Each process
// brings some of the edges, and all get the parts. Collective.
Status FindHypergroups(Communicator& grid, WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                       std::uint32_t vertices, GraphParts& made, bool withEdges = true);

// Calls `use(pool, part)` for each part: large ones have all workers, others one each.
template <typename Use>
Status ForEachPart(WorkerPool& pool, const GraphParts& parts, Use use) {
  constexpr std::size_t kLarge = 4096;  // vertices and ends of edges
  const auto sizeOf = [&](std::size_t part) { return parts[part].size + parts[part].Ends(); };
  std::vector<std::size_t> cuts{0};  // of the parts into jobs
  std::size_t waiting = 0;
  for (std::size_t part = 0; part < parts.Count(); ++part) {
    if (sizeOf(part) >= kLarge) {
      RETURN_IF_FAILED(use(pool, part));
    } else if ((waiting += sizeOf(part)) >= kLarge) {
      cuts.push_back(part + 1);
      waiting = 0;
    }
  }
  if (waiting > 0) cuts.push_back(parts.Count());
  std::atomic<std::size_t> next = 0;
  const std::size_t jobs = cuts.size() - 1;
  if (jobs == 0) return {};
  return pool.Run(std::min(jobs, pool.Size()), [&](Worker& worker) -> Status {
    WorkerPool alone(worker);
    for (std::size_t job; (job = next++) < jobs && !worker.MustStop();) {
      for (std::size_t part = cuts[job]; part < cuts[job + 1]; ++part) {
        if (sizeOf(part) < kLarge) RETURN_IF_FAILED(use(alone, part));
      }
    }
    return {};
  });
}

// A graph of groups of vertices: how many edges lead from one to another, and what is within them.
struct GroupedGraph : Adjacency {      // neighbours ascend
  std::vector<double> edges;           // to each of these
  std::vector<double> members, inner;  // vertices of each group and edges between them
};
// `groups` tells that of each vertex.
GroupedGraph GroupVertices(const GraphView& graph, std::span<const std::uint32_t> groups,
                           std::uint32_t count);

}  // namespace zolt
