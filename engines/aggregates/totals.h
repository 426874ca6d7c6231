// Counts, sums, means, minima and maxima of numbers: what most questions are about. Those of all columns lie
// side by side, and only those that are wanted, so that a row usually needs one line of a cache.
#pragma once

#include <memory>
#include <span>

#include "engines/aggregates/aggregates.h"

namespace zolt {

struct TotalsOfColumn {
  static constexpr std::uint32_t kKnown =
      aggregator::n | aggregator::sum | aggregator::mean | aggregator::min | aggregator::max;

  std::shared_ptr<const AggregatedColumn> column;
  std::uint32_t aggregators;  // some of these
};

// Its parts are the columns.
std::unique_ptr<Accumulator> MakeTotals(std::span<const TotalsOfColumn> wanted);

}  // namespace zolt
