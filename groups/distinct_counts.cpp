/*
 * Counts distinct and missing values per group in the cheapest of several ways. Divide first
 * separates columns with short values from the others. If all are short, sorting may do the whole
 * work. Otherwise a scan finds the groups and their missing values, CountTogether takes the short
 * columns in one pass, and CountByGrouping takes each other column in a pass that groups by its
 * values too. With too many groups, the short columns go that way as well. All processes must
 * choose the same way, since the passes are collective.
 */
#include "groups/distinct_counts.h"

#include "groups/sorted_distinct_counts.h"
#include "host/api/missing.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

constexpr std::size_t kOfGroup = 20;  // effort per group

using Values = Groups<KeysAlone>;

// Counts this process's distinct values for each group, which their keys begin with.
Status AddValues(ThreadPool& pool, const Values& values, std::span<const KeyColumn> keys,
                 const ColumnsPerGroup<ValueCounts>& fresh, std::size_t column, DistinctGroups& groups) {
  // Results are first kept apart by partition of the values, then brought into `groups` by
  // partition of the groups, so that both rounds of jobs run without sharing what they write.
  std::vector<GroupedStates<ColumnsPerGroup<ValueCounts>>> counts;
  std::vector<PartitionLists> lists(values.partitions.size());  // destination of each group
  while (counts.size() < values.partitions.size()) counts.push_back({GroupKeys(keys), fresh.Fresh()});
  RETURN_IF_FAILED(RunJobs(pool, counts.size(), values.Size() / 1024, [&](std::size_t i) {
    const GroupKeys& found = values.partitions[i].keys;
    auto& [target, states] = counts[i];
    // Without grouping keys, all values belong to one group and needn't be visited; the loop below
    // is skipped.
    if (keys.empty() && found.Size() > 0) {
      states.Grow(target.Take(found, 0) + 1);
      states[0][column].distinct = static_cast<double>(found.Size());
    }
    Effort effort;
    for (std::uint32_t value = 0; !keys.empty() && value < found.Size(); ++value) {
      effort.Spend(kOfGroup);
      // Looks up the value's grouping keys alone, so each distinct value raises its group's count
      // by one.
      const std::uint32_t group = target.Take(found, value);
      states.Grow(target.Size());
      ++states[group][column].distinct;
    }
    std::vector<std::uint16_t> partitions;
    for (std::uint32_t group = 0; group < target.Size(); ++group) {
      effort.Spend(kOfGroup);
      // Partition numbers are kept in 16 bits, so `groups` can't have more than 65,536 partitions.
      partitions.push_back(static_cast<std::uint16_t>(target.PartitionOf(group, groups.partitions.size())));
    }
    lists[i] = PartitionLists(partitions, groups.partitions.size());
    return Status();
  }));
  // Each job writes one partition of `groups` and only reads the results above, which must
  // therefore be complete.
  return RunJobs(pool, groups.partitions.size(), values.Size() / 1024, [&](std::size_t partition) {
    auto& [target, states] = groups.partitions[partition];
    Effort effort;
    for (std::size_t i = 0; i < counts.size(); ++i) {
      for (const std::uint32_t group : lists[i].Of(partition)) {
        effort.Spend(kOfGroup);
        // A group has different numbers in `counts[i]` and in `target`, so it is looked up by its
        // keys.
        const std::uint32_t mine = target.Take(counts[i].keys, group);
        states.Grow(target.Size());
        states[mine][column].Merge(counts[i].states[group][column]);
      }
    }
    return Status();
  });
}

// Adds the column whose values are counted to the grouping keys.
Status AddKeys(RequestContext& ccx, const VisibleTable& visible, const DistinctQuery& query, std::size_t item,
               GroupBy& groupBy) {
  for (const FormattedColumn& column : query.partitionBy) {
    RETURN_IF_FAILED(groupBy.AddTexts(ccx, visible, column));
    groupBy.keys.back().keepsMissing = true;  // keeps rows without a partition key
  }
  // When there are partitions, item 0 counts them and adds no value of a column, which shifts the
  // columns by one: item 1 is columns[0].
  const std::size_t before = query.partitionBy.empty() ? 0 : 1;
  return item < before ? Status() : groupBy.AddValues(ccx, visible, query.columns[item - before]);
}

}  // namespace

// Has the same order as the items of AddKeys; an index into one is an index into the other.
std::vector<ValueLocation> DistinctQuery::Places() const {
  std::vector<ValueLocation> places;
  if (!partitionBy.empty()) places.push_back({.isText = true, .length = 0});  // never missing
  for (const FormattedColumn& column : columns) places.push_back(PlaceOf(*column.column));
  return places;
}

namespace {

// Columns with short values are counted together in one pass, each other column in a pass of its own.
struct Division {
  // Both hold indices into the places, which are also the positions of the counts in a group.
  std::vector<std::size_t> shortColumns, otherColumns;
  std::vector<KeyColumn> keys;  // of `shortColumns`
};

Status Divide(RequestContext& ccx, const VisibleTable& visible, const DistinctQuery& query, std::size_t count,
              GroupBy& groupBy, Division& columns) {
  const std::size_t keyCount = groupBy.keys.size();
  std::vector<KeyColumn> keys;
  for (std::size_t i = 0; i < count; ++i) {
    RETURN_IF_FAILED(AddKeys(ccx, visible, query, i, groupBy));
    // Each key is copied, then removed again, so that the next column is added to the grouping
    // keys alone.
    keys.push_back(groupBy.keys.back());
    while (groupBy.keys.size() > keyCount) groupBy.RemoveLast();
  }
  const auto wordsOf = [&](std::size_t i) { return WordsOfValue(keys[i], keyCount > 0); };
  for (std::size_t i = 0; i < count; ++i) {
    // Partitions rule out the common pass, since their texts would be part of what is counted. So
    // do values told apart by text, and those of too many words.
    const bool isShort = query.partitionBy.empty() && keys[i].byValue && wordsOf(i) <= kMostWords;
    (isShort ? columns.shortColumns : columns.otherColumns).push_back(i);
  }
  // Narrow values come first. The keys are collected after sorting, so that keys[i] belongs to
  // shortColumns[i].
  std::ranges::stable_sort(columns.shortColumns, {}, wordsOf);
  for (const std::size_t i : columns.shortColumns) columns.keys.push_back(keys[i]);
  return {};
}

// Collects the groups of all processes, numbered identically in each.
Status ShareGroups(RequestContext& ccx, const DistinctGroups& groups, GroupedStates<KeysAlone>& all) {
  // Group numbers differ between partitions and processes; taking all keys into one table gives
  // them a common numbering.
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupKeys* const keys : groups.AllKeys()) {
      for (std::uint32_t group = 0; group < keys->Size(); ++group) (void)all.keys.Take(*keys, group);
    }
    return Status();
  }));
  Communicator& grid = ccx.Grid();
  if (grid.Size() == 1) return {};
  RETURN_IF_FAILED(MergeObjects(grid, all));
  // The last process has the merged groups. The others empty theirs and receive its copy, which
  // makes the numbering identical.
  if (grid.Rank() < grid.Size() - 1) all = all.Fresh();
  return BroadcastObject(grid, all);
}

// Counts short values, and recounts the missing values of these columns.
Status CountTogether(RequestContext& ccx, const VisibleTable& visible, const Division& columns,
                     const GroupBy& groupBy, DistinctGroups& groups) {
  GroupedStates<KeysAlone> all{GroupKeys(groupBy.keys), {}};
  if (groupBy.keys.empty()) {
    all.keys = OneGroup();
  } else {
    RETURN_IF_FAILED(ShareGroups(ccx, groups, all));
  }
  const std::size_t width = columns.keys.size();
  std::vector<ValueCounts> counts;
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Row by row for each group: the count of column i in group g is at g * width + i.
    counts.resize(all.keys.Size() * width);
    return OpenVisibleRows(ccx, visible, rows);
  }));
  RETURN_IF_FAILED(CountShortValues(ccx.Grid(), ccx.Threads(), rows, {all.keys, columns.keys}, counts));
  return Agreed(ccx, [&] {
    // With several processes, the last one owns no partition. Of 4 processes, 3 are owners, and
    // partition 7 belongs to process 1.
    const int owners = std::max(ccx.Grid().Size() - 1, 1);
    for (std::uint32_t group = 0; group < all.keys.Size(); ++group) {
      const ValueCounts* const found = &counts[group * width];
      // One column is enough to tell: a row either has a value there or misses it. Without this,
      // an empty table would get a group.
      const bool hasRows = found->distinct + found->missing > 0;
      const std::size_t partition = all.keys.PartitionOf(group, groups.partitions.size());
      if (!hasRows || static_cast<int>(partition) % owners != ccx.Grid().Rank()) continue;
      const GroupPlace mine = groups.Take(all.keys, group);
      // Assigns rather than merges, because the first scan may have counted the missing values
      // already.
      for (std::size_t i = 0; i < width; ++i) groups[mine][columns.shortColumns[i]] = found[i];
    }
    return Status();
  });
}

// Counts a column's distinct values by grouping the rows by it as well.
Status CountByGrouping(RequestContext& ccx, const VisibleTable& visible, const DistinctQuery& query,
                       std::size_t column, GroupBy& groupBy, const ColumnsPerGroup<ValueCounts>& fresh,
                       DistinctGroups& groups) {
  const std::size_t keyCount = groupBy.keys.size();
  Values values;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddKeys(ccx, visible, query, column, groupBy); }));
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, KeysAlone(), values, GroupsAt::Owners));
  while (groupBy.keys.size() > keyCount) groupBy.RemoveLast();
  // The value's key has been removed before this, since `groupBy.keys` must now be those of the
  // groups.
  return Agreed(ccx, [&] { return AddValues(ccx.Threads(), values, groupBy.keys, fresh, column, groups); });
}

}  // namespace

Status CountDistinct(RequestContext& ccx, const VisibleTable& visible, const DistinctQuery& query,
                     const std::vector<ValueLocation>& places, GroupBy& groupBy, DistinctGroups& groups,
                     GroupsAt place) {
  constexpr std::int64_t kMostGroups = 130'000;  // each thread can have a copy of so many
  const ColumnsPerGroup<ValueCounts> fresh(places);
  Division columns;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Divide(ccx, visible, query, places.size(), groupBy, columns); }));
  // Reset so that the test after the attempt at sorting tells whether it has counted everything.
  groupBy.sorted = Sorted::No;
  if (columns.otherColumns.empty())
    RETURN_IF_FAILED(CountNumbersBySorting(ccx, visible, columns.keys, groupBy, fresh, groups));
  if (groupBy.sorted != Sorted::No)
    return place == GroupsAt::General ? MergeOverGrid(ccx, groups, place) : Status();
  // CountTogether finds missing values itself, and the only group is known. With nothing to count,
  // the scan is still needed to find whether there is a group.
  if (groupBy.keys.empty() && columns.otherColumns.empty() && !places.empty()) {
    groups = DistinctGroups({}, fresh, PartitionCount(ccx.Grid()));  // a single pass suffices
  } else {
    RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, fresh, groups, GroupsAt::Owners));
  }
  // The sum over all processes makes them decide alike: 4 processes with 40,000 groups each have
  // 160,000, too many for the common pass.
  if (ccx.Grid().Sum(static_cast<std::int64_t>(groups.Size())) > kMostGroups) {
    columns.otherColumns.insert(columns.otherColumns.end(), columns.shortColumns.begin(),
                                columns.shortColumns.end());
  } else if (!columns.shortColumns.empty()) {
    RETURN_IF_FAILED(CountTogether(ccx, visible, columns, groupBy, groups));
  }
  // These passes have a key for each distinct value of a group, so a limit meant for groups would
  // cut off values.
  const std::int64_t limit = std::exchange(groupBy.limit, std::numeric_limits<std::int64_t>::max());
  for (const std::size_t i : columns.otherColumns) {
    RETURN_IF_FAILED(CountByGrouping(ccx, visible, query, i, groupBy, fresh, groups));
  }
  groupBy.limit = limit;
  return MergeOverGrid(ccx, groups, place);
}

}  // namespace zolt
