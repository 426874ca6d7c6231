// For long vectors: the kernel zeroes each page when it is first accessed, which may take seconds for several
// gigabytes.
#pragma once

#include <algorithm>
#include <cstddef>

#include "host/api/interruption.h"

namespace zolt {

// Like values.resize(count), but can be interrupted.
template <typename Vector>
void GrowTo(Vector& values, std::size_t count) {
  constexpr std::size_t kStep = std::size_t{16} << 20;  // bytes
  ReserveMemory(values, count);
  while (values.size() < count) {
    CheckInterruption();
    values.resize(std::min(count, values.size() + kStep / sizeof(typename Vector::value_type)));
  }
}

}  // namespace zolt
