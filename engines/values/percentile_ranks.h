// Ranks of percentiles among sorted values.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "engines/values/percentiles.h"
#include "numeric/statistics/selection.h"

namespace zolt {

// The rank of a percentile: a single one, or two adjacent ones between which it lies.
struct Ranks {
  std::int64_t lower, upper;
};

// Returns the ranks of quantile `cut` among `count` values.
inline Ranks RanksOf(const RequestedQuantiles& cuts, std::size_t cut, std::int64_t count) {
  std::int64_t below;
  bool isWhole = true;
  if (cuts.parts > 0) {
    const std::int64_t ofPart = (count + cuts.parts - 1) / cuts.parts;
    below = std::max(count - static_cast<std::int64_t>(cut + 1) * ofPart, std::int64_t{0});
  } else {
    constexpr double kTolerance = 1.110223024625157e-13;  // tolerance for treating a share as a whole number
    const double share = cuts.percentages[cut] / 100 * static_cast<double>(count), whole = std::round(share);
    isWhole = std::abs(share - whole) <= share * kTolerance;
    below = static_cast<std::int64_t>(isWhole ? whole : std::floor(share));
  }
  const std::int64_t upper = std::min(below, count - 1);
  return {isWhole && below > 0 ? below - 1 : upper, upper};
}

// The ranks that percentiles need among sorted values: two slots for each percentile.
class PercentileRanks {
 public:
  explicit PercentileRanks(const RequestedQuantiles& wanted) : cuts(wanted), byPlace(cuts.Count()) {
    std::iota(byPlace.begin(), byPlace.end(), std::size_t{0});
    if (cuts.parts > 0) {
      std::ranges::reverse(byPlace);
    } else {
      std::ranges::sort(byPlace, {}, [&](std::size_t i) { return cuts.percentages[i]; });
    }
  }

  std::size_t Slots() const { return 2 * cuts.Count(); }

  // Calls visit(slot, place) for the requested ranks from `begin` to `end` among `count` values, in ascending
  // order.
  template <typename Visit>
  void ForEach(std::int64_t count, std::int64_t begin, std::int64_t end, Visit visit) const {
    const auto isBefore = [&](std::size_t i) { return RanksOf(cuts, i, count).upper < begin; };
    for (auto i = std::ranges::partition_point(byPlace, isBefore); i != byPlace.end(); ++i) {
      const auto [lower, upper] = RanksOf(cuts, *i, count);
      if (lower >= end) return;
      if (lower >= begin) visit(2 * *i, lower);
      if (upper < end) visit(2 * *i + 1, upper);
    }
  }
  // Fills the slots from `values`, which have the ranks from `begin` on among `count` values. Changes their
  // order.
  void Fill(std::int64_t count, std::int64_t begin, std::span<double> values, double* slots) const {
    std::size_t next = 0;  // values before it are no larger than those after it
    ForEach(count, begin, begin + static_cast<std::int64_t>(values.size()),
            [&](std::size_t slot, std::int64_t place) {
              const auto at = static_cast<std::size_t>(place - begin);
              if (at >= next) {
                SelectNth(values.subspan(next), at - next);
                next = at + 1;
              }
              slots[slot] = values[at];
            });
  }
  // Returns the percentile for two slots. -0 is returned as 0, since either may be stored.
  double Between(const double* slots) const {
    const double low = slots[0], high = slots[1];
    const double middle = low == high ? low + 0.0 : std::midpoint(low, high);
    // The mean of infinities with opposite signs is NaN, but the boundary of a part must be a number.
    return cuts.parts > 0 && low < high && std::isnan(middle) ? 0 : middle;
  }

 private:
  const RequestedQuantiles cuts;
  std::vector<std::size_t> byPlace;  // cuts in ascending order
};

}  // namespace zolt
