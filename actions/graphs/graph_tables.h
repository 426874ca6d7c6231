// Tables with the results of graph requests.
#pragma once

#include <array>
#include <vector>

#include "actions/graphs/wire.h"
#include "engines/graphs/graph_rows.h"
#include "engines/graphs/measures.h"
#include "groups/group_by.h"
#include "request/temporary.h"

namespace zolt {

inline constexpr TextView kHypergroups = U"_HypGrp_";  // default name of the column with hypergroups

// Input of the tables, identical in all processes.
struct GraphInput {
  const GraphRows& rows;
  const GraphResults& found;
  const GroupBy& groupBy;  // without columns, all rows form one graph
  std::size_t valueWidth;  // maximum width of a vertex's value
  bool hasSpaces = false;
  Text hypergroupColumn{kHypergroups};
};

// Returns the default name, or one with a number if a column has that name already.
Text NameHypergroups(const std::vector<const qjVar*>& carriedColumns);

// All functions below are collective.

// Options of an edge table, which has a row for each edge.
struct EdgeTable {
  std::vector<const qjVar*> attributes{};
  const qjVar *supply = nullptr, *demand = nullptr;
  bool isPartitioned = false;  // by hypergroup
};
Status MakeEdgeTable(RequestContext& ccx, const GraphInput& graph, const std::vector<const qjVar*>& ends,
                     const EdgeTable& wanted, TemporaryTable& newTable);
// The input rows with their hypergroups.
Status MakeRowTable(RequestContext& ccx, const GraphInput& graph, const std::vector<const qjVar*>& vertices,
                    const std::vector<const qjVar*>& carriedColumns, TemporaryTable& newTable);
// A row for each edge of each input row, with the measures of both vertices.
Status MakePairTable(RequestContext& ccx, const GraphInput& graph,
                     const std::vector<const qjVar*>& carriedColumns, TemporaryTable& newTable);
Status MakeVertexTable(RequestContext& ccx, const GraphInput& graph, TemporaryTable& newTable);
// Creates no edge table if there are no edges.
Status MakeStructureTables(RequestContext& ccx, const GraphInput& graph, const GraphStructure& structure,
                           bool isFlat, TemporaryTable& nodes, TemporaryTable& edges);

// For requests with groups.
Status MakeJournalTable(RequestContext& ccx, TemporaryTable& newTable);

// The complete result.
struct GraphTables {
  std::array<TemporaryTable, static_cast<std::size_t>(GraphTable::Count)> tables{};
  std::int64_t hypergroups = 0;

  TemporaryTable& operator[](GraphTable table) { return tables[static_cast<std::size_t>(table)]; }
};
Status SendGraph(RequestContext& ccx, Status status, GraphTables& result, bool countsTables);

}  // namespace zolt
