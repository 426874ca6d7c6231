// Where bins of transformed columns end.
#pragma once

#include "engines/transform/made_series.h"
#include "engines/transform/plan.h"

namespace zolt {

// With more levels a column has bins of equal width where its own levels are wanted.
inline constexpr std::size_t kMostExactBins = 1000;

// The percentages at which a column is going to be cut, as far as they can be told before its outliers are
// known.
void AddPercentages(const TransformPlan& plan, const TransformedColumn& column,
                    std::vector<double>& percentages);

// Collective, like the next one; all processes get the same.
Status PlaceBins(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
                 TransformPlan& plan);

// When rows have been counted: puts bins by class together, and tells how much all say about their targets.
Status FinishBins(RequestContext& ccx, TransformPlan& plan);

}  // namespace zolt
