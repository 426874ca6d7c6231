// Finds outliers of a time series, which models would take for a season or a trend.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// Returns where the zeros of a closure begin that end the series, such as those of a pool since July, or its
// size. Where 0 is usual, or usual at these steps of a season, zeros are no closure, nor is a single one.
std::size_t FindClosure(std::span<const double> values, std::span<const std::size_t> seasons);

// Makes the few values missing that are far from those before and after, unlike all others, such as a typing
// error. Low ones may be several in a row, as while a shop was closed. Values that come again after one of
// the seasons are none, nor are rare events. Returns where several low values begin that end the series, or
// its size.
std::size_t RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons);

}  // namespace zolt
