// Counts, sums, means, minima and maxima of numbers: the most frequent statistics. Those of all columns are
// adjacent and only requested ones are stored, so that a row usually touches a single cache line.
#pragma once

#include <memory>
#include <span>

#include "engines/aggregates/aggregates.h"

namespace zolt {

// The totals that are requested for a column.
struct TotalsOfColumn {
  static constexpr std::uint32_t kKnown =
      aggregator::n | aggregator::sum | aggregator::mean | aggregator::min | aggregator::max;

  std::shared_ptr<const AggregatedColumn> column;
  std::uint32_t aggregators;  // requested ones of these
};

// `part` is the index of the column.
std::unique_ptr<Accumulator> MakeTotals(std::span<const TotalsOfColumn> wanted);

}  // namespace zolt
