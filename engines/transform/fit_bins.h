// Boundaries of the bins of transformed columns.
#pragma once

#include "engines/transform/plan.h"
#include "engines/transform/transformed_series.h"

namespace zolt {

// Columns with more levels get bins of equal width instead of a bin for each level.
inline constexpr std::size_t kMostExactBins = 1000;

// Adds the percentages of the cuts of a column, as far as they are known before its outliers are treated.
void AddPercentages(const TransformPlan& plan, const TransformedColumn& column,
                    std::vector<double>& percentages);

// This and the next function are collective; all processes get the same result.
Status FindCuts(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
                TransformPlan& plan);

// After rows have been counted: merges small bins for supervised methods, and computes the association with
// the targets.
Status FinishBins(RequestContext& ccx, TransformPlan& plan);

}  // namespace zolt
