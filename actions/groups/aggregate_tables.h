// What clients get of the statistics of groups: a table for each column, or one that stays here.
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

// Both are collective.
Status KeepAggregates(RequestContext& ccx, AggregateAnswer& answer);
Status MakeAggregateTables(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer);

}  // namespace zolt
