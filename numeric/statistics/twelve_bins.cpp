#include "numeric/statistics/twelve_bins.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "host/api/clones.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kMostSteps = 1000, kNegligible = 1 / kMostSteps;  // of a step

// Whether all distances from `start` are multiples of `step`. Ignores missing values.
ZOLT_CLONES bool AreMultiples(std::span<const double> values, double start, double step) {
  constexpr double kWhole = 0x1.8p52;  // adding it rounds to a whole number
  std::int64_t others = 0;
  for (const double value : values) {
    const double steps = (value - start) / step;
    others += std::abs(steps - (steps + kWhole - kWhole)) > kNegligible;
  }
  return others == 0;
}

}  // namespace

void TwelveBins::Add(std::span<const double> values) {
  const double last = static_cast<double>(counts.size() - 1);
  for (const double value : values) {
    if (IsMissing(value)) continue;
    const double distance = width == 0 ? 0 : std::abs((value - start) / width) + kRootOfRounding;
    ++counts[static_cast<std::size_t>(distance < last ? distance : last)];  // the last bin, also for NaNs
  }
  if (step == 0 || AreMultiples(values, start, step)) return;
  for (const double& value : values) {
    if (!AreMultiples({&value, 1}, start, step)) ReduceStep(std::abs(value - start));
  }
}

void TwelveBins::Merge(const TwelveBins& other) {
  for (std::size_t bin = 0; bin < counts.size(); ++bin) counts[bin] += other.counts[bin];
  if (other.step == 0) step = 0;
  ReduceStep(other.step);
}

// Euclid's algorithm for rounded numbers.
void TwelveBins::ReduceStep(double distance) {
  if (step == 0) return;
  const double range = std::abs(width) * static_cast<double>(counts.size()), least = range / kMostSteps;
  while (distance > least * kNegligible) {
    step = std::exchange(distance, std::abs(std::remainder(step, distance)));
  }
  step = step < least ? 0 : range / std::round(range / step);
}

}  // namespace zolt
