/*
 * Finds the connected components of a graph whose edges are spread over processes, and reshapes
 * such graphs. `FindHypergroups` turns the edges into sorted neighbour lists, which the last
 * process alone traverses; the order goes to all processes, while linked edges stay on the last
 * one until `DistributeEdges`. `GraphParts` keeps vertices part by part, and its edges name
 * neighbours by their number within the part. `Split` refines such parts by labels, whereas
 * `GroupVertices` merges vertices into a smaller weighted graph.
 */
#include "engines/graphs/graph.h"

#include <algorithm>
#include <numeric>
#include <ranges>

#include "engines/graphs/distribute_vertices.h"
#include "host/api/interruption.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/free_memory.h"
#include "sparse/move_records.h"

namespace zolt {
namespace {

constexpr std::size_t kVerticesOfAJob = 4096;

// The neighbours of each vertex in the order of traversal: first the sources of incoming edges, then the
// targets of outgoing ones, each in ascending order.
class Neighbours {
 public:
  // Each process builds the lists of some vertices, and the last one gets them all. Collective.
  Status Find(Communicator& grid, ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
              std::uint32_t vertices, bool areCounted) {
    // There are two matrix columns for each vertex.
    if (vertices >= std::uint32_t{1} << 31) return ZOLT_E_NO_MEMORY;
    const auto owners = static_cast<std::uint64_t>(grid.Size());
    // Rounds up, to agree with ownerOf below, which rounds down. With 10 vertices and 3 processes
    // the ranges begin at 0, 4 and 7: vertex 3 gives 9 / 10 = 0, vertex 4 gives 12 / 10 = 1. The
    // products need 64 bits.
    const auto beginOf = [&](std::uint64_t owner) {
      return static_cast<std::uint32_t>((owner * vertices + owners - 1) / owners);
    };
    // The reversed edges must exist before the move, since a process receives only the edges whose
    // row it owns and needs both directions to list all neighbours.
    RETURN_IF_FAILED(Agreed(grid, [&] { return AddOtherEnds(pool, edges, vertices); }));
    const auto ownerOf = [&](const GraphEdge& edge) { return edge.row * owners / vertices; };
    RETURN_IF_FAILED(MoveRecords(grid, ownerOf, edges));
    const auto rank = static_cast<std::uint64_t>(grid.Rank());
    RETURN_IF_FAILED(Agreed(grid, [&] {
      return ListNeighboursOf(pool, edges, beginOf(rank), beginOf(rank + 1), vertices, areCounted);
    }));
    RETURN_IF_FAILED(MoveToLast(grid, degrees));
    RETURN_IF_FAILED(MoveToLast(grid, all));
    if (areCounted) RETURN_IF_FAILED(MoveToLast(grid, counts));
    return Agreed(grid, [&] {
      CheckInterruption(degrees.size() * sizeof(std::size_t));
      begins.reserve(degrees.size() + 1);
      for (const std::uint32_t degree : degrees) begins.push_back(begins.back() + degree);
      FreeMemory(degrees);
      // Equal counts say nothing about which edges matter more, so they are dropped and their
      // common value is lost: 2, 2, 2 goes, 1, 2, 1 stays.
      const auto differs = [&](std::uint32_t count) { return count != counts.front(); };
      if (std::ranges::none_of(counts, differs)) FreeMemory(counts);
      return Status();
    });
  }
  std::span<const std::uint32_t> operator[](std::uint32_t vertex) const {
    return {all.data() + begins[vertex], begins[vertex + 1] - begins[vertex]};
  }
  // Whether the numbers of edges are unknown or all the same.
  bool HaveSameCounts() const { return counts.empty(); }
  // The number of edges to each neighbour.
  std::span<const std::uint32_t> CountsOf(std::uint32_t vertex) const {
    return {counts.data() + begins[vertex], begins[vertex + 1] - begins[vertex]};
  }

 private:
  // Adds each edge in reverse, so that the matrix row of a vertex has all its edges.
  static Status AddOtherEnds(ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                             std::uint32_t vertices) {
    // A column c below `vertices` stands for an edge from c, and `vertices` + t for one to t. With
    // 5 vertices, the edge {3, 1} stays in row 3 as column 1 and is added to row 1 as column 8.
    // Loops are removed first, so no vertex becomes its own neighbour.
    return RunJobs(pool, edges.size(), edges.size(), [&](std::size_t i) {
      std::vector<GraphEdge>& list = edges[i];
      std::erase_if(list, [](const GraphEdge& edge) { return edge.row == edge.column; });
      const std::size_t count = list.size();
      CheckCapacity(list, 2 * count);
      list.resize(2 * count);
      for (std::size_t k = 0; k < count; ++k) list[count + k] = {list[k].column, vertices + list[k].row, {}};
      return Status();
    });
  }
  // Builds the lists of the vertices from `begin` to `end`.
  Status ListNeighboursOf(ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges, std::uint32_t begin,
                          std::uint32_t end, std::uint32_t vertices, bool areCounted) {
    // The matrix has rows only for this process's vertices, so they count from `begin`. The true
    // number is restored as begin + row when the neighbours are listed.
    for (std::vector<GraphEdge>& list : edges) {
      for (GraphEdge& edge : list) edge.row -= begin;
    }
    SparseMatrix<NoValue> ends;
    // When edges are counted, repeated ones must remain separate entries, because ForEachNeighbour
    // counts entries.
    const auto merge = [areCounted](const NoValue&, const NoValue&) { return !areCounted; };
    RETURN_IF_FAILED(ends.Make(pool, edges, end - begin, 2 * vertices, merge));
    FreeMemory(edges);
    CheckInterruption(ends.Entries() * sizeof(std::uint32_t) * (areCounted ? 2 : 1));
    all.resize(ends.Entries());
    counts.resize(areCounted ? ends.Entries() : 0);
    degrees.resize(end - begin);
    // Each row writes from its own beginning in the matrix, so rows can be handled in parallel. It
    // has no more neighbours than entries, and thus never reaches into the next row.
    RETURN_IF_FAILED(ends.ForEachRow(pool, [&](std::uint32_t row, const SparseRow<NoValue>& its) {
      const std::size_t first = ends.BeginOf(row);
      std::size_t next = first;
      ForEachNeighbour(its.columns, begin + row, vertices, [&](std::uint32_t neighbour, std::size_t count) {
        if (areCounted) counts[next] = static_cast<std::uint32_t>(count);
        all[next++] = neighbour;
      });
      degrees[row] = static_cast<std::uint32_t>(next - first);
    }));
    // Closes the gaps from the first row on, so that a list only moves down, over places already
    // copied. If rows begin at 0 and 4 and the first has 3 neighbours, the second list moves from
    // 4 to 3. An empty `counts` is skipped.
    for (std::vector<std::uint32_t>* const list : {&all, &counts}) {
      auto next = list->begin();  // repeated edges leave gaps
      for (std::uint32_t row = 0; row < degrees.size() && !list->empty(); ++row) {
        next =
            std::copy_n(list->begin() + static_cast<std::ptrdiff_t>(ends.BeginOf(row)), degrees[row], next);
      }
      list->erase(next, list->end());
    }
    return {};
  }

  // Calls use(neighbour, count) with the number of edges to each neighbour of a vertex. Of two opposite
  // edges, the one that starts at the smaller vertex determines the order.
  template <typename Use>
  static void ForEachNeighbour(std::span<const std::uint32_t> columns, std::uint32_t vertex,
                               std::uint32_t vertices, Use use) {
    // The columns must be ascending. Both halves are walked in step, so a neighbour with edges in
    // both directions is found in linear time and reported once, with the sum of both counts.
    const auto middle = std::ranges::lower_bound(columns, vertices);
    const std::span incoming(columns.begin(), middle), outgoing(middle, columns.end());
    const auto visit = [&](auto some, std::uint32_t first, auto opposite, std::uint32_t firstOpposite) {
      auto other = opposite.begin();
      for (auto each = some.begin(); each != some.end();) {
        const std::uint32_t neighbour = *each - first;
        const auto begin = each;
        while (each != some.end() && *each - first == neighbour) ++each;
        while (other != opposite.end() && *other - firstOpposite < neighbour) ++other;
        const auto otherBegin = other;
        while (other != opposite.end() && *other - firstOpposite == neighbour) ++other;
        // Makes both ends choose the same one of two opposite edges. With 1 to 3 and 3 to 1,
        // vertex 3 reports 1 among the incoming and vertex 1 reports 3 among the outgoing, both
        // because of the edge from 1.
        const bool isFirst = first == 0 ? neighbour < vertex : vertex < neighbour;
        if (other == otherBegin || isFirst) {
          use(neighbour, static_cast<std::size_t>((each - begin) + (other - otherBegin)));
        }
      }
    };
    visit(incoming, 0, outgoing, vertices);
    visit(outgoing, vertices, incoming, 0);
  }

  std::vector<std::uint32_t> all, counts;  // of all vertices, concatenated
  std::vector<std::uint32_t> degrees;
  std::vector<std::size_t> begins{0};
};

// Depth-first traversal of all components.
Status Walk(const Neighbours& neighbours, std::uint32_t vertices, std::vector<std::uint32_t>& order,
            std::vector<std::uint32_t>& begins) {
  // A vertex is marked when it is put on the stack, not when it is taken off, so it can't wait
  // twice. The last neighbour is visited first: with the edges 0-1, 0-2 and 1-3 the order is 0, 2,
  // 1, 3. Components come in the order of their smallest vertices, and a vertex without neighbours
  // is one by itself.
  std::vector<bool> isKnown(vertices);
  std::vector<std::uint32_t> waiting;
  Effort effort;
  ReserveMemory(order, vertices);
  for (std::uint32_t first = 0; first < vertices; ++first) {
    if (isKnown[first]) continue;
    begins.push_back(static_cast<std::uint32_t>(order.size()));
    isKnown[first] = true;
    waiting.push_back(first);
    while (!waiting.empty()) {
      const std::uint32_t vertex = waiting.back();
      waiting.pop_back();
      order.push_back(vertex);
      effort.Spend(5 + neighbours[vertex].size());
      for (const std::uint32_t neighbour : neighbours[vertex]) {
        if (isKnown[neighbour]) continue;
        isKnown[neighbour] = true;
        waiting.push_back(neighbour);
      }
    }
  }
  // The end of the last component. Without vertices this is the only entry, which means no parts.
  begins.push_back(vertices);
  return {};
}

}  // namespace

// Needs each vertex exactly once, and begins that start with 0 and finish with the number of
// vertices. `places` becomes the inverse of `order`: with the order 0, 2, 1 and the begins 0, 2,
// 3, vertex 1 is number 0 of part 1.
void GraphParts::Arrange(std::vector<std::uint32_t> vertices, std::vector<std::uint32_t> partBegins) {
  order = std::move(vertices);
  begins = std::move(partBegins);
  CheckInterruption(order.size() * 2 * sizeof(std::uint32_t));
  places.resize(order.size());
  for (std::uint32_t part = 0; part < Count(); ++part) {
    for (std::uint32_t i = begins[part]; i < begins[part + 1]; ++i) {
      places[order[i]] = {part, i - begins[part]};
    }
  }
}

// Calls `visit` twice for each vertex, first to count and then to store, so it must name the same
// neighbours both times. Jobs call it concurrently. All neighbours must be in the vertex's own
// part, since only their number within the part is stored.
template <typename Visit>
Status GraphParts::Link(ThreadPool& pool, Visit visit) {
  CheckInterruption(order.size() * sizeof(std::size_t));
  edges.begins.assign(order.size() + 1, 0);
  const std::size_t jobs = (order.size() + kVerticesOfAJob - 1) / kVerticesOfAJob;
  const auto forEach = [&](auto use) {
    return RunJobs(pool, jobs, jobs, [&](std::size_t job) {
      const std::size_t first = job * kVerticesOfAJob;
      for (std::size_t i = first; i < std::min(first + kVerticesOfAJob, order.size()); ++i) use(i);
      return Status();
    });
  };
  // Counts go one place further on, so that the sums become begins: 2, 1 and 3 neighbours are kept
  // as 0, 2, 1, 3 and turn into 0, 2, 3, 6.
  RETURN_IF_FAILED(forEach(
      [&](std::size_t i) { visit(order[i], [count = &edges.begins[i + 1]](std::uint32_t) { ++*count; }); }));
  std::partial_sum(edges.begins.begin(), edges.begins.end(), edges.begins.begin());
  CheckInterruption(edges.begins.back() * sizeof(std::uint32_t));
  edges.neighbours.resize(edges.begins.back());
  return forEach([&](std::size_t i) {
    std::uint32_t* next = edges.neighbours.data() + edges.begins[i];
    visit(order[i], [&](std::uint32_t neighbour) { *next++ = places[neighbour].number; });
  });
}

// Collective. The last process has the edges beforehand. Either all processes get everything, or
// each gets the edges of whole parts, chosen by the part's number, so that no part is torn apart.
Status GraphParts::DistributeEdges(Communicator& grid, ThreadPool& pool, bool toAll) {
  const TaskGroup taskGroup(pool, &grid);
  std::size_t part = 0;  // ownerOf is called for ascending vertices, several times over
  const auto ownerOf = [&](std::uint32_t i) {
    if (i < begins[part]) part = 0;
    while (i >= begins[part + 1]) ++part;
    return OwnerOf(part, static_cast<std::size_t>(grid.Size()));
  };
  return taskGroup.Do([&]() -> Status {
    if (toAll) {
      RETURN_IF_FAILED(taskGroup.Broadcast(edges.begins));
      RETURN_IF_FAILED(taskGroup.Broadcast(edges.counts));
      return taskGroup.Broadcast(edges.neighbours);
    }
    const auto distribute = [&](const std::vector<std::uint32_t>& ofEnds, Adjacency& own) {
      GraphView all{static_cast<std::uint32_t>(order.size()), edges.begins.data(), ofEnds.data()};
      return DistributeVertices(taskGroup, ownerOf, all, own);
    };
    Adjacency counted;  // has counts in the place of neighbours
    bool areCounted = !edges.counts.empty();
    // Only the last process knows whether there are counts. The others must learn it to take part
    // in the same calls.
    taskGroup.BroadcastPlain(areCounted);
    // Counts have the same layout as neighbours and can travel in their place. They go first
    // because the second call gets `edges`, whose begins both calls use, as its result.
    if (areCounted) RETURN_IF_FAILED(distribute(edges.counts, counted));
    RETURN_IF_FAILED(distribute(edges.neighbours, edges));
    if (areCounted && !taskGroup.IsLast()) edges.counts = std::move(counted.neighbours);
    return {};
  });
}

// Afterwards one can still ask for the part and number of a vertex, but `Split` and `Link` no
// longer work, as they need the order.
void GraphParts::KeepPlacesOnly() {
  edges = {};
  FreeMemory(order);
}

// `made` must be another object, because this one's places and edges are still read while `made`
// is linked. Labels are indexed by vertex and start from 0 in each part; a label left out in
// between makes an empty part.
Status GraphParts::Split(ThreadPool& pool, std::span<const std::uint32_t> labels, bool withEdges,
                         GraphParts& made) const {
  std::vector<std::uint32_t> vertices(order.size()), ends{0}, next;
  for (std::size_t part = 0; part < Count(); ++part) {
    const std::span<const std::uint32_t> its = Vertices(part);
    next.assign(1, 0);
    for (const std::uint32_t vertex : its) {
      next.resize(std::max<std::size_t>(next.size(), labels[vertex] + 2));
      ++next[labels[vertex] + 1];
    }
    // A counting sort within the part, which keeps the order of vertices with equal labels. If the
    // part begins at 10 and its labels are 0, 1, 0, then `next` goes from 0, 2, 1 to 10, 12, 13.
    // The ends 12 and 13 must be saved before the next loop advances these numbers.
    next[0] = begins[part];
    std::partial_sum(next.begin(), next.end(), next.begin());
    ends.insert(ends.end(), next.begin() + 1, next.end());
    for (const std::uint32_t vertex : its) vertices[next[labels[vertex]]++] = vertex;
  }
  made.Arrange(std::move(vertices), std::move(ends));
  if (!withEdges) return {};
  // Edges between different labels are dropped. Stored neighbours are numbers within the old part,
  // so they are turned back into vertices, which `Link` then numbers within the new part.
  return made.Link(pool, [&](std::uint32_t vertex, auto use) {
    const auto [part, number] = places[vertex];
    const std::span<const std::uint32_t> its = Vertices(part);
    for (const std::uint32_t place : (*this)[part][number]) {
      if (labels[its[place]] == labels[vertex]) use(its[place]);
    }
  });
}

// Collective, and uses up `edges`. Afterwards all processes know the order and places of all
// vertices, but only the last has the edges, if they were asked for.
Status FindHypergroups(Communicator& grid, ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                       std::uint32_t vertices, GraphParts& made, StoredEdges stored) {
  Neighbours neighbours;
  RETURN_IF_FAILED(neighbours.Find(grid, pool, edges, vertices, stored == StoredEdges::Counted));
  const int last = grid.Size() - 1;
  const auto onLast = [&](auto step) {
    return Agreed(grid, [&] { return grid.Rank() == last ? step() : Status(); });
  };
  std::vector<std::uint32_t> order, begins;
  RETURN_IF_FAILED(onLast(
      [&] { return pool.Run(1, [&](PoolThread&) { return Walk(neighbours, vertices, order, begins); }); }));
  BroadcastWhole(grid, last, order);
  BroadcastWhole(grid, last, begins);
  RETURN_IF_FAILED(Agreed(grid, [&] {
    made.Arrange(std::move(order), std::move(begins));
    return Status();
  }));
  if (stored == StoredEdges::None) return {};
  return onLast([&]() -> Status {
    RETURN_IF_FAILED(made.Link(
        pool, [&](std::uint32_t vertex, auto use) { std::ranges::for_each(neighbours[vertex], use); }));
    if (neighbours.HaveSameCounts()) return {};
    std::vector<std::uint32_t>& counts = made.edges.counts;
    ReserveMemory(counts, made.edges.neighbours.size());
    // In the order in which `Link` stored the neighbours, so that each count has the same index as
    // its neighbour.
    for (const std::uint32_t vertex : made.order) {
      const std::span<const std::uint32_t> its = neighbours.CountsOf(vertex);
      counts.insert(counts.end(), its.begin(), its.end());
    }
    return {};
  });
}

GroupedGraph GroupVertices(const GraphView& graph, std::span<const std::uint32_t> groups, std::uint32_t count,
                           std::span<const double> weights) {
  GroupedGraph made;
  made.members.resize(count);
  made.inner.resize(count);
  std::vector<std::uint32_t> ends(count + 1), members(graph.size);  // members are grouped
  for (const std::uint32_t group : groups) ++ends[group + 1];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  // Moves each group's begin on to its end, which the loop below relies on. For the groups 1, 0, 1
  // `ends` starts as 0, 1, 3 and finishes with 1, 3 for the two groups, and the members are 1, 0,
  // 2.
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) members[ends[groups[vertex]]++] = vertex;

  // Merging never adds ends of edges, so this room suffices and the lists don't move while they
  // grow.
  const auto reserve = [&](auto& list) {
    ReserveMemory(list, graph.Ends());
    UseHugePages(list.data(), list.capacity() * sizeof(list[0]));
  };
  reserve(made.neighbours);
  reserve(made.edges);
  // Sums by neighbouring group, where 0 means not met yet; weights must therefore be positive.
  // Only the entries in `met` are reset, so a group costs time by its edges and not by the number
  // of groups.
  std::vector<double> edges(count);
  std::vector<std::uint32_t> met;
  Effort effort;
  for (std::uint32_t group = 0, i = 0; group < count; ++group) {
    for (; i < ends[group]; ++i) {
      const std::uint32_t vertex = members[i];
      ++made.members[group];
      effort.Spend(5 + graph[vertex].size());
      for (std::size_t end = graph.begins[vertex]; end < graph.begins[vertex + 1]; ++end) {
        const std::uint32_t other = groups[graph.neighbours[end]];
        if (edges[other] == 0) met.push_back(other);
        // The begins may start above 0 when the view is a piece of a larger graph, whereas the
        // weights start with its first edge.
        edges[other] += weights.empty() ? 1 : weights[end - graph.begins[0]];
      }
    }
    std::ranges::sort(met);
    for (const std::uint32_t other : met) {
      if (other == group) {
        made.inner[group] += edges[other] / 2;  // each edge was counted at both ends
      } else {
        made.neighbours.push_back(other);
        made.edges.push_back(edges[other]);
      }
      edges[other] = 0;
    }
    met.clear();
    made.begins.push_back(made.neighbours.size());
  }
  return made;
}

// Works in place and returns how many different numbers there are. Each must be below the size of
// the list, which is also the size of the table: 3, 1, 3, 0 becomes 0, 1, 0, 2 and returns 3.
std::uint32_t NumberByFirstUse(std::span<std::uint32_t> groups) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  std::vector<std::uint32_t> numbers(groups.size(), kNone);
  std::uint32_t count = 0;
  for (std::uint32_t& group : groups) {
    if (numbers[group] == kNone) numbers[group] = count++;
    group = numbers[group];
  }
  return count;
}

}  // namespace zolt
