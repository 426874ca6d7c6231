// Results of an aggregation: a table for each column, or a temporary table on the server.
#pragma once

#include "actions/groups/aggregation_plan.h"
#include "engines/aggregates/cells.h"
#include "results/table_reply.h"

namespace zolt {

struct AggregateResult {
  GroupBy groupBy;
  AggregatePlan plan;
  Groups<Cells> groups;
  TableReply results;
};

// Both functions are collective.
Status MakeAggregateTable(RequestContext& ccx, AggregateResult& answer);
Status MakeAggregateTables(RequestContext& ccx, const AggregateQuery& query, AggregateResult& answer);

}  // namespace zolt
