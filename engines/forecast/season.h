// Averages over the cycles of a time series. They show whether it has a season, and describe long ones, such
// as a day or a week of minutes, because least squares would take too long.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// The longest season whose effects are found by least squares: a week of hours.
inline constexpr std::size_t kLongestExactSeason = 7 * 24;

// The average effect of each step of the season, 0 for steps without values. There must be two cycles.
std::vector<double> SeasonalAverages(std::span<const double> values, std::size_t season);

// Returns the season whose averages best predict each cycle from the others, or 1 if none of them helps.
std::size_t FindSeason(std::span<const double> values, std::span<const std::size_t> seasons);

// Whether values correlate with those a season before more than is likely by chance. Both are compared
// without their trends, so that a jump or peak in one cycle isn't mistaken for a season.
bool AreCyclesAlike(std::span<const double> values, std::size_t season);

}  // namespace zolt
