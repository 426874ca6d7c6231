/*
 * Counts distinct numbers by sorting the rows by group, which replaces the separate passes for
 * each column. While rows are sorted, DifferentNumbers keeps the counted numbers beside them;
 * AddKept then gets whole groups and counts each column in turn. CountNumbersIfMany tries this
 * only for a few numeric columns, and groupBy.sorted tells its caller whether `groups` has been
 * filled.
 */
#include "groups/distinct_numbers.h"

#include <algorithm>
#include <bit>

namespace zolt {
namespace {

// For a sorted pass alone, from which they get all rows at once.
struct DifferentNumbers {
  // The order of rows within a group is irrelevant, as AddKept sorts the numbers itself.
  static constexpr bool kTakesAnyOrder = true;

  std::span<const Levels> columns;  // the caller's, which tell what is the same
  ColumnsPerGroup<ValueCounts> counts;

  DifferentNumbers Fresh() const { return {columns, counts.Fresh()}; }
  void Grow(std::size_t groups) { counts.Grow(groups); }
  bool KeepsValues() const { return true; }
  // A row keeps one double for each column, in their order: 24 bytes for 3 columns. Keep and
  // AddKept rely on this layout.
  std::size_t KeptLength() const { return columns.size() * sizeof(double); }
  void Keep(const SelectedRows& rows, char* const* places) const {
    // A copy, because the places move on by a double after each column and the caller's must stay.
    char* next[SelectedRows::kMost];
    std::copy_n(places, rows.Size(), next);
    for (const Levels& column : columns) {
      column.Copy(rows, next);
      for (char*& place : std::span(next, rows.Size())) place += sizeof(double);
    }
  }
  // Rows of a group must be adjacent and all in one call, since its count is assigned, not added
  // to.
  void AddKept(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    std::vector<std::uint64_t> some;
    for (std::size_t column = 0; column < columns.size(); ++column, rows += sizeof(double)) {
      CheckInterruption();
      for (std::size_t row = 0; row < groups.size(); ++row) {
        ValueCounts& its = counts[groups[row]][column];
        double number;
        std::memcpy(&number, rows + row * stride, sizeof number);
        its.missing += IsMissing(number);
        // Kept as bits, which can be sorted even where doubles are NaN and have no order.
        if (!IsMissing(number) || columns[column].Key().keepsMissing)
          some.push_back(std::bit_cast<std::uint64_t>(number));
        // Numbers are gathered until the next row has another group or there is none.
        if (row + 1 < groups.size() && groups[row + 1] == groups[row]) continue;
        // Two numbers are adjacent anyway, which is all that std::unique needs. Of 5, 3, 5,
        // sorting makes 3, 5, 5, which leaves 2.
        if (some.size() > 2) std::ranges::sort(some);
        its.distinct = static_cast<double>(std::unique(some.begin(), some.end()) - some.begin());
        some.clear();
      }
    }
  }
};

}  // namespace

Status CountNumbersIfMany(RequestContext& ccx, const Work& work, std::span<const KeyColumn> values,
                          GroupBy& groupBy, const ColumnsPerGroup<ValueCounts>& fresh,
                          DistinctGroups& groups) {
  constexpr std::size_t kFewColumns = 8;  // which wait in memory together
  const auto isNumber = [](const KeyColumn& key) { return key.byValue && !key.place.isText; };
  // Returning here leaves `groups` and groupBy.sorted untouched, so the caller counts in another
  // way.
  if (groupBy.keys.empty() || values.empty() || values.size() > kFewColumns ||
      !std::ranges::all_of(values, isNumber))
    return {};
  std::vector<Levels> columns;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return columns = std::vector<Levels>(values.begin(), values.end()), Status(); }));
  Groups<DifferentNumbers> found;
  const DifferentNumbers none{columns, fresh.Fresh()};
  GroupForecast forecast;
  RETURN_IF_FAILED(ForeseeSorting(ccx, work, groupBy, none, forecast));
  RETURN_IF_FAILED(SortIfMany(ccx, work, groupBy, forecast, none, found));
  if (groupBy.sorted == Sorted::No) return {};
  return Agreed(ccx, [&] {
    // Only keys and counts are moved out: the rest of each state refers to `columns`, which ends
    // with this function.
    groups = {};
    for (auto& [keys, parts] : found.partitions)
      groups.partitions.push_back({std::move(keys), std::move(parts.counts)});
    return Status();
  });
}

}  // namespace zolt
