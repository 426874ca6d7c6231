// Results of an aggregation: a table for each column, or a temporary table on the server.
#pragma once

#include "actions/groups/aggregate_question.h"
#include "engines/aggregates/cells.h"
#include "results/answer.h"

namespace zolt {

struct AggregateAnswer {
  GroupBy groupBy;
  AggregatePlan plan;
  Groups<Cells> groups;
  TableAnswer results;
};

// Both functions are collective.
Status KeepAggregates(RequestContext& ccx, AggregateAnswer& answer);
Status MakeAggregateTables(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer);

}  // namespace zolt
