#include "engines/graphs/graph.h"

#include <algorithm>
#include <numeric>

#include "host/api/interruption.h"

namespace zolt {
namespace {

constexpr std::size_t kVerticesOfAJob = 4096;

// Neighbours as a walk takes them: first those where an edge to the vertex begins, then those where one of
// its own ends, each in their order. A column is twice the neighbour, and one more for the latter. Of two
// opposite edges the one counts that begins at the smaller vertex.
template <typename Use>
void ForNeighbours(const SparseMatrix<NoValue>& ends, std::uint32_t vertex, Use use) {
  const std::span<const std::uint32_t> columns = ends[vertex].columns;
  for (const std::uint32_t isOut : {0u, 1u}) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const std::uint32_t neighbour = columns[i] >> 1;
      if ((columns[i] & 1) != isOut) continue;
      const bool isOpposite = isOut ? i > 0 && columns[i - 1] == columns[i] - 1
                                    : i + 1 < columns.size() && columns[i + 1] == columns[i] + 1;
      if (!isOpposite || (vertex > neighbour) != (isOut == 1)) use(neighbour);
    }
  }
}

// Each edge at both of its ends.
Status FindEnds(WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges, std::uint32_t vertices,
                SparseMatrix<NoValue>& ends) {
  if (vertices >= std::uint32_t{1} << 31) return ZOLT_E_NO_MEMORY;  // columns are twice as many
  RETURN_IF_FAILED(RunJobs(pool, edges.size(), edges.size(), [&](std::size_t i) {
    std::vector<GraphEdge>& list = edges[i];
    std::erase_if(list, [](const GraphEdge& edge) { return edge.row == edge.column; });
    const std::size_t count = list.size();
    AskForRoom(list, 2 * count);
    list.resize(2 * count);
    for (std::size_t k = 0; k < count; ++k) {
      const auto [to, from, none] = list[k];
      list[k] = {to, 2 * from, {}};
      list[count + k] = {from, 2 * to + 1, {}};
    }
    return Status();
  }));
  RETURN_IF_FAILED(ends.Make(pool, edges, vertices, 2 * vertices));
  edges.clear();
  return {};
}

}  // namespace

Status GraphParts::Make(WorkerPool& pool, std::vector<std::uint32_t> vertices,
                        std::vector<std::uint32_t> partBegins, const TellNeighbours& tell) {
  order = std::move(vertices);
  begins = std::move(partBegins);
  CheckInterruption(order.size() * 4 * sizeof(std::uint32_t));
  partOf.resize(order.size());
  placeOf.resize(order.size());
  for (std::uint32_t part = 0; part < Count(); ++part) {
    for (std::uint32_t i = begins[part]; i < begins[part + 1]; ++i) {
      partOf[order[i]] = part;
      placeOf[order[i]] = i - begins[part];
    }
  }
  neighbourBegins.assign(order.size() + 1, 0);
  const std::size_t jobs = (order.size() + kVerticesOfAJob - 1) / kVerticesOfAJob;
  const auto forEach = [&](auto use) {
    return RunJobs(pool, jobs, jobs, [&](std::size_t job) {
      const std::size_t first = job * kVerticesOfAJob;
      for (std::size_t i = first; i < std::min(first + kVerticesOfAJob, order.size()); ++i) use(i);
      return Status();
    });
  };
  RETURN_IF_FAILED(forEach([&](std::size_t i) {
    std::size_t count = 0;
    tell(order[i], [&](std::uint32_t) { ++count; });
    neighbourBegins[i + 1] = count;
  }));
  std::partial_sum(neighbourBegins.begin(), neighbourBegins.end(), neighbourBegins.begin());
  CheckInterruption(neighbourBegins.back() * sizeof(std::uint32_t));
  neighbours.resize(neighbourBegins.back());
  return forEach([&](std::size_t i) {
    std::uint32_t* next = neighbours.data() + neighbourBegins[i];
    tell(order[i], [&](std::uint32_t neighbour) { *next++ = placeOf[neighbour]; });
  });
}

Status GraphParts::Split(WorkerPool& pool, std::span<const std::uint32_t> labels, GraphParts& made) const {
  std::vector<std::uint32_t> vertices(order.size()), ends{0}, next;
  for (std::size_t part = 0; part < Count(); ++part) {
    const std::span<const std::uint32_t> its = Vertices(part);
    next.assign(1, 0);
    for (const std::uint32_t vertex : its) {
      next.resize(std::max<std::size_t>(next.size(), labels[vertex] + 2));
      ++next[labels[vertex] + 1];
    }
    next[0] = begins[part];
    std::partial_sum(next.begin(), next.end(), next.begin());
    ends.insert(ends.end(), next.begin() + 1, next.end());
    for (const std::uint32_t vertex : its) vertices[next[labels[vertex]]++] = vertex;
  }
  return made.Make(pool, std::move(vertices), std::move(ends), [&](std::uint32_t vertex, const auto& use) {
    const std::span<const std::uint32_t> its = Vertices(partOf[vertex]);
    for (const std::uint32_t place : (*this)[partOf[vertex]][placeOf[vertex]]) {
      if (labels[its[place]] == labels[vertex]) use(its[place]);
    }
  });
}

Status FindHypergroups(WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges, std::uint32_t vertices,
                       GraphParts& made) {
  SparseMatrix<NoValue> ends;
  RETURN_IF_FAILED(FindEnds(pool, edges, vertices, ends));
  std::vector<std::uint32_t> order, begins;
  RETURN_IF_FAILED(pool.Run(1, [&](Worker&) {
    std::vector<bool> isKnown(vertices);
    std::vector<std::uint32_t> waiting;
    Effort effort;
    AskForRoom(order, vertices);
    order.reserve(vertices);
    for (std::uint32_t first = 0; first < vertices; ++first) {
      if (isKnown[first]) continue;
      begins.push_back(static_cast<std::uint32_t>(order.size()));
      isKnown[first] = true;
      waiting.push_back(first);
      while (!waiting.empty()) {
        const std::uint32_t vertex = waiting.back();
        waiting.pop_back();
        order.push_back(vertex);
        effort.Spend(5 + ends[vertex].columns.size());
        ForNeighbours(ends, vertex, [&](std::uint32_t neighbour) {
          if (isKnown[neighbour]) return;
          isKnown[neighbour] = true;
          waiting.push_back(neighbour);
        });
      }
    }
    begins.push_back(vertices);
    return Status();
  }));
  return made.Make(pool, std::move(order), std::move(begins),
                   [&](std::uint32_t vertex, const auto& use) { ForNeighbours(ends, vertex, use); });
}

GroupedGraph GroupVertices(const GraphView& graph, std::span<const std::uint32_t> groups, std::uint32_t count,
                           const GroupedGraph* held) {
  GroupedGraph made;
  made.members.resize(count);
  made.inner.resize(count);
  std::vector<std::uint32_t> ends(count + 1), members(graph.size);  // group by group
  for (const std::uint32_t group : groups) ++ends[group + 1];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) members[ends[groups[vertex]]++] = vertex;

  std::vector<double> edges(count);
  std::vector<std::uint32_t> met;
  Effort effort;
  for (std::uint32_t group = 0, i = 0; group < count; ++group) {
    for (; i < ends[group]; ++i) {
      const std::uint32_t vertex = members[i];
      made.members[group] += held ? held->members[vertex] : 1;
      if (held) made.inner[group] += held->inner[vertex];
      effort.Spend(5 + graph[vertex].size());
      for (std::size_t k = graph.begins[vertex]; k < graph.begins[vertex + 1]; ++k) {
        const std::uint32_t other = groups[graph.neighbours[k]];
        if (edges[other] == 0) met.push_back(other);
        edges[other] += held ? held->edges[k] : 1;
      }
    }
    std::ranges::sort(met);
    for (const std::uint32_t other : met) {
      if (other == group) {
        made.inner[group] += edges[other] / 2;  // each was met at both of its ends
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

}  // namespace zolt
