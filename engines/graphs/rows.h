// The graph that the rows of a table make.
//
// Each row links the values that it has in some columns: the first one to the second, that to the third, and
// so on. Values are vertices, and those of different namespaces or groups of rows are different ones.
//
//   GraphRows rows(ccx.Workers(), {.columns = {{caller, 0}, {called, 0}}});
//   RETURN_IF_FAILED(rows.Read(ccx));
//   rows.Vertices();  // in all processes, each of which has names for some of them
//   rows.FindEdges(edges);  // those of the rows of this process
//
// Later passes over the same rows find their vertices again:
//
//   RowVertices row = rows.Reader();
//   row.Read(some);
//   row.ForEachEdge(i, [&](VertexOfRow from, VertexOfRow to) { use(to.vertex, row.ValueOf(i, to)); });
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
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
  // Row by row lies there a number for each column.
  RowVertices(const GraphColumns& itsGraph, std::uint32_t* itsNumbers);

  // Vertices aren't known yet: they get their places among those that wait for a number.
  WaitingKeys* waiting = nullptr;

  static constexpr std::uint16_t kNone = 0xFFFF;

  void Read(const SelectedRows& rows);

  // How many of the rows belong to the graph. They have numbers of their own here.
  std::size_t Count() const { return chosen.Size(); }
  // That of a row as it was read; kNone for others.
  std::uint16_t NumberOf(std::size_t row) const { return numberOf[row]; }
  std::uint32_t GroupOf(std::size_t row) const { return graph->groups ? groups[row] : 0; }
  VertexOfRow First(std::size_t row) const { return FirstOf(At(row), graph->columns.size()); }
  std::string_view ValueOf(std::size_t row, VertexOfRow vertex) const { return ValueOf(row, vertex.column); }
  template <typename Use>
  void ForEachEdge(std::size_t row, Use use) const {
    ForEachEdge(*graph, At(row), use);
  }
  template <typename Use>
  static void ForEachEdge(const GraphColumns& graph, const std::uint32_t* numbers, Use use) {
    const auto columns = static_cast<std::uint32_t>(graph.columns.size());
    const VertexOfRow first = FirstOf(numbers, columns);
    VertexOfRow last = first;
    for (std::uint32_t column = first.column + 1; column < columns; ++column) {
      if (numbers[column] == VertexOfRow::kNone) continue;
      const VertexOfRow next{numbers[column], column};
      use(last, next);
      last = next;
    }
    if (!graph.areEnds && last.column == first.column && first.vertex != first.kNone) use(first, first);
  }

 private:
  static VertexOfRow FirstOf(const std::uint32_t* numbers, std::size_t columns) {
    for (std::uint32_t column = 0; column < columns; ++column) {
      if (numbers[column] != VertexOfRow::kNone) return {numbers[column], column};
    }
    return {};
  }
  std::uint32_t* At(std::size_t row) const {
    return numbers + static_cast<std::size_t>(chosen.Number(row)) * graph->columns.size();
  }
  std::string_view ValueOf(std::size_t row, std::uint32_t column) const;
  void FindTexts(std::uint32_t column);
  void WriteNumbers(std::uint32_t column);
  void AddToWaiting(std::uint32_t column);
  // Goes on with the rows that are wanted.
  template <typename IsWanted>
  void Keep(IsWanted isWanted, std::uint16_t* room);

  const GraphColumns* graph;
  std::uint32_t* numbers;
  std::vector<std::optional<Levels>> levels;  // of columns whose values are no texts
  std::vector<std::uint32_t> levelsOfRows;
  std::vector<std::string> written;  // texts of the rows, in columns with too many numbers for levels
  std::optional<GroupKeys> groupKeys;
  std::vector<std::uint32_t> groups;
  SelectedRows chosen;
  std::uint16_t places[2][SelectedRows::kMost];
  std::uint16_t numberOf[SelectedRows::kMost];
  std::string grouped;  // a value behind the number of its group
};

class GraphRows {
 public:
  GraphRows(WorkerPool& workers, GraphColumns itsColumns)
      : columns(std::move(itsColumns)), pool(workers), keys(workers) {}

  // Collective.
  Status Read(RequestContext& ccx);
  Status Read(Communicator& grid, const RowSource& rows);

  // Numbered group by group, by their values and then by their namespaces.
  std::uint32_t Vertices() const { return keys.Total(); }
  // Each process that holds rows knows some that follow each other: what they are called, and so on.
  std::uint32_t FirstKnown() const { return keys.First(); }
  std::uint32_t Known() const { return keys.All().Size(); }
  std::string_view ValueOf(std::uint32_t vertex) const;
  std::uint32_t SpaceOf(std::uint32_t vertex) const { return KeyOf(vertex).kind; }
  std::uint32_t GroupOf(std::uint32_t vertex) const;

  RowVertices Reader() const { return {columns, numbers.get()}; }
  // As the rows of this process have them, in any order.
  Status FindEdges(std::vector<std::vector<GraphEdge>>& edges) const;

  const GraphColumns columns;

 private:
  TextKey KeyOf(std::uint32_t vertex) const { return keys.All()[vertex - keys.First()]; }
  Status FindVertices(Communicator& grid, const RowSource& rows);
  // Calls use(job, begin, end) for some rows after the other.
  template <typename Use>
  Status ForRows(Use use) const;
  template <typename NumberOf>
  void Renumber(std::size_t begin, std::size_t end, NumberOf numberOf);

  WorkerPool& pool;
  SharedKeys keys;
  std::size_t rowCount = 0;                  // of this process
  std::unique_ptr<std::uint32_t[]> numbers;  // of vertices: for each row and column one, or kNone
};

}  // namespace zolt
