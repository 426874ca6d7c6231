// What a client wants to know of the groups and steps of a table, from its parameters to what engines take.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/groups/wire.h"
#include "engines/aggregates/windows.h"
#include "groups/group_by.h"
#include "request/parameters.h"

namespace zolt {

struct AggregateItem : AggItemParms {
  std::vector<double> percentiles;
  std::vector<double> compPercentiles;  // only shown
  Text missingText;
  Text texts[8];  // bounds and a threshold for texts, which stand in place of numbers
};

struct AggregateQuestion : AggregateParms {
  std::vector<AggregateItem> statistics;
  Text edgeName;
  // The first one names columns whose smallest values are wanted. Our own client may name in the second one
  // the columns of the table that it wants, one for each result in the order of the statistics.
  Text generalTexts[8];

  void Describe(ParameterList& list);
};

struct KnownValue {
  double number = kMissing;
  std::string text{};
};

// A column of the result.
struct AggregateColumn {
  std::size_t place;             // of what it shows, among what is wanted
  std::size_t item;              // whose it is, or the column whose smallest value it shows
  const Aggregator* aggregator;  // null for a smallest value
  double percentage = kMissing;  // of quartiles, too
  int use = 0;                   // how often the item's column has had the same aggregator before
  int inList = -1;               // place of a percentile
  bool isText = false;
  Text name{};                        // in a table, where the client has chosen it
  std::optional<KnownValue> known{};  // where it doesn't come from parts of groups
  KnownValue ofNothing{};             // shown in the place of what has no value
};

struct AggregatePlan {
  std::vector<FormattedColumn> columns;  // of the items
  std::vector<const qjVar*> smallest;    // whose smallest values are wanted, too
  std::vector<Aggregate> wanted;
  std::vector<AggregateColumn> results;

  const qjVar* time = nullptr;
  WindowRule window;
  Gaps gaps = Gaps::Fill;
};

// Checks the question, puts in what it leaves out, and adds its steps to the groups. Collective.
Status PlanAggregation(RequestContext& ccx, AggregateQuestion& question, GroupBy& groupBy,
                       AggregatePlan& plan);

}  // namespace zolt
