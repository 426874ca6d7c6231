// Frees the memory of a vector or text, including its capacity, which `values = {}` would keep.
#pragma once

namespace zolt {

template <typename Container>
void FreeMemory(Container& values) {
  values = Container();
}

}  // namespace zolt
