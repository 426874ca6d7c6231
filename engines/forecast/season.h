// Averages over the cycles of a time series. They show whether it has a season, and describe long ones, such
// as a day or a week of minutes, because least squares would take too long.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// The longest season whose effects are found by least squares: a week of hours.
inline constexpr std::size_t kLongestExactSeason = 7 * 24;

// Whether so many values can show a season: half of its steps must have occurred twice, or six, such as the
// hours of a morning, or all of a week of hours, since days already explain most of that.
constexpr bool CanShowSeason(std::size_t values, std::size_t season) {
  constexpr std::size_t kEnough = 6;
  if (season >= kLongestExactSeason) return values >= 2 * season;
  return values >= season + std::min((season + 1) / 2, kEnough);
}

// The average effect of each step of the season, 0 for steps without values. There must be two cycles.
std::vector<double> SeasonalAverages(std::span<const double> values, std::size_t season);

// Returns the season whose averages best predict each cycle from the others, or 1 if none of them helps.
std::size_t FindSeason(std::span<const double> values, std::span<const std::size_t> seasons);

// Whether values correlate with those a season before more than is likely by chance. Both are compared
// without their trends, so that a jump or peak in one cycle isn't mistaken for a season. False after a large
// jump between them, which the season would repeat. Also true if they nearly equal the values a season
// before.
bool AreCyclesAlike(std::span<const double> values, std::size_t season);

}  // namespace zolt
