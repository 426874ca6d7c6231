/*
 * Looks up the end and season of custom intervals by row, counted from 1, and checks once at
 * construction whether the intervals ascend.
 */
#include "host/api/custom_intervals.h"

#include <cmath>
#include <utility>

namespace zolt {

QJCustomIntervalDefs::QJCustomIntervalDefs(const QJCustomIntervalSet& owner, CustomIntervalTable rows)
    : set(owner), table(std::move(rows)) {
  // Short columns are filled up to one value per row. This must precede Ascend, which reads the
  // ends.
  if (HasEnds()) table.end.resize(table.begin.size(), kMissing);
  if (HasSeasons()) table.season.resize(table.begin.size(), kMissing);
  ascends = Ascend();
}

double QJCustomIntervalDefs::End(std::int32_t row) const {
  if (HasEnds()) return table.end[static_cast<std::size_t>(row - 1)];
  if (row == Count()) return kAfterIntervals;
  // An interval without its own end lasts until just before the next one: if that begins at 100,
  // it ends at 99.
  const double next = Begin(row + 1);
  return IsMissing(next) ? next : next - 1;
}

double QJCustomIntervalDefs::Season(std::int32_t row) const {
  return HasSeasons() ? table.season[static_cast<std::size_t>(row - 1)] : kMissing;
}

bool QJCustomIntervalDefs::Ascend() const {
  double past = -HUGE_VAL;
  for (std::int32_t row = 1; row <= Count(); ++row) {
    // The negated comparison also rejects NaN. Gaps between intervals are allowed, overlaps
    // aren't.
    if (!(Begin(row) > past)) return false;
    past = HasEnds() ? End(row) : Begin(row);
    if (!(past >= Begin(row))) return false;
  }
  return true;
}

}  // namespace zolt
