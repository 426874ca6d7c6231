// Long vectors: the system clears each page when it is first touched, which may take seconds for a few
// gigabytes.
#pragma once

#include <algorithm>
#include <cstddef>

#include "host/api/interruption.h"

namespace zolt {

// As values.resize(count), but the work may be interrupted meanwhile.
template <typename Vector>
void GrowTo(Vector& values, std::size_t count) {
  constexpr std::size_t kStep = std::size_t{16} << 20;  // bytes
  AskForRoom(values, count);
  values.reserve(count);
  while (values.size() < count) {
    CheckInterruption();
    values.resize(std::min(count, values.size() + kStep / sizeof(typename Vector::value_type)));
  }
}

}  // namespace zolt
