// Terms of entropies.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>

namespace zolt {

// count * log2(count) for a number of rows. Most counts are small whole numbers, whose terms are cached,
// since logarithms would take most of the time.
inline double TimesLog(double count) {
  static const std::array<double, 4096> known = [] {
    std::array<double, 4096> all{};
    for (std::size_t i = 1; i < all.size(); ++i) all[i] = static_cast<double>(i) * std::log2(i);
    return all;
  }();
  if (count >= static_cast<double>(known.size())) return count * std::log2(count);
  const auto whole = static_cast<std::size_t>(count);
  return static_cast<double>(whole) == count ? known[whole] : count * std::log2(count);
}

}  // namespace zolt
