// Finds the nearest centre of each point (k-means assignment step).
#pragma once

#include <cstddef>
#include <cstdint>

namespace zolt {

// Points stored by coordinate, `stride` apart. Points after the last one may be read, up to the next multiple
// of kTogether.
struct PointColumnsView {
  static constexpr std::size_t kTogether = 8;

  const double* first;
  std::size_t stride, count, dimension;
};

// Considers `count` more centres, which are stored consecutively and numbered from `first`. `squares` are the
// squared distances to the nearest centres so far. Among equally distant centres the first one wins.
void FindNearest(const PointColumnsView& points, const double* centres, std::uint32_t first,
                 std::size_t count, std::uint32_t* nearest, double* squares);

}  // namespace zolt
