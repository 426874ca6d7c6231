#include "numeric/statistics/twelve_bins.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "numeric/precision.h"

namespace zolt {

void TwelveBins::Add(std::span<const double> values) {
  const double last = static_cast<double>(counts.size() - 1);
  for (const double value : values) {
    if (IsMissing(value)) continue;
    const double distance = width == 0 ? 0 : std::abs((value - start) / width) + kRootOfRounding;
    ++counts[static_cast<std::size_t>(distance < last ? distance : last)];  // the last bin, also for NaNs
  }
}

void TwelveBins::Merge(const TwelveBins& other) {
  for (std::size_t bin = 0; bin < counts.size(); ++bin) counts[bin] += other.counts[bin];
}

}  // namespace zolt
