#include "engines/transform/value_bins.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engines/transform/tolerances.h"
#include "numeric/statistics/binning.h"

namespace zolt {

ValueBins ValueBins::OfEqualWidth(double lower, double upper, std::uint32_t count) {
  ValueBins bins{count, lower, upper, true};
  const double width = (upper - lower) / count;
  for (double cut = lower; bins.cuts.size() + 1 < count;) bins.cuts.push_back(cut += width);
  return bins;
}

ValueBins ValueBins::Between(double lower, double upper, std::vector<double> cuts) {
  return {static_cast<std::uint32_t>(cuts.size()) + 1, lower, upper, false, std::move(cuts)};
}

bool ValueBins::AreNarrow() const {
  constexpr double kNarrow = 1000 * kTolerance;
  const auto isNarrow = [](double begin, double end) { return end > begin && end - begin < kNarrow; };
  if (cuts.empty()) return isNarrow(lower, upper);
  return isNarrow(lower, cuts.front()) || isNarrow(cuts.back(), upper) ||
         std::ranges::adjacent_find(cuts, isNarrow) != cuts.end();
}

bool ValueBins::AreApart(double lower, double upper) {
  return upper - lower > kRoundingOfEnds * std::max(std::abs(lower), std::abs(upper));
}

void ValueBins::Find(std::span<const double> values, std::uint32_t* bins) const {
  constexpr std::size_t kFewCuts = 24;
  const double width = upper - lower;
  if (areEqual && AreApart(lower, upper)) {
    const double all = count, last = all - 1;
    // Other clients expect the rounding of their generated programs.
    const double rounding =
        areOpen ? EdgeTolerance(width / all, std::max(std::abs(lower), std::abs(upper))) : kNegligible;
    for (std::size_t i = 0; i < values.size(); ++i) {
      // A value on an edge belongs to the upper bin, even if rounding errors put it below.
      const double place = (values[i] - lower) * all / width + rounding;
      bins[i] = static_cast<std::uint32_t>(place > 0 ? std::min(place, last) : 0);  // 0 for NaNs
    }
  } else if (areEqual || cuts.empty()) {
    std::fill_n(bins, values.size(), 0);
  } else if (cuts.size() <= kFewCuts) {
    std::fill_n(bins, values.size(), 0);
    for (const double cut : cuts) {
      const double begin = cut - tolerance;
      for (std::size_t i = 0; i < values.size(); ++i) bins[i] += values[i] >= begin;
    }
  } else {
    for (std::size_t i = 0; i < values.size(); ++i) {
      const auto isBelow = [&](double cut) { return values[i] >= cut - tolerance; };
      bins[i] = static_cast<std::uint32_t>(std::ranges::partition_point(cuts, isBelow) - cuts.begin());
    }
  }
  const double beyond = areOpen && HasRange() ? std::numeric_limits<double>::infinity() : tolerance;
  const double least = lower - beyond, most = upper + beyond;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const bool isInside = values[i] >= least && values[i] <= most;  // false for NaNs
    bins[i] = isInside ? bins[i] : kNone;
  }
}

}  // namespace zolt
