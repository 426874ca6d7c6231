// Percentiles of numeric columns in all rows or in each group, exactly as if the values were sorted: the
// value up to which so many percent of them lie, or the mean of two where these are just the ones below the
// second.
#pragma once

#include <span>
#include <vector>

#include "groups/group_by.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"

namespace zolt {

struct Percentiles {
  GroupKeys groups{{}};             // in the order that the request asks for; one without keys for all rows
  std::vector<SummaryStats> stats;  // of each column in the first group, then in the second, ...
  std::vector<double> values;       // for each of these one a percentage; missing where it has no values
};

// `percentages` lie between 0 and 100, in any order. Fails as ScanGroups does. Collective; all processes get
// the same.
Status FindPercentiles(RequestContext& ccx, GroupBy& groupBy, const std::vector<const qjVar*>& columns,
                       std::span<const double> percentages, Percentiles& found);

}  // namespace zolt
