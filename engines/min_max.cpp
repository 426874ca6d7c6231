/*
 * Computes the count, minimum and maximum of columns in one scan of the rows. GetMinMax runs a
 * Ranges accumulator, which takes rows in blocks, marks those that count and adds the marked
 * values of each column to its statistics. FindEnds uses this to fill in just those ends of a
 * range that are still missing.
 */
#include "engines/min_max.h"

#include <algorithm>
#include <array>
#include <utility>

#include "host/api/missing.h"
#include "request/columns.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// For each of some rows whether it counts.
using Marks = std::array<bool, SelectedRows::kMost>;

void DropMissing(const SelectedRows& rows, const WhereColumn& column, Marks& counts) {
  if (column.isText) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const char* const text = (column.isComputed ? rows.Computed(i) : rows.Row(i)) + column.offset;
      counts[i] &= std::any_of(text, text + column.length, [](char byte) { return byte != ' '; });
    }
    return;
  }
  double values[SelectedRows::kMost];
  rows.Gather(column, values);
  for (std::size_t i = 0; i < rows.Size(); ++i) counts[i] &= !IsMissing(values[i]);
}

struct Ranges : ColumnWise<SummaryStats> {
  RangeOf wanted;

  void Add(const SelectedRows& rows) {
    Marks counts;
    counts.fill(true);
    if (wanted == RangeOf::CompleteRows) {
      for (const WhereColumn& column : columns) DropMissing(rows, column, counts);
    }
    for (std::size_t i = 0; i < columns.size(); ++i) AddColumn(rows, counts, columns[i], results[i]);
  }
  static void AddColumn(const SelectedRows& rows, const Marks& counts, const WhereColumn& column,
                        SummaryStats& range) {
    if (column.isText) {
      // A text column gets a row count only; its minimum and maximum are left alone.
      range.n += static_cast<double>(std::count(counts.begin(), counts.begin() + rows.Size(), true));
      return;
    }
    double values[SelectedRows::kMost];
    rows.Gather(column, values);
    std::size_t count = 0;
    // Moves the counted values to the front: every value is written, but the place advances only
    // after a counted one. Values 5, 7, 9 with marks true, false, true become 5, 9 and a count of
    // 2. As count never exceeds i, no unread value is overwritten.
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      values[count] = values[i];
      count += counts[i];
    }
    range.Add({values, count});
  }
};

}  // namespace

Status GetMinMax(RequestContext& ccx, const std::vector<const qjVar*>& columns, RangeOf rows,
                 std::vector<SummaryStats>& ranges) {
  const std::vector<WhereColumn> places = PlacesOf(columns);
  Ranges total{{places, std::vector<SummaryStats>(places.size())}, rows};
  RETURN_IF_FAILED(ScanRows(ccx, total));
  ranges = std::move(total.results);
  return {};
}

Status FindEnds(RequestContext& ccx, const qjVar& column, double& lowest, double& highest) {
  if (!IsMissing(lowest) && !IsMissing(highest)) return {};
  std::vector<SummaryStats> ranges;
  RETURN_IF_FAILED(GetMinMax(ccx, {&column}, RangeOf::AllRows, ranges));
  // Without values the missing ends stay missing, and the status is still a success.
  if (ranges[0].n == 0) return {};
  if (IsMissing(lowest)) lowest = ranges[0].min;
  if (IsMissing(highest)) highest = ranges[0].max;
  return {};
}

}  // namespace zolt
