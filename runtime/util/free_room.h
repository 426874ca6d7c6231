// Gives back the memory that a vector or text has room in. With `values = {}` it is empty, but keeps that.
#pragma once

namespace zolt {

template <typename Container>
void FreeRoom(Container& values) {
  values = Container();
}

}  // namespace zolt
