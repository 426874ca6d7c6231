/*
 * Combines the bits of several aggregators into one exported mask.
 */
#include "exports/aggregators.h"

#include "engines/aggregates/aggregators.h"

using namespace zolt;

// The extern declaration in the header gives this constant external linkage; a const at namespace
// scope would otherwise be local to this file.
const std::uint32_t nonSummaryAggs = aggregator::nDistinct | aggregator::q1 | aggregator::q2 |
                                     aggregator::q3 | aggregator::last | aggregator::lastNotEmpty |
                                     aggregator::first | aggregator::firstNotEmpty | aggregator::percentile |
                                     aggregator::kurtosis | aggregator::skewness | aggregator::mode |
                                     aggregator::above | aggregator::below | aggregator::inRange;
