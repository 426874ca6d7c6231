// Finds what interrupts a time series, such as a closure or a typing error, since models would take it for a
// season or a trend. Interruptions end: the usual values return. If they don't, the last ones are a new
// level, however low, unless they are near 0.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// Makes the values of closures missing: several low ones beside what is usual at these steps of the season,
// such as those of a pool in spring 2020, or before a shop opened. `left` gets the share of the usual value
// that is left at each step, also of the forecast, in closures that come each year, such as those of a school
// in summer, and in one that probably lasts. Returns where a closure begins that ends the series, or its
// size.
std::size_t RemoveClosures(std::span<double> values, std::size_t season, double year, std::span<double> left);

// Makes a long dip missing, such as that of travel since March 2020, until the values have recovered, if only
// to another level. Half a season before and after it must be known. Returns where values have recovered, or
// 0 without a dip.
std::size_t RemoveDip(std::span<double> values, std::size_t season, double year);

// Makes the few values missing that are far from those before and after, unlike all others, such as a typing
// error. Several in a row, such as the months of a project, must be much lower or higher. Values that come
// again after one of the seasons are none, nor are rare events.
void RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons);

}  // namespace zolt
