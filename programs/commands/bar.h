#pragma once

#include <algorithm>
#include <cmath>
#include <string>

#include "programs/commands/text_table.h"

namespace zolt {

// A bar whose length is a fraction of the column's width, in eighths of a character.
inline TextTable::Picture BarOf(double share) {
  return [share](int width) {
    constexpr const char* kParts[] = {"", "▏", "▎", "▍", "▌", "▋", "▊", "▉"};
    const double length = share > 0 ? std::min(share, 1.0) : 0;  // nothing for missing ones
    const auto eighths = static_cast<std::size_t>(std::lround(length * width * 8));
    std::string bar;
    for (std::size_t i = 0; i < eighths / 8; ++i) bar += "█";
    return bar + kParts[eighths % 8];
  };
}
inline const Heading kOverBars{.text = "", .drawnWidth = 30};

}  // namespace zolt
