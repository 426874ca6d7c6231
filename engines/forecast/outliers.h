// Finds outliers of a time series, which models would take for a season or a trend.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// Makes the values of closures missing that come each year, such as those of a school in summer, since models
// of days can't describe them. Returns the share of the usual value that is left at each of so many steps,
// where the closures come again: 1 while there is none.
std::vector<double> RemoveYearlyClosures(std::span<double> values, std::size_t season, double year,
                                         std::size_t steps);

// Makes the values of other closures missing, such as those of a pool in April and May 2020, or before a shop
// opened: several ones near 0 beside what is usual at these steps of the season. Half of that may be a new
// level. Returns where a closure begins that ends the series, or its size.
std::size_t RemoveClosures(std::span<double> values, std::size_t season);

// Makes the few values missing that are far from those before and after, unlike all others, such as a typing
// error. Several in a row, such as the months of a project, must be much lower or higher. Values that come
// again after one of the seasons are none, nor are rare events.
void RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons);

}  // namespace zolt
