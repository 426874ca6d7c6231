// How many rows of each kind lie between percentiles of a column and between other numbers. That takes one
// pass over the rows as a rule: samples tell beforehand where the percentiles may be, so that only the values
// around them need be kept, and all others are counted.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "engines/values/percentiles.h"
#include "numeric/statistics/dividers.h"

namespace zolt {

struct RowKinds {
  std::size_t count;
  std::function<void(const SelectedRows& rows, std::uint32_t* kinds)> find;  // each worker has a copy
};

// Of one column.
struct ColumnCounts {
  double min;
  std::vector<double> percentiles;  // one a cut
  Dividers ranges;                  // between the given limits, and with each percentile in one of its own
  std::vector<double> rows;         // range by range, one number a kind
};

// All rows of `work` have values in the columns. Leaves `found` empty where other ways take less time or
// memory. Collective; all processes get the same.
Status CountValues(RequestContext& ccx, const Work& work, std::span<const ValuePlace> columns,
                   const Cuts& cuts, std::span<const double> limits, const RowKinds& kinds,
                   std::vector<ColumnCounts>& found);

// The same in about so many ranges, none of which has much more than its share of the rows, unless that is
// one value. A sample tells them, without percentiles. Leaves `found` empty, too, where there are few rows.
Status CountEvenly(RequestContext& ccx, const Work& work, std::span<const ValuePlace> columns,
                   std::size_t ranges, const RowKinds& kinds, std::vector<ColumnCounts>& found);

}  // namespace zolt
