// Connected components and measures of a graph whose rows each name both ends of an edge.
#include <algorithm>

#include "actions/graphs/graph_query.h"
#include "actions/graphs/graph_tables.h"
#include "request/parameters.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct EdgeGraphQuery : QJPLIM_GRAPH_PARMS {
  std::vector<const qjVar*> columns[kColumns];  // at most one each

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_GRAPH_PARMS>(*this);
    for (std::size_t i = 0; i < kColumns; ++i) {
      if (counts[i] <= 0) continue;
      i < kFirstAttribute ? list.Columns(columns[i], nameLengths[i], 1)
                          : list.NumericColumns(columns[i], nameLengths[i], 1);
    }
    list.Formats(formatNamesLength);
  }
};

// Describes the columns with the ends of edges. Vertices are identified by the texts of their values.
GraphColumns ColumnsOf(const std::vector<const qjVar*>& ends) {
  GraphColumns graph{.areEnds = true};
  for (const qjVar* const end : ends) {
    const auto width = static_cast<std::size_t>(end->length);
    graph.columns.push_back({{.place = PlaceOf(*end), .width = width}});
  }
  return graph;
}

Status Compute(RequestContext& ccx, Parameters<EdgeGraphQuery>& query, GraphTables& result) {
  std::vector<const qjVar*> ends;
  GraphQuery graphQuery;
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    for (const auto* const columns : {&query.columns[query.kSource], &query.columns[query.kTarget]}) {
      ends.insert(ends.end(), columns->begin(), columns->end());
    }
    if (ends.size() < 2) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
    for (const qjVar* const end : ends) {
      if (end->type == qjVar::kNumeric) {
        return ccx.journal->Report(ZOLT_E_VAR_TYPE, {TextView(end->name)});
      }
    }
    CompleteCommunityOptions(query.numbers, query.options);
    return ReadGraphQuery(ccx, query.options, query.numbers, query.sizes, graphQuery);
  }));
  if (!query.graphOutput) return {};

  GraphRows rows(ccx.Threads(), ColumnsOf(ends));
  GraphResults found;
  RETURN_IF_FAILED(MeasureRows(ccx, graphQuery, rows, found));
  result.hypergroups = found.hypergroups.back();
  const GroupBy all;
  const GraphInput graph{rows, found, all,
                         static_cast<std::size_t>(std::max(ends[0]->length, ends[1]->length))};
  EdgeTable edges{.isPartitioned = query.redistribute != 0};
  const auto only = [&](std::size_t i) { return query.columns[i].empty() ? nullptr : query.columns[i][0]; };
  for (std::size_t i = query.kFirstAttribute; i < query.kSupply; ++i) {
    if (only(i)) edges.attributes.push_back(only(i));
  }
  edges.supply = only(query.kSupply);
  edges.demand = only(query.kDemand);
  RETURN_IF_FAILED(MakeEdgeTable(ccx, graph, ends, edges, result[GraphTable::Rows]));
  return MakeVertexTable(ccx, graph, result[GraphTable::Vertices]);
}

}  // namespace

Status Graph(RequestContext& ccx) {
  Parameters<EdgeGraphQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  if (ccx.header.subAction <= 0) return {};  // the limit excludes all vertices
  GraphTables result;
  const Status status = Compute(ccx, query, result);
  return SendGraph(ccx, status, result, !(query.numbers.flags & GraphNumbers::kWide));
}

}  // namespace zolt
