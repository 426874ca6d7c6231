// The value that would stand at a place if all were sorted.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// As std::nth_element, for numbers without missing ones. Takes a fraction of its time, as no processor can
// guess which way a comparison of them goes.
void PutInPlace(std::span<double> values, std::size_t place);

}  // namespace zolt
