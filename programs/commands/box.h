#pragma once

#include <cmath>
#include <string>

#include "actions/distributions/wire.h"
#include "host/api/missing.h"

namespace zolt {

// A box plot on an axis from `low` to `high`.
inline std::string DrawBox(const QJPLIM_BOXPLOT& box, double low, double high, int width = 50) {
  if (IsMissing(box.quartiles[0])) return "";
  const auto placeOf = [&](double value) {
    return high > low ? static_cast<int>(std::lround((value - low) / (high - low) * (width - 1))) : 0;
  };
  std::string line;
  for (int i = 0; i < width; ++i) {
    const bool isBox = i >= placeOf(box.quartiles[0]) && i <= placeOf(box.quartiles[2]);
    const bool isWhisker = i >= placeOf(box.lowWhisker) && i <= placeOf(box.highWhisker);
    const bool isOutlier = (box.min < box.lowWhisker && i == placeOf(box.min)) ||
                           (box.max > box.highWhisker && i == placeOf(box.max));
    line += i == placeOf(box.quartiles[1]) ? "┃" : isBox ? "█" : isWhisker ? "─" : isOutlier ? "·" : " ";
  }
  return line;
}

}  // namespace zolt
