// Reads a graph from the rows of a table.
//
// Vertices are the values of some columns. Each row has edges from its first value to the second, from that
// to the third, and so on. Equal values in different namespaces or groups of rows are different vertices.
//
//   GraphRows rows(ccx.Threads(), {.columns = {{caller, 0}, {called, 0}}});
//   RETURN_IF_FAILED(rows.Read(ccx));
//   rows.Vertices();  // number of vertices in all processes
//   rows.FindEdges(edges);  // from the rows of this process
//
// Later passes over the same rows can look up their vertices:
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
#include "request/request.h"
#include "sparse/shared_keys.h"

namespace zolt {

// A column whose values are vertices, and the number of its namespace.
struct VertexColumn {
  KeyColumn key;
  std::uint32_t space = 0;
};

// The columns that define a graph.
struct GraphColumns {
  std::vector<VertexColumn> columns{};
  // The columns are source and target: a row without a source is ignored, and one without a target has no
  // edge. Otherwise a row with a single value has an edge from that vertex to itself.
  bool areEnds = false;
  // Each group has its own graph; rows of other groups are ignored.
  std::shared_ptr<const GroupKeys> groups{};
};

// A vertex of a row, and the column that contains it.
struct VertexOfRow {
  static constexpr std::uint32_t kNone = TextKeys::kNone;

  std::uint32_t vertex = kNone;
  std::uint32_t column = 0;
};

// Reads the vertices of batches of rows. Not thread-safe.
class RowVertices {
 public:
  // `itsNumbers` has an element for each row and column.
  RowVertices(const GraphColumns& itsGraph, std::uint32_t* itsNumbers);

  // Set while vertices have no numbers yet: new vertices are added here, and their positions are returned
  // instead.
  BufferedKeys* newVertices = nullptr;

  static constexpr std::uint16_t kNone = 0xFFFF;

  void Read(const SelectedRows& rows);

  // Number of rows in the batch that belong to the graph. These are numbered from 0.
  std::size_t Count() const { return chosen.Size(); }
  // Converts the position of a row in the batch to its number; kNone if it doesn't belong to the graph.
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
  void AddNewVertices(std::uint32_t column);
  // Removes the other rows from the batch.
  template <typename IsWanted>
  void FilterRows(IsWanted isWanted, std::uint16_t* room);

  const GraphColumns* graph;
  std::uint32_t* numbers;
  std::vector<std::optional<Levels>> levels;  // of columns with formatted values
  std::vector<std::uint32_t> levelsOfRows;
  // Formatted texts of the batch, for columns with too many distinct numbers for `levels`.
  std::vector<std::string> written;
  std::optional<GroupKeys> groupKeys;
  std::vector<std::uint32_t> groups;
  SelectedRows chosen;
  std::uint16_t places[2][SelectedRows::kMost];
  std::uint16_t numberOf[SelectedRows::kMost];
  std::string grouped;  // a value, preceded by its group number
};

// The vertices of all rows of this process.
class GraphRows {
 public:
  GraphRows(ThreadPool& threads, GraphColumns itsColumns)
      : columns(std::move(itsColumns)), pool(threads), keys(threads) {}

  // Reads the vertices of all rows. Collective.
  Status Read(RequestContext& ccx);
  Status Read(Communicator& grid, const RowSource& rows);

  // The number of vertices. They are ordered by group, value and namespace.
  std::uint32_t Vertices() const { return keys.Total(); }
  // Each process that has rows knows the names of a range of vertices.
  std::uint32_t FirstKnown() const { return keys.First(); }
  std::uint32_t Known() const { return keys.All().Size(); }
  std::string_view ValueOf(std::uint32_t vertex) const;
  std::uint32_t SpaceOf(std::uint32_t vertex) const { return KeyOf(vertex).kind; }
  std::uint32_t GroupOf(std::uint32_t vertex) const;

  RowVertices Reader() const { return {columns, numbers.get()}; }
  // Returns the edges of the rows of this process, in any order.
  Status FindEdges(std::vector<std::vector<GraphEdge>>& edges) const;

  const GraphColumns columns;

 private:
  TextKey KeyOf(std::uint32_t vertex) const { return keys.All()[vertex - keys.First()]; }
  Status FindVertices(Communicator& grid, const RowSource& rows);
  // Calls use(job, begin, end) for ranges of rows, in parallel.
  template <typename Use>
  Status ForRows(Use use) const;
  template <typename NumberOf>
  void Renumber(std::size_t begin, std::size_t end, NumberOf numberOf);

  ThreadPool& pool;
  SharedKeys keys;
  std::size_t rowCount = 0;                  // of this process
  std::unique_ptr<std::uint32_t[]> numbers;  // vertex of each row and column, or kNone
};

}  // namespace zolt
