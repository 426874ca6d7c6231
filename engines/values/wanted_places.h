// The places that percentiles have among sorted values.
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

// Where a percentile stands among sorted values: at one place, or between two neighbours.
struct Ranks {
  std::int64_t lower, upper;
};

inline Ranks RanksOf(const Cuts& cuts, std::size_t cut, std::int64_t count) {
  std::int64_t below;
  bool isWhole = true;
  if (cuts.parts > 0) {
    const std::int64_t ofPart = (count + cuts.parts - 1) / cuts.parts;
    below = std::max(count - static_cast<std::int64_t>(cut + 1) * ofPart, std::int64_t{0});
  } else {
    constexpr double kTolerance = 1.110223024625157e-13;  // a share so close to a whole number is one
    const double share = cuts.percentages[cut] / 100 * static_cast<double>(count), whole = std::round(share);
    isWhole = std::abs(share - whole) <= share * kTolerance;
    below = static_cast<std::int64_t>(isWhole ? whole : std::floor(share));
  }
  const std::int64_t upper = std::min(below, count - 1);
  return {isWhole && below > 0 ? below - 1 : upper, upper};
}

// The places among sorted values that percentiles need: two slots for each of them.
class WantedPlaces {
 public:
  explicit WantedPlaces(const Cuts& wanted) : cuts(wanted), byPlace(cuts.Count()) {
    std::iota(byPlace.begin(), byPlace.end(), std::size_t{0});
    if (cuts.parts > 0) {
      std::ranges::reverse(byPlace);
    } else {
      std::ranges::sort(byPlace, {}, [&](std::size_t i) { return cuts.percentages[i]; });
    }
  }

  std::size_t Slots() const { return 2 * cuts.Count(); }

  // Calls visit(slot, place) for the places from `begin` to `end` among so many values, in ascending order.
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
  // Fills the slots from values that have the places from `begin` on among so many. Changes their order.
  void Fill(std::int64_t count, std::int64_t begin, std::span<double> values, double* slots) const {
    std::size_t next = 0;  // all before it are no larger than all behind it
    ForEach(count, begin, begin + static_cast<std::int64_t>(values.size()),
            [&](std::size_t slot, std::int64_t place) {
              const auto at = static_cast<std::size_t>(place - begin);
              if (at >= next) {
                PutInPlace(values.subspan(next), at - next);
                next = at + 1;
              }
              slots[slot] = values[at];
            });
  }
  // The value that two slots tell. Of 0 and -0 either may stand there: both are told as 0.
  double Between(const double* slots) const {
    const double low = slots[0], high = slots[1];
    const double middle = low == high ? low + 0.0 : std::midpoint(low, high);
    // Infinities of both signs have no middle, but parts still end somewhere between them.
    return cuts.parts > 0 && low < high && std::isnan(middle) ? 0 : middle;
  }

 private:
  const Cuts cuts;
  std::vector<std::size_t> byPlace;  // the cuts in ascending order
};

}  // namespace zolt
