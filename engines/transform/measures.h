// Measures of location and scale of transformed columns.
#pragma once

#include "engines/transform/transformation.h"
#include "engines/transform/transformed_series.h"

namespace zolt {

struct MeasuredSeries {
  TransformedSeries series;  // with statistics
  const Measures* measures;
  double location = kMissing, scale = kMissing;
};

// Measures that are based on quantiles take a few more passes. Collective; all processes get the same result.
Status Measure(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
               std::vector<MeasuredSeries>& wanted);

}  // namespace zolt
