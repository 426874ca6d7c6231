/*
 * Counts distinct numbers by sorting the rows by group and then the numbers within each group. The
 * state buffers one double per counted column with each row, and later receives the rows of a
 * partition with those of a group side by side. CountNumbersBySorting checks whether the columns
 * qualify, lets the forecast decide about the sorted pass, and moves the counts into the caller's
 * result. If it declines, `groups` is left untouched.
 */
#include "groups/sorted_distinct_counts.h"

#include <algorithm>
#include <bit>

namespace zolt {
namespace {

// Aggregate state for sorted passes only, which add all rows of a group at once.
struct DistinctNumberCounts {
  static constexpr bool kTakesAnyOrder = true;

  std::span<const Levels> columns;  // owned by the caller
  ColumnsPerGroup<ValueCounts> counts;

  DistinctNumberCounts Fresh() const { return {columns, counts.Fresh()}; }
  void Grow(std::size_t groups) { counts.Grow(groups); }
  bool StoresValues() const { return true; }
  std::size_t BufferedLength() const { return columns.size() * sizeof(double); }
  void BufferRows(const SelectedRows& rows, char* const* places) const {
    char* next[SelectedRows::kMost];
    // The places belong to the caller, so a copy of them advances from column to column.
    std::copy_n(places, rows.Size(), next);
    for (const Levels& column : columns) {
      column.Copy(rows, next);
      for (char*& place : std::span(next, rows.Size())) place += sizeof(double);
    }
  }
  // Handles one column at a time, moving `rows` to its first number. A count is assigned rather
  // than added, so a group must arrive complete in one call and with its rows adjacent.
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    std::vector<std::uint64_t> ofGroup;
    for (std::size_t column = 0; column < columns.size(); ++column, rows += sizeof(double)) {
      CheckInterruption();
      for (std::size_t row = 0; row < groups.size(); ++row) {
        ValueCounts& its = counts[groups[row]][column];
        double number;
        std::memcpy(&number, rows + row * stride, sizeof number);
        its.missing += IsMissing(number);
        // Missing numbers are tallied in any case, but count as a distinct value only if the
        // column keeps them.
        if (!IsMissing(number) || columns[column].Key().keepsMissing)
          ofGroup.push_back(std::bit_cast<std::uint64_t>(number));
        if (row + 1 < groups.size() && groups[row + 1] == groups[row]) continue;
        // Only equal bit patterns have to become adjacent, which up to two are anyway. The numbers
        // 3, 5, 3 are sorted to 3, 3, 5 and yield 2.
        if (ofGroup.size() > 2) std::ranges::sort(ofGroup);
        its.distinct = static_cast<double>(std::unique(ofGroup.begin(), ofGroup.end()) - ofGroup.begin());
        ofGroup.clear();
      }
    }
  }
};

}  // namespace

Status CountNumbersBySorting(RequestContext& ccx, const VisibleTable& visible,
                             std::span<const KeyColumn> values, GroupBy& groupBy,
                             const ColumnsPerGroup<ValueCounts>& fresh, DistinctGroups& groups) {
  constexpr std::size_t kFewColumns = 8;  // all of them are buffered together
  const auto isNumber = [](const KeyColumn& key) { return key.byValue && !key.place.isText; };
  // Text doesn't fit the fixed eight bytes per column. Returning here leaves groupBy.sorted as it
  // was.
  if (groupBy.keys.empty() || values.empty() || values.size() > kFewColumns ||
      !std::ranges::all_of(values, isNumber))
    return {};
  std::vector<Levels> columns;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return columns = std::vector<Levels>(values.begin(), values.end()), Status(); }));
  Groups<DistinctNumberCounts> found;
  // The states only refer to `columns`, which must outlive the whole pass.
  const DistinctNumberCounts none{columns, fresh.Fresh()};
  GroupForecast forecast;
  RETURN_IF_FAILED(PredictSorting(ccx, visible, groupBy, none, forecast));
  RETURN_IF_FAILED(SortIfMany(ccx, visible, groupBy, forecast, none, found));
  if (groupBy.sorted == Sorted::No) return {};
  return Agreed(ccx, [&] {
    groups = {};
    // Only keys and counts are moved out; the reference to the local `columns` stays behind.
    for (auto& [keys, states] : found.partitions)
      groups.partitions.push_back({std::move(keys), std::move(states.counts)});
    return Status();
  });
}

}  // namespace zolt
