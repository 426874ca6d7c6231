#pragma once

#include <cmath>
#include <string>

namespace zolt {

// As long as the share of the longest one, in eighths of a character.
inline std::string Bar(double share) {
  constexpr const char* kParts[] = {"", "▏", "▎", "▍", "▌", "▋", "▊", "▉"};
  constexpr int kWidth = 30;
  const auto eighths = static_cast<std::size_t>(std::lround(share * kWidth * 8));
  std::string bar;
  for (std::size_t i = 0; i < eighths / 8; ++i) bar += "█";
  return bar + kParts[eighths % 8];
}

}  // namespace zolt
