// Grouped aggregation. An action only needs an accumulator:
//
//   struct Sales {  // of one group
//     double sum = 0;
//     void AddRow(const SelectedRows& rows, std::size_t i) { sum += NumberAt(rows.Row(i) + 8); }
//     void Merge(const Sales& other) { sum += other.sum; }
//   };
//
//   GroupBy groupBy;
//   RETURN_IF_FAILED(ReadGroupBy(ccx, groupBy));  // the client's keys; Add appends the action's own ones
//   Groups<PartPerGroup<Sales>> sales;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<Sales>(), sales));
//   for (const GroupPlace group : OrderGroups(sales, groupBy.orders)) {
//     Write(sales.Text(group, 0), sales[group].sum);
//   }
//
// ColumnsPerGroup computes statistics of many columns; parts.h explains how to write other aggregate states.
#pragma once

#include "groups/by_value.h"
#include "groups/crowded.h"
#include "groups/group_by.h"
#include "groups/over_grid.h"
#include "groups/pass.h"
#include "groups/rows_for_owners.h"
#include "groups/sorted_pass.h"

namespace zolt {

// Whether a pass may leave all rows to the owners of their groups. With two processes, the only worker
// process owns all groups anyway. A limit on levels or groups is checked during the pass.
inline bool MayLeaveGroups(RequestContext& ccx, const GroupBy& groupBy) {
  return ccx.Grid().Size() > 2 && groupBy.mergeLimit == 0 && !groupBy.IsTooMany(kNoGroup);
}

// Finds the groups by value and then merges those with equal texts. Sets `mayBeAll` to false if there are
// more values than the request allows texts.
template <typename Parts>
Status FindByValue(RequestContext& ccx, const RowSource& rows, const GroupBy& groupBy,
                   std::span<const KeyColumn> keys, const Parts& fresh, Groups<Parts>& found, bool& mayBeAll,
                   bool* areLeft) {
  Groups<Parts> byValue(keys, fresh, found.partitions.size());
  GroupPass<Parts> pass(ccx.Workers(), rows, keys, nullptr, areLeft && MayLeaveGroups(ccx, groupBy));
  const auto mayContinue = [&](const GroupKeys& some) {
    std::vector<bool> tooManyLevels(keys.size());
    const bool isTooMany = MarkCrowded(groupBy, some, tooManyLevels) && groupBy.IsTooMany(some.Size());
    return mayBeAll = mayBeAll && !isTooMany && std::ranges::count(tooManyLevels, true) == 0;
  };
  RETURN_IF_FAILED(pass.Run(byValue, fresh, mayContinue));
  if (areLeft) *areLeft = pass.AreLeft();
  return mayBeAll && !pass.AreLeft() ? GroupByTexts(ccx.Workers(), byValue, found) : Status();
}

// Finds the groups of this process. If `areLeft` isn't null, the rows may be left to the owners of their
// groups; then it is set to true and no groups are returned.
template <typename Parts>
Status FindGroups(RequestContext& ccx, const Work& work, const GroupBy& groupBy, const Parts& fresh,
                  Groups<Parts>& found, std::vector<bool>& tooManyLevels, bool* areLeft = nullptr) {
  RowSource rows;
  RETURN_IF_FAILED(FindRows(ccx, work, rows));
  RETURN_IF_FAILED(LookForCrowded(rows, groupBy, tooManyLevels));
  if (std::ranges::count(tooManyLevels, true) > 0) return {};
  if constexpr (TakesAnyOrder<Parts>) {
    const std::vector<KeyColumn> keys = KeysByValue(groupBy);
    bool mayBeAll = !keys.empty();
    if (mayBeAll) {
      RETURN_IF_FAILED(FindByValue(ccx, rows, groupBy, keys, fresh, found, mayBeAll, areLeft));
    }
    if (mayBeAll) return {};
  }
  GroupPass<Parts> pass(ccx.Workers(), rows, groupBy.keys, groupBy.chosen.get(),
                        areLeft && MayLeaveGroups(ccx, groupBy));
  bool isTooMany = false;
  const auto mayContinue = [&](const GroupKeys& keys) {
    isTooMany |= MarkCrowded(groupBy, keys, tooManyLevels) && groupBy.IsTooMany(keys.Size());
    return !isTooMany && std::ranges::count(tooManyLevels, true) == 0;
  };
  RETURN_IF_FAILED(pass.Run(found, fresh, mayContinue));
  if (areLeft) *areLeft = pass.AreLeft();
  return isTooMany ? ZOLT_W_GROUP_LIMIT : Status();
}

// Replaces the groups found by this process with those that it owns, computed from the rows of all processes.
// Collective.
template <typename Parts>
Status FindOwnGroups(RequestContext& ccx, const Work& work, const GroupBy& groupBy, const Parts& fresh,
                     Groups<Parts>& found) {
  const std::vector<KeyColumn> byValue = KeysByValue(groupBy);
  const std::vector<KeyColumn>& keys = byValue.empty() ? groupBy.keys : byValue;
  const std::size_t partitions = PartitionCount(ccx.Grid());
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    found = Groups<Parts>(keys, fresh, partitions);
    return FindRows(ccx, work, rows);
  }));
  RETURN_IF_FAILED(RowsForOwners<Parts>(ccx, rows, keys, fresh).Send(found));
  if (byValue.empty()) return {};
  return Agreed(ccx, [&] {
    Groups<Parts> values = std::exchange(found, Groups<Parts>(groupBy.keys, fresh, partitions));
    return GroupByTexts(ccx.Workers(), values, found);
  });
}

// Predicts whether sorting is faster than hashing. Groups whose rows can't be sorted count as neither many
// nor few. Collective.
template <typename Parts>
Status ForeseeSorting(RequestContext& ccx, const Work& work, const GroupBy& groupBy, const Parts& fresh,
                      GroupForecast& forecast) {
  if constexpr (CanKeepRows<Parts> && TakesAnyOrder<Parts>) {
    if (MayKeepRows(fresh)) return IsWorthSorting(ccx, work, groupBy, KeepsValues(fresh), forecast);
  }
  return {};
}

// Aggregates by sorting if there are many groups. If it doesn't set groupBy.sorted, it hasn't done anything.
// Collective.
template <typename Parts>
Status SortIfMany(RequestContext& ccx, const Work& work, GroupBy& groupBy, const GroupForecast& forecast,
                  const Parts& fresh, Groups<Parts>& found) {
  if constexpr (CanKeepRows<Parts> && TakesAnyOrder<Parts>) {
    if (!forecast.areMany) return {};
    SortedPass pass(ccx, work, groupBy, forecast);
    groupBy.sorted = pass.IsInOrder() ? Sorted::AsWanted : Sorted::Otherwise;
    return pass.Run(fresh, found);
  }
  return {};
}

// With few groups, creating the usual number of partitions would take longer than the aggregation. On grids
// the number must be constant, since it determines the owners.
template <typename Parts>
std::size_t PartitionCount(Communicator& grid, const GroupBy& groupBy, const GroupForecast& forecast,
                           const Parts& fresh) {
  constexpr std::size_t kFewPartitions = 8;
  const bool isLittle = forecast.areFew && !KeepsValues(fresh) && !groupBy.keys.back().axis;
  return isLittle && grid.Size() == 1 ? kFewPartitions : PartitionCount(grid);
}

// Groups the rows of `work` that a request sees. Fails with ZOLT_W_GROUP_LIMIT if the number of groups
// reaches the limit. Numeric columns with too many levels are divided into bins; `groupBy` is updated
// accordingly. Collective.
template <typename Parts>
Status ScanGroups(RequestContext& ccx, const Work& work, GroupBy& groupBy, const Parts& fresh,
                  Groups<Parts>& found, GroupsAt place) {
  GroupForecast forecast;
  if (groupBy.maySort) RETURN_IF_FAILED(ForeseeSorting(ccx, work, groupBy, fresh, forecast));
  groupBy.sorted = Sorted::No;
  RETURN_IF_FAILED(SortIfMany(ccx, work, groupBy, forecast, fresh, found));
  const bool areSorted = groupBy.sorted != Sorted::No;
  if (areSorted && place == GroupsAt::TheirOwner) return {};
  groupBy.sorted = Sorted::No;
  const std::size_t partitions = PartitionCount(ccx.Grid(), groupBy, forecast, fresh);
  while (!areSorted) {
    std::vector<bool> tooManyLevels(groupBy.keys.size());
    bool areLeft = false;
    const Status status = AttemptTogether(ccx.Grid(), [&] {
      found = Groups<Parts>(groupBy.keys, fresh, partitions);
      return FindGroups(ccx, work, groupBy, fresh, found, tooManyLevels, &areLeft);
    });
    double leaving = areLeft;  // number of processes that have left their rows
    RETURN_IF_FAILED(TellAgreed(ccx, status, AddOverGrid(ccx.Grid(), status, std::span(&leaving, 1))));
    if constexpr (CanKeepRows<Parts>) {
      if (leaving > 0) RETURN_IF_FAILED(FindOwnGroups(ccx, work, groupBy, fresh, found));
    }
    RETURN_IF_FAILED(FindCrowded(ccx, groupBy, found.AllKeys(), tooManyLevels));
    if (std::ranges::count(tooManyLevels, true) == 0) break;
    found = {};
    RETURN_IF_FAILED(DivideIntoBins(ccx, work, tooManyLevels, groupBy));
  }
  if constexpr (!KeepsAllRows<Parts>) {  // these stay distributed
    RETURN_IF_FAILED(MergeOverGrid(ccx, found, place));
  }
  if (place == GroupsAt::General) {
    return AtGeneral(ccx, [&] { return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status(); });
  }
  const std::int64_t count = ccx.Grid().Sum(static_cast<std::int64_t>(found.Size()));
  return groupBy.IsTooMany(static_cast<std::size_t>(count)) ? ZOLT_W_GROUP_LIMIT : Status();
}
template <typename Parts>
Status ScanGroups(RequestContext& ccx, GroupBy& groupBy, const Parts& fresh, Groups<Parts>& found,
                  GroupsAt place = GroupsAt::General) {
  return ScanGroups(ccx, ccx.work, groupBy, fresh, found, place);
}

// One of several groupings, each with its own rows. It must not have a merge limit.
template <typename Parts>
struct WantedGroups {
  const Work* work;
  const GroupBy* groupBy;
  Groups<Parts>* found;
};
// Computes several groupings with the same number of synchronizations as a single one. Collective.
template <typename Parts>
Status ScanGroupings(RequestContext& ccx, std::span<const WantedGroups<Parts>> groupings, const Parts& fresh,
                     GroupsAt place) {
  const std::size_t partitions = PartitionCount(ccx.Grid(), groupings.size());
  std::vector<Groups<Parts>*> all;
  const auto find = [&]() -> Status {
    for (const auto& [work, groupBy, found] : groupings) {
      std::vector<bool> tooManyLevels(groupBy->keys.size());
      *found = Groups<Parts>(groupBy->keys, fresh, partitions);
      RETURN_IF_FAILED(FindGroups(ccx, *work, *groupBy, fresh, *found, tooManyLevels));
      all.push_back(found);
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, find));
  RETURN_IF_FAILED(MergeOverGrid(ccx, std::span<Groups<Parts>* const>(all), place));
  std::vector<double> counts;
  for (const Groups<Parts>* const groups : all) counts.push_back(static_cast<double>(groups->Size()));
  AddOverGrid(ccx.Grid(), counts);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    if (groupings[i].groupBy->IsTooMany(static_cast<std::size_t>(counts[i]))) return ZOLT_W_GROUP_LIMIT;
  }
  return {};
}

}  // namespace zolt
