// Exact percentiles of numeric columns, overall or by group. The p-th percentile is the value up to which p
// percent of the sorted values lie, or the mean of two adjacent values if exactly p percent lie up to the
// first.
#pragma once

#include <span>
#include <vector>

#include "engines/values/series.h"
#include "groups/group_by.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// The requested quantiles.
struct RequestedQuantiles {
  std::span<const double> percentages{};  // between 0 and 100, in any order
  // Alternatively the boundaries between so many parts of the sorted values, in descending order. All parts
  // have the same number of values, rounded up, except for the last ones.
  std::int32_t parts = 0;
  bool withStats = true;  // otherwise statistics of the series may be omitted

  std::size_t Count() const { return parts > 0 ? static_cast<std::size_t>(parts) - 1 : percentages.size(); }
};

// The percentiles of some columns for each group.
struct Percentiles {
  GroupKeys groups{{}};            // in the requested order; a single group without keys for all rows
  AreaVector<SummaryStats> stats;  // of each column in the first group, then in the second, ...
  AreaVector<double> values;       // for each of these one per quantile; missing without values
};

// The processes that get the result: the coordinator (others may get nothing), all processes, or each process
// the groups that it owns.
enum class ResultPlace { General, All, Owners };

// Fails like ScanGroups. Collective.
Status FindPercentiles(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                       const std::vector<const qjVar*>& columns, const RequestedQuantiles& cuts,
                       Percentiles& found, ResultPlace recipients = ResultPlace::All);

// Columns whose values are transformed, for all rows, with their statistics.
struct TransformedColumns {
  std::span<const ValueLocation> places;
  std::span<const SummaryStats> stats;
  ChangeValues change{};
};
// Returns the two adjacent values between which each percentile lies, column by column. They are equal if the
// percentile is one of the values. Collective; all processes get the same.
Status FindNeighbours(RequestContext& ccx, const VisibleTable& visible, const TransformedColumns& columns,
                      const RequestedQuantiles& cuts, std::vector<double>& neighbours);

// The groups that this process writes into a table: groups that all processes know are distributed over those
// that have rows.
struct OwnGroups {
  OwnGroups(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& all);

  GroupKeys keys;
  std::vector<std::uint32_t> numbers;  // group numbers in `all`
};

}  // namespace zolt
