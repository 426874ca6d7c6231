// Which of some centres points are nearest to.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zolt {

// Points whose coordinates stand `stride` apart. Some may be read that lie
// behind the last point, as many as make its number a multiple of kTogether.
struct PointColumnsView {
  static constexpr std::size_t kTogether = 8;

  const double* first;
  std::size_t stride, count, dimension;
};

// Looks at `count` more centres, from number `first` on, that stand one after
// the other. `squares` are those of the distances from the nearest ones so far.
// Of several that are equally near the first one stays.
void FindNearest(const PointColumnsView& points, const double* centres, std::uint32_t first,
                 std::size_t count, std::uint32_t* nearest, double* squares);

}  // namespace zolt
