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
//   Groups<StatePerGroup<Sales>> sales;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, StatePerGroup<Sales>(), sales));
//   for (const GroupPlace group : OrderGroups(sales, groupBy.orders)) {
//     Write(sales.Text(group, 0), sales[group].sum);
//   }
//
// ColumnsPerGroup computes statistics of many columns; groups/aggregate_states.h explains how to write other
// aggregate states.
#pragma once

#include "groups/by_value.h"
#include "groups/group_by.h"
#include "groups/hash_aggregation.h"
#include "groups/merge_groups.h"
#include "groups/row_repartitioning.h"
#include "groups/sort_aggregation.h"
#include "groups/too_many_levels.h"

namespace zolt {

// Whether rows may be sent to the owners of their groups before they are aggregated. With two processes, the
// only worker process owns all groups anyway. A limit on levels or groups is checked during the pass.
inline bool MayRepartition(RequestContext& ccx, const GroupBy& groupBy) {
  return ccx.Grid().Size() > 2 && groupBy.mergeLimit == 0 && !groupBy.IsTooMany(kNoGroup);
}

// Finds the groups by value and then merges those with equal texts. Sets `mayBeAll` to false if there are
// more values than the request allows texts.
template <typename States>
Status FindByValue(RequestContext& ccx, const RowSource& rows, const GroupBy& groupBy,
                   std::span<const KeyColumn> keys, const States& fresh, Groups<States>& found,
                   bool& mayBeAll, bool* mustRepartition) {
  Groups<States> byValue(keys, fresh, found.partitions.size());
  HashAggregation<States> pass(ccx.Threads(), rows, keys, nullptr,
                               mustRepartition && MayRepartition(ccx, groupBy));
  const auto mayContinue = [&](const GroupKeys& some) {
    std::vector<bool> tooManyLevels(keys.size());
    const bool isTooMany = MarkTooManyLevels(groupBy, some, tooManyLevels) && groupBy.IsTooMany(some.Size());
    return mayBeAll = mayBeAll && !isTooMany && std::ranges::count(tooManyLevels, true) == 0;
  };
  RETURN_IF_FAILED(pass.Run(byValue, fresh, mayContinue));
  if (mustRepartition) *mustRepartition = pass.MustRepartition();
  return mayBeAll && !pass.MustRepartition() ? GroupByTexts(ccx.Threads(), byValue, found) : Status();
}

// Finds the groups of this process. If `mustRepartition` isn't null, it is set to true when sending the rows
// to the owners of their groups is faster; then no groups are returned.
template <typename States>
Status FindGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                  const States& fresh, Groups<States>& found, std::vector<bool>& tooManyLevels,
                  bool* mustRepartition = nullptr) {
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, rows));
  RETURN_IF_FAILED(SampleTooManyLevels(rows, groupBy, tooManyLevels));
  if (std::ranges::count(tooManyLevels, true) > 0) return {};
  if constexpr (TakesAnyOrder<States>) {
    const std::vector<KeyColumn> keys = KeysByValue(groupBy);
    bool mayBeAll = !keys.empty();
    if (mayBeAll) {
      RETURN_IF_FAILED(FindByValue(ccx, rows, groupBy, keys, fresh, found, mayBeAll, mustRepartition));
    }
    if (mayBeAll) return {};
  }
  HashAggregation<States> pass(ccx.Threads(), rows, groupBy.keys, groupBy.chosen.get(),
                               mustRepartition && MayRepartition(ccx, groupBy));
  bool isTooMany = false;
  const auto mayContinue = [&](const GroupKeys& keys) {
    isTooMany |= MarkTooManyLevels(groupBy, keys, tooManyLevels) && groupBy.IsTooMany(keys.Size());
    return !isTooMany && std::ranges::count(tooManyLevels, true) == 0;
  };
  RETURN_IF_FAILED(pass.Run(found, fresh, mayContinue));
  if (mustRepartition) *mustRepartition = pass.MustRepartition();
  return isTooMany ? ZOLT_W_GROUP_LIMIT : Status();
}

// Replaces the groups found by this process with those that it owns, computed from the rows of all processes.
// Collective.
template <typename States>
Status FindOwnGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                     const States& fresh, Groups<States>& found) {
  const std::vector<KeyColumn> byValue = KeysByValue(groupBy);
  const std::vector<KeyColumn>& keys = byValue.empty() ? groupBy.keys : byValue;
  const std::size_t partitions = PartitionCount(ccx.Grid());
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    found = Groups<States>(keys, fresh, partitions);
    return OpenVisibleRows(ccx, visible, rows);
  }));
  RETURN_IF_FAILED(RowRepartitioning<States>(ccx, rows, keys, fresh).Send(found));
  if (byValue.empty()) return {};
  return Agreed(ccx, [&] {
    Groups<States> values = std::exchange(found, Groups<States>(groupBy.keys, fresh, partitions));
    return GroupByTexts(ccx.Threads(), values, found);
  });
}

// Predicts whether sorting is faster than hashing. Groups whose rows can't be sorted count as neither many
// nor few. Collective.
template <typename States>
Status PredictSorting(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                      const States& fresh, GroupForecast& forecast) {
  if constexpr (CanBufferRows<States> && TakesAnyOrder<States>) {
    if (MayBufferRows(fresh))
      return PredictSortAggregation(ccx, visible, groupBy, StoresValues(fresh), forecast);
  }
  return {};
}

// Aggregates by sorting if there are many groups. If it doesn't set groupBy.sorted, it hasn't done anything.
// Collective.
template <typename States>
Status SortIfMany(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                  const GroupForecast& forecast, const States& fresh, Groups<States>& found) {
  if constexpr (CanBufferRows<States> && TakesAnyOrder<States>) {
    if (!forecast.areMany) return {};
    SortAggregation pass(ccx, visible, groupBy, forecast);
    groupBy.sorted = pass.IsInOrder() ? Sorted::AsWanted : Sorted::Otherwise;
    return pass.Run(fresh, found);
  }
  return {};
}

// With few groups, creating the usual number of partitions would take longer than the aggregation. On grids
// the number must be constant, since it determines the owners.
template <typename States>
std::size_t PartitionCount(Communicator& grid, const GroupBy& groupBy, const GroupForecast& forecast,
                           const States& fresh) {
  constexpr std::size_t kFewPartitions = 8;
  const bool isLittle = forecast.areFew && !StoresValues(fresh) && !groupBy.keys.back().axis;
  return isLittle && grid.Size() == 1 ? kFewPartitions : PartitionCount(grid);
}

// Groups the rows of `visible` that a request sees. Fails with ZOLT_W_GROUP_LIMIT if the number of groups
// reaches the limit. Numeric columns with too many levels are divided into bins; `groupBy` is updated
// accordingly. Collective.
template <typename States>
Status ScanGroups(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, const States& fresh,
                  Groups<States>& found, GroupsAt place) {
  GroupForecast forecast;
  if (groupBy.maySort) RETURN_IF_FAILED(PredictSorting(ccx, visible, groupBy, fresh, forecast));
  groupBy.sorted = Sorted::No;
  RETURN_IF_FAILED(SortIfMany(ccx, visible, groupBy, forecast, fresh, found));
  const bool areSorted = groupBy.sorted != Sorted::No;
  if (areSorted && place == GroupsAt::Owners) return {};
  groupBy.sorted = Sorted::No;
  const std::size_t partitions = PartitionCount(ccx.Grid(), groupBy, forecast, fresh);
  while (!areSorted) {
    std::vector<bool> tooManyLevels(groupBy.keys.size());
    bool mustRepartition = false;
    const Status status = AttemptCollective(ccx.Grid(), [&] {
      found = Groups<States>(groupBy.keys, fresh, partitions);
      return FindGroups(ccx, visible, groupBy, fresh, found, tooManyLevels, &mustRepartition);
    });
    double repartitioning = mustRepartition;  // number of processes that prefer it
    RETURN_IF_FAILED(
        ReportAgreed(ccx, status, AddOverGrid(ccx.Grid(), status, std::span(&repartitioning, 1))));
    if constexpr (CanBufferRows<States>) {
      if (repartitioning > 0) RETURN_IF_FAILED(FindOwnGroups(ccx, visible, groupBy, fresh, found));
    }
    RETURN_IF_FAILED(FindTooManyLevels(ccx, groupBy, found.AllKeys(), tooManyLevels));
    if (std::ranges::count(tooManyLevels, true) == 0) break;
    found = {};
    RETURN_IF_FAILED(DivideIntoBins(ccx, visible, tooManyLevels, groupBy));
  }
  if constexpr (!NeedsAllRows<States>) {  // otherwise the rows stay where they are
    RETURN_IF_FAILED(MergeOverGrid(ccx, found, place));
  }
  if (place == GroupsAt::General) {
    return AtGeneral(ccx, [&] { return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status(); });
  }
  const std::int64_t count = ccx.Grid().Sum(static_cast<std::int64_t>(found.Size()));
  return groupBy.IsTooMany(static_cast<std::size_t>(count)) ? ZOLT_W_GROUP_LIMIT : Status();
}
template <typename States>
Status ScanGroups(RequestContext& ccx, GroupBy& groupBy, const States& fresh, Groups<States>& found,
                  GroupsAt place = GroupsAt::General) {
  return ScanGroups(ccx, ccx.visible, groupBy, fresh, found, place);
}

// One of several groupings, each with its own rows. It must not have a merge limit.
template <typename States>
struct GroupingQuery {
  const VisibleTable* visible;
  const GroupBy* groupBy;
  Groups<States>* found;
};
// Computes several groupings with the same number of synchronizations as a single one. Collective.
template <typename States>
Status ScanGroupings(RequestContext& ccx, std::span<const GroupingQuery<States>> groupings,
                     const States& fresh, GroupsAt place) {
  const std::size_t partitions = PartitionCount(ccx.Grid(), groupings.size());
  std::vector<Groups<States>*> all;
  const auto find = [&]() -> Status {
    for (const auto& [visible, groupBy, found] : groupings) {
      std::vector<bool> tooManyLevels(groupBy->keys.size());
      *found = Groups<States>(groupBy->keys, fresh, partitions);
      RETURN_IF_FAILED(FindGroups(ccx, *visible, *groupBy, fresh, *found, tooManyLevels));
      all.push_back(found);
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, find));
  RETURN_IF_FAILED(MergeOverGrid(ccx, std::span<Groups<States>* const>(all), place));
  std::vector<double> counts;
  for (const Groups<States>* const groups : all) counts.push_back(static_cast<double>(groups->Size()));
  AddOverGrid(ccx.Grid(), counts);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    if (groupings[i].groupBy->IsTooMany(static_cast<std::size_t>(counts[i]))) return ZOLT_W_GROUP_LIMIT;
  }
  return {};
}

}  // namespace zolt
