// Counts the rows of each kind between percentiles of a column and between given limits, usually in a single
// pass: samples predict where the percentiles are, so that only values near them must be buffered, and all
// others are counted.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "engines/values/percentiles.h"
#include "numeric/statistics/interval_lookup.h"

namespace zolt {

// Assigns rows to kinds that are counted separately, such as events and other rows.
struct RowKinds {
  std::size_t count;
  std::function<void(const SelectedRows& rows, std::uint32_t* kinds)> find;  // each thread has a copy
};

// The percentiles of a column, and the numbers of rows in its ranges.
struct ColumnCounts {
  double min;
  std::vector<double> percentiles;  // one per quantile
  IntervalLookup ranges;            // between the given limits; each percentile has a range of its own
  std::vector<double> rows;         // range by range, with a number for each kind
};

// All rows of `visible` must have values in the columns. Returns an empty `found` if other methods take less
// time or memory. Collective; all processes get the same.
Status CountValues(RequestContext& ccx, const VisibleTable& visible, std::span<const ValueLocation> columns,
                   const RequestedQuantiles& cuts, std::span<const double> limits, const RowKinds& kinds,
                   std::vector<ColumnCounts>& found);

// Counts rows in about `ranges` ranges with similar numbers of rows, unless a single value has more. A sample
// determines the ranges, without percentiles. Also returns an empty `found` if there are few rows.
Status CountInEvenRanges(RequestContext& ccx, const VisibleTable& visible,
                         std::span<const ValueLocation> columns, std::size_t ranges, const RowKinds& kinds,
                         std::vector<ColumnCounts>& found);

}  // namespace zolt
