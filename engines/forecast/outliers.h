// Finds outliers of a time series, which models would take for a season or a trend.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// Makes the few values missing that are far from those before and after, unlike all others, such as a typing
// error. Low ones may be several in a row, as while a shop was closed. Values that come again after one of
// the seasons are none, nor are rare events. Returns where several low values begin that end the series, or
// its size.
std::size_t RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons);

}  // namespace zolt
