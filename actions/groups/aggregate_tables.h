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

// Both functions are collective.
Status MakeAggregateTable(RequestContext& ccx, AggregateResult& aggregateResult);
Status MakeAggregateTables(RequestContext& ccx, const AggregateQuery& query,
                           AggregateResult& aggregateResult);

}  // namespace zolt
