// Where the middles of series are, and how far their values lie apart.
#pragma once

#include "engines/transform/made_series.h"
#include "engines/transform/transformation.h"

namespace zolt {

struct MeasuredSeries {
  MadeSeries series;  // with its statistics
  const Measures* measures;
  double location = kMissing, scale = kMissing;
};

// What only sorted values tell takes a few more passes. Collective; all processes get the same.
Status Measure(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
               std::vector<MeasuredSeries>& wanted);

}  // namespace zolt
