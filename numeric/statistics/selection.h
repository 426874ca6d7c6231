// Quickselect: the value that would be at a position if all were sorted.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// Like std::nth_element, for numbers without missing values. Several times faster, because it avoids
// unpredictable branches.
void SelectNth(std::span<double> values, std::size_t place);

}  // namespace zolt
