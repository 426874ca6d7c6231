/*
 * Finds key columns with at least `mergeLimit` different values and replaces these by bins. A
 * sample of the first rows or a check of the groups found so far can mark a column early;
 * FindTooManyLevels() then brings the marks of the grid together and counts only if there are
 * none. DivideIntoBins() needs another scan, since bins depend on the range of the values.
 */
#include "groups/too_many_levels.h"

#include <algorithm>

#include "numeric/statistics/summary_stats.h"
#include "scan/column_wise.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"

namespace zolt {
namespace {

bool MayBeDivided(const GroupBy& groupBy, std::size_t column) {
  const KeyColumn& key = groupBy.keys[column];
  return groupBy.mergeLimit > 0 && column >= groupBy.givenKeys && !key.place.isText && !key.IsDivided();
}

Status CountLevels(RequestContext& ccx, const GroupBy& groupBy, std::size_t column,
                   std::span<const GroupKeys* const> partitions, std::int64_t& count) {
  std::int64_t atMost = 0;
  for (const GroupKeys* const keys : partitions)
    atMost += static_cast<std::int64_t>(keys->Column(column).Size());
  // An upper bound, as partitions may share levels. With a limit of 100, partitions with 40 and 30
  // levels need no merging: at most 70 can't reach it. The sum is over the grid, so everyone takes
  // the same branch.
  count = ccx.Grid().Sum(atMost);
  if (count < groupBy.mergeLimit) return {};
  Levels all(groupBy.keys[column]);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupKeys* const keys : partitions) {
      const Levels& levels = keys->Column(column);
      for (std::uint32_t i = 0; i < levels.Size(); ++i) (void)all.Take(levels, i);
    }
    return Status();
  }));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), all));
  count = ccx.Grid().Maximum(static_cast<std::int64_t>(all.Size()));
  return {};
}

}  // namespace

// Sets marks but doesn't clear them. Returns true if no column may be divided at all, which
// depends on `groupBy` alone and not on the levels found.
bool MarkTooManyLevels(const GroupBy& groupBy, const GroupKeys& keys, std::vector<bool>& tooManyLevels) {
  bool isFinal = true;
  for (std::size_t i = 0; i < tooManyLevels.size(); ++i) {
    if (!MayBeDivided(groupBy, i)) continue;
    isFinal = false;
    if (std::cmp_greater_equal(keys.Column(i).Size(), groupBy.mergeLimit)) tooManyLevels[i] = true;
  }
  return isFinal;
}

// Levels in the sample are a lower bound, so reaching the limit here is enough for a mark, while
// no mark proves nothing. Stops at the first mark, at a compressed block or after 4096 rows.
Status SampleTooManyLevels(const RowSource& rows, const GroupBy& groupBy, std::vector<bool>& tooManyLevels) {
  constexpr std::int64_t kMostRows = 4096;
  if (groupBy.mergeLimit == 0 || groupBy.chosen || !rows.file) return {};
  RowReader reader(rows);
  GroupKeys keys(groupBy.keys);
  std::uint32_t groups[SelectedRows::kMost];
  std::int64_t left = kMostRows;  // in a grid the first blocks have few rows
  for (const TableFile::Place& place : rows.file->Blocks()) {
    if (left == 0 || place.block->compressed) break;
    const std::int64_t count = std::min(place.block->rows, left);
    left -= count;
    RETURN_IF_FAILED(reader.Open({&place, 0, count}));
    while (const SelectedRows* const some = reader.Next()) {
      keys.Find(*some, groups);
      (void)MarkTooManyLevels(groupBy, keys, tooManyLevels);
      if (std::ranges::count(tooManyLevels, true) > 0) return {};
    }
  }
  return {};
}

Status FindTooManyLevels(RequestContext& ccx, const GroupBy& groupBy,
                         std::span<const GroupKeys* const> partitions, std::vector<bool>& seen) {
  if (groupBy.mergeLimit == 0) return {};
  bool isAny = false;
  // Asks for every column, even after a mark was found, so that all parts of the grid make the
  // same calls and end up with the same marks.
  for (std::size_t i = 0; i < seen.size(); ++i) isAny |= seen[i] = ccx.Grid().Maximum(seen[i]) != 0;
  if (isAny) return {};
  for (std::size_t i = 0; i < seen.size(); ++i) {
    if (!MayBeDivided(groupBy, i)) continue;
    std::int64_t count;
    RETURN_IF_FAILED(CountLevels(ccx, groupBy, i, partitions, count));
    seen[i] = count >= groupBy.mergeLimit;
  }
  return {};
}

Status DivideIntoBins(RequestContext& ccx, const VisibleTable& visible,
                      const std::vector<bool>& tooManyLevels, GroupBy& groupBy) {
  std::vector<ValueLocation> divided;
  for (std::size_t i = 0; i < tooManyLevels.size(); ++i) {
    if (tooManyLevels[i]) divided.push_back(groupBy.keys[i].place);
  }
  ColumnWise<SummaryStats> ranges{divided, std::vector<SummaryStats>(divided.size())};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(ranges));
  // Results follow the order of `divided`, so this advances at marked columns only. If columns 1
  // and 2 of three are marked, they take results 0 and 1.
  auto range = ranges.results.begin();
  for (std::size_t i = 0; i < tooManyLevels.size(); ++i) {
    if (!tooManyLevels[i]) continue;
    Bins bins;
    RETURN_IF_FAILED(
        SetBinning({.minimum = range->min, .maximum = range->max, .count = groupBy.binCount}, bins));
    groupBy.keys[i].bins = bins;
    groupBy.keys[i].format = nullptr;
    ++range;
  }
  return {};
}

}  // namespace zolt
