// The tables that tell what was found in a graph.
#pragma once

#include <array>
#include <vector>

#include "actions/graphs/wire.h"
#include "engines/graphs/measures.h"
#include "engines/graphs/rows.h"
#include "groups/group_by.h"
#include "request/temporary.h"

namespace zolt {

inline constexpr TextView kHypergroups = U"_HypGrp_";  // what their column is called, if no other is

// What tables are made of, the same in all processes.
struct FoundGraph {
  const GraphRows& rows;
  const GraphFindings& found;
  const GroupBy& groupBy;  // without columns all rows are one graph
  std::size_t valueWidth;  // of a vertex
  bool hasSpaces = false;
  Text hypergroupColumn{kHypergroups};
};

// Or with a number where a column has that name.
Text NameHypergroups(const std::vector<const qjVar*>& others);

// All of them are collective.

// The columns of an edge table, which has a row for each edge.
struct EdgeTable {
  std::vector<const qjVar*> attributes{};
  const qjVar *supply = nullptr, *demand = nullptr;
  bool isPartitioned = false;  // by hypergroups
};
Status MakeEdgeTable(RequestContext& ccx, const FoundGraph& graph, const std::vector<const qjVar*>& ends,
                     const EdgeTable& wanted, TemporaryTable& made);
// The rows themselves with their hypergroups.
Status MakeRowTable(RequestContext& ccx, const FoundGraph& graph, const std::vector<const qjVar*>& vertices,
                    const std::vector<const qjVar*>& others, TemporaryTable& made);
// Each edge of each row with what is known of both of its vertices.
Status MakePairTable(RequestContext& ccx, const FoundGraph& graph, const std::vector<const qjVar*>& others,
                     TemporaryTable& made);
Status MakeVertexTable(RequestContext& ccx, const FoundGraph& graph, TemporaryTable& made);
// No table of edges where there are none.
Status MakeStructureTables(RequestContext& ccx, const FoundGraph& graph, const GraphStructure& structure,
                           bool isFlat, TemporaryTable& nodes, TemporaryTable& edges);

// For requests about groups.
Status MakeJournalTable(RequestContext& ccx, TemporaryTable& made);

// The whole answer.
struct GraphAnswer {
  std::array<TemporaryTable, static_cast<std::size_t>(GraphTable::Count)> tables{};
  std::int64_t hypergroups = 0;

  TemporaryTable& operator[](GraphTable table) { return tables[static_cast<std::size_t>(table)]; }
};
Status SendGraph(RequestContext& ccx, Status status, GraphAnswer& answer, bool countsTables);

}  // namespace zolt
