// Results of an aggregation: a table for each column, or a temporary table on the server.
#pragma once

#include "actions/groups/aggregation_plan.h"
#include "engines/aggregates/cells.h"
#include "results/table_reply.h"

namespace zolt {

// The aggregates of all groups, and the tables that are created from them.
struct AggregateResult {
  GroupBy groupBy;
  AggregatePlan plan;
  Groups<Cells> groups;
  TableReply results;
};

// The number of steps whose tables can't be larger than a reply, so that more of them needn't be computed.
std::int64_t MostStepsOfReply(const RequestContext& ccx, const AggregateResult& aggregateResult);

// Both functions are collective.
Status MakeAggregateTable(RequestContext& ccx, AggregateResult& aggregateResult);
Status MakeAggregateTables(RequestContext& ccx, const AggregateQuery& query,
                           AggregateResult& aggregateResult);

}  // namespace zolt
