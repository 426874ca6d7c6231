#include "numeric/statistics/selection.h"

#include <algorithm>
#include <bit>

namespace zolt {
namespace {

// Moves the values for which `isFirst` is true to the front. Returns their number.
template <typename IsFirst>
std::size_t Divide(std::span<double> values, IsFirst isFirst) {
  std::size_t count = 0;
  for (double& value : values) {
    const double moved = value;
    value = values[count];
    values[count] = moved;
    count += isFirst(moved);
  }
  return count;
}

double MiddleOf(double a, double b, double c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

}  // namespace

void SelectNth(std::span<double> values, std::size_t place) {
  constexpr std::size_t kFew = 12;
  for (int left = 3 * static_cast<int>(std::bit_width(values.size())); values.size() > kFew; --left) {
    if (left == 0) {  // an adversarial order: use a method with guaranteed complexity
      std::nth_element(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(place), values.end());
      return;
    }
    const double pivot = MiddleOf(values.front(), values[values.size() / 2], values.back());
    std::size_t first = Divide(values, [=](double value) { return value < pivot; });
    if (first == 0) {  // it is the smallest value, possibly with equal ones
      first = Divide(values, [=](double value) { return value <= pivot; });
      if (place < first) return;
    }
    if (place < first) {
      values = values.first(first);
    } else {
      values = values.subspan(first);
      place -= first;
    }
  }
  std::ranges::sort(values);
}

}  // namespace zolt
