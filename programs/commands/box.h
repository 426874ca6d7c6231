#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <string>
#include <vector>

#include "client/distributions.h"
#include "host/api/missing.h"
#include "programs/commands/text_table.h"

namespace zolt {

// Box plots for DrawBox. With thousands of them, only the lowest and the highest outlier are known, which
// saves time.
inline std::vector<Box> AskDrawnBoxes(const ServerAddress& server, const Selection& rows,
                                      std::span<const Text> columns) {
  constexpr std::size_t kMany = 1000;
  constexpr std::int32_t kBins = 100;  // two for each place of a picture
  std::vector<Box> boxes = AskBoxPlot(server, rows, columns);
  if (!TextTable::IsForPeople() || boxes.size() > kMany) return boxes;
  return AskBoxPlot(server, rows, columns, 0, kBins);
}

// A box plot on an axis from `low` to `high`.
inline std::string DrawBox(const Box& box, double low, double high, int width = 50) {
  const QJPLIM_BOXPLOT& record = box.record;
  if (IsMissing(record.quartiles[0])) return "";
  const auto placeOf = [&](double value) {
    return high > low ? static_cast<int>(std::lround((value - low) / (high - low) * (width - 1))) : 0;
  };
  std::vector<int> outliers{placeOf(record.min), placeOf(record.max)};
  const auto add = [&](const std::vector<double>& counts, double from, double step) {
    for (std::size_t i = 0; i < counts.size(); ++i) {
      if (counts[i] > 0) outliers.push_back(placeOf(from + (static_cast<double>(i) + 0.5) * step));
    }
  };
  add(box.low, record.min, record.lowWidth);
  add(box.high, record.highEdge, record.highWidth);
  std::string line;
  for (int i = 0; i < width; ++i) {
    const bool isBox = i >= placeOf(record.quartiles[0]) && i <= placeOf(record.quartiles[2]);
    const bool isWhisker = i >= placeOf(record.lowWhisker) && i <= placeOf(record.highWhisker);
    const bool isOutlier = std::ranges::find(outliers, i) != outliers.end();
    line += i == placeOf(record.quartiles[1]) ? "┃" : isBox ? "█" : isWhisker ? "─" : isOutlier ? "·" : " ";
  }
  return line;
}

}  // namespace zolt
