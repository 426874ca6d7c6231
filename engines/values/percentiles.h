// Percentiles of numeric columns in all rows or in each group, exactly as if the values were sorted: the
// value up to which so many percent of them lie, or the mean of two where these are just the ones below the
// second.
#pragma once

#include <span>
#include <vector>

#include "engines/values/series.h"
#include "groups/group_by.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/process/heap.h"

namespace zolt {

// Where values are wanted in a series.
struct Cuts {
  std::span<const double> percentages{};  // between 0 and 100, in any order
  // Or the boundaries between so many parts, from the one with the largest values on. All have the same
  // number of values, rounded up, but for the last ones.
  std::int32_t parts = 0;
  bool withStats = true;  // otherwise those of the series may be left out

  std::size_t Count() const { return parts > 0 ? static_cast<std::size_t>(parts) - 1 : percentages.size(); }
};

struct Percentiles {
  GroupKeys groups{{}};            // in the order that the request asks for; one without keys for all rows
  AreaVector<SummaryStats> stats;  // of each column in the first group, then in the second, ...
  AreaVector<double> values;       // for each of these one a cut; missing where it has no values
};

// Who needs what is found: the process that talks to the client, so that others may get nothing; all of them
// the same; or each the groups that it owns, for a table.
enum class KnownTo { General, All, TheirOwner };

// Fails as ScanGroups does. Collective.
Status FindPercentiles(RequestContext& ccx, const Work& work, GroupBy& groupBy,
                       const std::vector<const qjVar*>& columns, const Cuts& cuts, Percentiles& found,
                       KnownTo whom = KnownTo::All);

// Numbers that are made of columns, for all rows, with their statistics.
struct MadeColumns {
  std::span<const ValuePlace> places;
  std::span<const SummaryStats> stats;
  ChangeValues change{};
};
// The two neighbours between which each percentile lies, one column after the other. They are the same where
// it is a value. Collective; all processes get the same.
Status FindNeighbours(RequestContext& ccx, const Work& work, const MadeColumns& columns, const Cuts& cuts,
                      std::vector<double>& neighbours);

// Groups that all processes know, dealt among those that hold rows: what each of them is to write into a
// table.
struct OwnGroups {
  OwnGroups(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& all);

  GroupKeys keys;
  std::vector<std::uint32_t> numbers;  // among all groups
};

}  // namespace zolt
