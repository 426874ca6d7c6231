/*
 * Counts distinct values by grouping: a first pass finds the groups, then each counted column gets
 * a pass of its own that groups the rows by its value as well. Each key found in such a pass is
 * one distinct value of one group, so AddValues only has to count keys per group. MergeOverGrid
 * finally brings the groups of all processes together, and every process has to make the same
 * passes in the same order.
 */
#include "groups/distinct.h"

#include "host/api/missing.h"

namespace zolt {
namespace {

using Values = Groups<KeysAlone>;

// Adds the values that this process has to those of the groups that their keys begin with.
Status AddValues(WorkerPool& pool, const Values& values, std::span<const KeyColumn> keys,
                 const ColumnsPerGroup<ValueCounts>& fresh, std::size_t column, DistinctGroups& groups) {
  // One result for each partition of the values, so that the jobs write to nothing in common.
  std::vector<ByGroup<ColumnsPerGroup<ValueCounts>>> counts;
  while (counts.size() < values.partitions.size()) counts.push_back({GroupKeys(keys), fresh.Fresh()});
  RETURN_IF_FAILED(RunJobs(pool, counts.size(), values.Size() / 1024, [&](std::size_t i) {
    const GroupKeys& found = values.partitions[i].keys;
    auto& [target, parts] = counts[i];
    // Without grouping keys there is one group, and the number of keys found is its count.
    if (keys.empty() && found.Size() > 0) {
      parts.Grow(target.Take(found, 0) + 1);
      parts[0][column].distinct = static_cast<double>(found.Size());
      return Status();
    }
    for (std::uint32_t value = 0; value < found.Size(); ++value) {
      // `target` has the grouping keys alone, so keys that differ just in the value give the same
      // group: (a, 1), (a, 2) and (b, 1) count 2 for a and 1 for b.
      const std::uint32_t group = target.Take(found, value);
      parts.Grow(target.Size());
      ++parts[group][column].distinct;
    }
    return Status();
  }));
  // Values of one group can lie in several partitions, hence this merge, which runs after the jobs
  // because they would share `groups`.
  for (const auto& [found, parts] : counts) {
    for (std::uint32_t group = 0; group < found.Size(); ++group) {
      groups[groups.Take(found, group)][column].Merge(parts[group][column]);
    }
  }
  return {};
}

// Groups rows further by what is counted.
Status AddKeys(RequestContext& ccx, const DistinctQuestion& question, std::size_t item, GroupBy& groupBy) {
  for (const FormattedColumn& column : question.partitionBy) {
    RETURN_IF_FAILED(groupBy.AddTexts(ccx, column));
    groupBy.keys.back().keepsMissing = true;  // no row is without a partition
  }
  // With partitions, item 0 is the partition itself and adds no value, and item 2 is columns[1];
  // without them, item 2 is columns[2].
  const std::size_t before = question.partitionBy.empty() ? 0 : 1;
  return item < before ? Status() : groupBy.AddValues(ccx, question.columns[item - before]);
}

}  // namespace

// The order must be that of the items in AddKeys, since CountDistinct uses one index for both.
std::vector<WhereColumn> DistinctQuestion::Places() const {
  std::vector<WhereColumn> places;
  if (!partitionBy.empty()) places.push_back({.isText = true});  // without a byte that could miss
  for (const FormattedColumn& column : columns) places.push_back(PlaceOf(*column.column));
  return places;
}

Status CountDistinct(RequestContext& ccx, const DistinctQuestion& question,
                     const std::vector<WhereColumn>& places, GroupBy& groupBy, DistinctGroups& groups,
                     GroupsAt place) {
  const ColumnsPerGroup<ValueCounts> fresh(places);
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, fresh, groups, GroupsAt::TheirOwner));
  const std::size_t keyCount = groupBy.keys.size();
  // The passes below find a key for each value, not each group, so the limit on groups must not
  // apply to them.
  const std::int64_t limit = std::exchange(groupBy.limit, std::numeric_limits<std::int64_t>::max());
  for (std::size_t i = 0; i < places.size(); ++i) {
    Values values;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return AddKeys(ccx, question, i, groupBy); }));
    RETURN_IF_FAILED(ScanGroups(ccx, groupBy, KeysAlone(), values, GroupsAt::TheirOwner));
    while (groupBy.keys.size() > keyCount) groupBy.RemoveLast();
    // The added keys must be gone by now, as AddValues takes the remaining ones for those of the
    // groups.
    RETURN_IF_FAILED(
        Agreed(ccx, [&] { return AddValues(ccx.Workers(), values, groupBy.keys, fresh, i, groups); }));
  }
  groupBy.limit = limit;
  return MergeOverGrid(ccx, groups, place);
}

}  // namespace zolt
