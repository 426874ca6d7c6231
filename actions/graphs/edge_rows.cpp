// Connected components and measures of a graph whose rows each name both ends of an edge.
#include <algorithm>

#include "actions/graphs/graph_tables.h"
#include "actions/graphs/wishes.h"
#include "request/parameters.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct GraphQuestion : QJPLIM_GRAPH_PARMS {
  std::vector<const qjVar*> columns[kColumns];  // at most one each
  Text formats;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_GRAPH_PARMS>(*this);
    for (std::size_t i = 0; i < kColumns; ++i) {
      if (counts[i] <= 0) continue;
      i < kFirstAttribute ? list.Columns(columns[i], nameLengths[i], 1)
                          : list.NumericColumns(columns[i], nameLengths[i], 1);
    }
    list.Elements(formats, formatNamesLength);
  }
};

// Vertices are identified by the texts of their values.
GraphColumns ColumnsOf(const std::vector<const qjVar*>& ends) {
  GraphColumns graph{.areEnds = true};
  for (const qjVar* const end : ends) {
    const auto width = static_cast<std::size_t>(end->length);
    graph.columns.push_back({{.place = PlaceOf(*end), .width = width}});
  }
  return graph;
}

Status Compute(RequestContext& ccx, Parameters<GraphQuestion>& question, GraphAnswer& answer) {
  std::vector<const qjVar*> ends;
  GraphWishes wishes;
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    for (const auto* const columns :
         {&question.columns[question.kSource], &question.columns[question.kTarget]}) {
      ends.insert(ends.end(), columns->begin(), columns->end());
    }
    if (ends.size() < 2) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
    for (const qjVar* const end : ends) {
      if (end->type == qjVar::kNumeric) {
        return ccx.journal->Report(ZOLT_E_VAR_TYPE, {TextView(end->name)});
      }
    }
    SettleCommunities(question.numbers, question.options);
    return ReadGraphWishes(ccx, question.options, question.numbers, question.sizes, wishes);
  }));
  if (!question.graphOutput) return {};

  GraphRows rows(ccx.Workers(), ColumnsOf(ends));
  GraphFindings found;
  RETURN_IF_FAILED(MeasureRows(ccx, wishes, rows, found));
  answer.hypergroups = found.hypergroups.back();
  const GroupBy all;
  const FoundGraph graph{rows, found, all,
                         static_cast<std::size_t>(std::max(ends[0]->length, ends[1]->length))};
  EdgeTable edges{.isPartitioned = question.redistribute != 0};
  const auto only = [&](std::size_t i) {
    return question.columns[i].empty() ? nullptr : question.columns[i][0];
  };
  for (std::size_t i = question.kFirstAttribute; i < question.kSupply; ++i) {
    if (only(i)) edges.attributes.push_back(only(i));
  }
  edges.supply = only(question.kSupply);
  edges.demand = only(question.kDemand);
  RETURN_IF_FAILED(MakeEdgeTable(ccx, graph, ends, edges, answer[GraphTable::Rows]));
  return MakeVertexTable(ccx, graph, answer[GraphTable::Vertices]);
}

}  // namespace

Status Graph(RequestContext& ccx) {
  Parameters<GraphQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  if (ccx.header.subAction <= 0) return {};  // the limit excludes all vertices
  GraphAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendGraph(ccx, status, answer, !(question.numbers.flags & GraphNumbers::kWide));
}

}  // namespace zolt
