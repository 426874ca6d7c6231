// Parameters of an aggregation, and the plan that is derived from them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/groups/wire.h"
#include "engines/aggregates/windows.h"
#include "groups/group_by.h"
#include "request/parameters.h"

namespace zolt {

// A requested statistic of a column.
struct AggregateItem : AggItemParms {
  std::vector<double> percentiles;
  std::vector<double> compPercentiles;  // only logged
  Text missingText;
  Text texts[8];  // bounds and a threshold for texts, used instead of numbers
};

// Parameters of an aggregation request.
struct AggregateQuery : AggregateParms {
  std::vector<AggregateItem> statistics;
  Text edgeName;
  // The first text contains names of columns whose smallest values are requested. The second one, from our
  // own client only, contains the column names for the resulting table, one for each result in the order of
  // the statistics.
  Text generalTexts[8];

  void Describe(ParameterList& list);
};

// A number or a text.
struct KnownValue {
  double number = kMissing;
  std::string text{};
};

// A column of the result.
struct AggregateColumn {
  std::size_t place;             // index in `wanted`
  std::size_t item;              // index of the item or, for a smallest value, of its column
  const Aggregator* aggregator;  // null for a smallest value
  double percentage = kMissing;  // also set for quartiles
  int use = 0;                   // number of previous items with the same column and aggregator
  int inList = -1;               // index of a percentile in its list
  bool isText = false;
  Text name{};                        // in a table, if the client has chosen it
  std::optional<KnownValue> known{};  // if it isn't computed from the aggregate states of groups
  KnownValue missingValue{};          // replaces missing results
};

// What is computed from the rows, and the columns of the result.
struct AggregatePlan {
  std::vector<FormattedColumn> columns;  // of the items
  std::vector<const qjVar*> smallest;    // their smallest values are requested, too
  std::vector<Aggregate> wanted;
  std::vector<AggregateColumn> results;

  const qjVar* time = nullptr;
  WindowRule window;
  Gaps gaps = Gaps::Fill;
  StepLimit mostSteps = kAnySteps;
};

// Validates the parameters, fills in defaults, and adds the time steps to the group keys. Collective.
Status PlanAggregation(RequestContext& ccx, AggregateQuery& query, GroupBy& groupBy, AggregatePlan& plan);

}  // namespace zolt
