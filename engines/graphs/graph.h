// Undirected graphs that are divided into parts without edges between them: connected components, which are
// called hypergroups, or communities within these.
//
//   GraphParts hypergroups;
//   RETURN_IF_FAILED(FindHypergroups(grid, pool, edges, vertices, hypergroups));
//   const GraphView graph = hypergroups[0];
//   for (const std::uint32_t neighbour : graph[7]) ...;
//   hypergroups.Vertices(0)[7];  // its number in the whole graph
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/grid.h"
#include "sparse/sparse_matrix.h"
#include "threads/pool.h"

namespace zolt {

// One part, whose vertices are numbered from 0. Adjacency lists in compressed sparse row format.
struct GraphView {
  std::uint32_t size;
  const std::size_t* begins;  // of the neighbours of each vertex, then the end
  const std::uint32_t* neighbours;
  const std::uint32_t* counts = nullptr;  // number of edges to each neighbour; null: one to each

  std::span<const std::uint32_t> operator[](std::uint32_t vertex) const {
    return {neighbours + begins[vertex], begins[vertex + 1] - begins[vertex]};
  }
  std::size_t Ends() const { return begins[size] - begins[0]; }  // two for each edge
};

// Owns the lists of a GraphView.
struct Adjacency {
  std::vector<std::size_t> begins{0};
  std::vector<std::uint32_t> neighbours;
  std::vector<std::uint32_t> counts{};  // as in GraphView; may be empty

  GraphView View() const {
    return {static_cast<std::uint32_t>(begins.size() - 1), begins.data(), neighbours.data(),
            counts.empty() ? nullptr : counts.data()};
  }
};

// Which edges of a graph are stored.
enum class StoredEdges : std::uint8_t {
  None,
  Distinct,  // repeated and opposite edges count once
  Counted,   // the same, with the number of edges between two vertices
};

// The parts of a graph, with the numbers of their vertices. Initially only the last process of a grid has the
// edges; DistributeEdges distributes them.
class GraphParts {
 public:
  std::size_t Count() const { return begins.size() - 1; }
  GraphView operator[](std::size_t part) const {
    GraphView graph = edges.View();
    graph.size = begins[part + 1] - begins[part];
    graph.begins += begins[part];
    return graph;
  }
  std::span<const std::uint32_t> Vertices(std::size_t part) const {
    return std::span(order).subspan(begins[part], begins[part + 1] - begins[part]);
  }
  // Returns the process that works on a part. The last process, which has no rows, gets a part with more than
  // half of the vertices.
  std::size_t OwnerOf(std::size_t part, std::size_t processes) const {
    const std::size_t begin = begins[part], end = begins[part + 1];
    return 2 * (end - begin) > order.size() ? processes - 1 : (begin + end) / 2 * processes / order.size();
  }
  struct Place {
    std::uint32_t part, number;  // within the part
  };
  const Place& PlaceOf(std::uint32_t vertex) const { return places[vertex]; }

  // Sends the edges to the owners of the parts, or all edges to all processes. Collective.
  Status DistributeEdges(Communicator& grid, ThreadPool& pool, bool toAll);
  void KeepPlacesOnly();
  // Divides each part by the labels of its vertices, which are numbers from 0 on. `withEdges` is only
  // possible in the last process.
  Status Split(ThreadPool& pool, std::span<const std::uint32_t> labels, bool withEdges,
               GraphParts& made) const;

 private:
  friend Status FindHypergroups(Communicator& grid, ThreadPool& pool,
                                std::vector<std::vector<SparseEntry<NoValue>>>& edges, std::uint32_t vertices,
                                GraphParts& made, StoredEdges stored);

  // `vertices` lists the vertices part by part, and `partBegins` the start of each part and the end.
  void Arrange(std::vector<std::uint32_t> vertices, std::vector<std::uint32_t> partBegins);
  // Builds the adjacency lists. `visit(vertex, use)` must call `use(neighbour)` for each neighbour within the
  // vertex's part.
  template <typename Visit>
  Status Link(ThreadPool& pool, Visit visit);

  std::vector<std::uint32_t> order, begins{0};
  std::vector<Place> places;  // by vertex
  Adjacency edges;            // in the order of `order`; neighbours are numbered within their part
};

// An edge as read from a row: from vertex `column` to vertex `row`.
using GraphEdge = SparseEntry<NoValue>;

// Finds connected components, numbered by their first vertices. Vertices of a component are in the order of a
// depth-first traversal. Loops are ignored. Each process passes some of the edges, and all get the
// components. Collective.
Status FindHypergroups(Communicator& grid, ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                       std::uint32_t vertices, GraphParts& made, StoredEdges stored = StoredEdges::Distinct);

inline constexpr std::size_t kWorthAllThreads = 4096;  // vertices and edge ends

// Calls `use(pool, part)` for each part. Parts from the size `large` on use all threads, one after the other;
// the others use one thread each.
template <typename Use>
Status ForEachPart(ThreadPool& pool, const GraphParts& parts, Use use, std::size_t large = kWorthAllThreads) {
  const auto sizeOf = [&](std::size_t part) { return parts[part].size + parts[part].Ends(); };
  std::vector<std::size_t> cuts{0};  // of the parts into jobs
  std::size_t waiting = 0;
  for (std::size_t part = 0; part < parts.Count(); ++part) {
    if (sizeOf(part) >= large) {
      RETURN_IF_FAILED(use(pool, part));
    } else if ((waiting += sizeOf(part)) >= kWorthAllThreads) {
      cuts.push_back(part + 1);
      waiting = 0;
    }
  }
  if (waiting > 0) cuts.push_back(parts.Count());
  std::atomic<std::size_t> next = 0;
  const std::size_t jobs = cuts.size() - 1;
  if (jobs == 0) return {};
  return pool.Run(std::min(jobs, pool.Size()), [&](PoolThread& thread) -> Status {
    ThreadPool alone(thread);
    for (std::size_t job; (job = next++) < jobs && !thread.MustStop();) {
      for (std::size_t part = cuts[job]; part < cuts[job + 1]; ++part) {
        if (sizeOf(part) < large) RETURN_IF_FAILED(use(alone, part));
      }
    }
    return {};
  });
}

// The quotient graph of groups of vertices, with the number of edges between groups and within them.
struct GroupedGraph : Adjacency {      // neighbours are in ascending order
  std::vector<double> edges;           // to each neighbour
  std::vector<double> members, inner;  // number of vertices of each group, and of edges between them
};
// `groups` has the group of each vertex. `weights` may have the number of edges to each neighbour.
GroupedGraph GroupVertices(const GraphView& graph, std::span<const std::uint32_t> groups, std::uint32_t count,
                           std::span<const double> weights = {});

// Numbers groups in the order of their first occurrence. Returns their number.
std::uint32_t NumberByFirstUse(std::span<std::uint32_t> groups);

}  // namespace zolt
