// The graph that the rows of a table make.
//
// Each row links the values that it has in some columns: the first one to the second, that to the third, and
// so on. Values are vertices, and those of different namespaces or groups of rows are different ones.
//
//   GraphRows rows(ccx.Workers(), {.columns = {{caller, 0}, {called, 0}}});
//   RETURN_IF_FAILED(rows.Read(ccx));
//   rows.Vertices();        // in all processes
//   rows.ValueOf(17);
//   rows.edges;             // where the client is talked to
//
// Later passes over the same rows find their vertices again:
//
//   RowVertices row = rows.Reader();
//   row.Read(some);
//   row.ForEachEdge(i, [](VertexOfRow from, VertexOfRow to) { ... });
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engines/graphs/graph.h"
#include "groups/keys.h"
#include "groups/shared_keys.h"
#include "request/request.h"

namespace zolt {

struct VertexColumn {
  KeyColumn key;
  std::uint32_t space = 0;
};

struct GraphColumns {
  std::vector<VertexColumn> columns{};
  // The two ends of an edge: a row without the first one names nothing, and one without the second no edge.
  // Otherwise a row with a single value has an edge from that vertex to itself.
  bool areEnds = false;
  std::shared_ptr<const GroupKeys> groups{};  // each with a graph of its own; rows of others name nothing
};

struct VertexOfRow {
  static constexpr std::uint32_t kNone = TextKeys::kNone;

  std::uint32_t vertex = kNone;
  std::uint32_t column = 0;
};

// The vertices of some rows after the other. Serves one worker.
class RowVertices {
 public:
  // By their numbers in `itsKeys`, or by their places among those that wait for one.
  RowVertices(const GraphColumns& itsGraph, const TextKeys* itsKeys);

  WaitingKeys* waiting = nullptr;

  static constexpr std::uint16_t kNone = 0xFFFF;

  void Read(const SelectedRows& rows);

  // How many of the rows belong to the graph. They have numbers of their own here.
  std::size_t Count() const { return chosen.Size(); }
  // That of a row as it was read; kNone for others.
  std::uint16_t NumberOf(std::size_t row) const { return numberOf[row]; }
  std::uint32_t GroupOf(std::size_t row) const { return graph->groups ? groups[row] : 0; }
  VertexOfRow First(std::size_t row) const {
    for (std::uint32_t column = 0; column < levels.size(); ++column) {
      if (At(row, column) != VertexOfRow::kNone) return {At(row, column), column};
    }
    return {};
  }
  template <typename Use>
  void ForEachEdge(std::size_t row, Use use) const {
    const VertexOfRow first = First(row);
    VertexOfRow last = first;
    for (std::uint32_t column = first.column + 1; column < levels.size(); ++column) {
      if (At(row, column) == VertexOfRow::kNone) continue;
      const VertexOfRow next{At(row, column), column};
      use(last, next);
      last = next;
    }
    if (!graph->areEnds && last.column == first.column && first.vertex != first.kNone) use(first, first);
  }

 private:
  std::uint32_t At(std::size_t row, std::uint32_t column) const {
    return found[column * SelectedRows::kMost + row];
  }
  // Goes on with the rows whose numbers are below the limit.
  void KeepBelow(std::uint32_t limit, std::uint32_t* numbers, std::uint16_t* room);
  void Find(std::uint32_t column, std::uint32_t* numbers);
  std::string_view ValueOf(std::uint32_t column, std::size_t row, std::uint32_t level);

  const GraphColumns* graph;
  const TextKeys* keys;
  std::vector<std::optional<Levels>> levels;  // of columns whose values are no texts
  std::optional<GroupKeys> groupKeys;
  std::vector<std::uint32_t> groups, found;
  SelectedRows chosen;
  std::uint16_t places[2][SelectedRows::kMost];
  std::uint16_t numberOf[SelectedRows::kMost];
  std::string grouped;  // values behind the numbers of their groups
};

class GraphRows {
 public:
  GraphRows(WorkerPool& workers, GraphColumns itsColumns)
      : columns(std::move(itsColumns)), pool(workers), keys(workers) {}

  // Collective.
  Status Read(RequestContext& ccx);
  Status Read(Communicator& grid, const RowSource& rows);

  // Numbered group by group, by their values and then by their namespaces.
  std::uint32_t Vertices() const { return keys.All().Size(); }
  std::string_view ValueOf(std::uint32_t vertex) const;
  std::uint32_t SpaceOf(std::uint32_t vertex) const { return keys.All()[vertex].kind; }
  std::uint32_t GroupOf(std::uint32_t vertex) const;

  RowVertices Reader() const { return {columns, &keys.All()}; }

  const GraphColumns columns;
  std::vector<std::vector<GraphEdge>> edges;  // as rows have them, in any order

 private:
  Status FindEdges(const RowSource& rows);

  WorkerPool& pool;
  SharedKeys keys;
};

}  // namespace zolt
