// Distribution of shared data over the worker processes of a grid.
#pragma once

#include <algorithm>
#include <cstddef>

#include "host/api/grid.h"

namespace zolt {

struct ItemRange {
  std::size_t begin, end;
};

// The range of `items` for this process. The coordinator, which has the last rank, gets none; a single
// process gets all.
inline ItemRange ItemsOfProcess(const Communicator& grid, std::size_t items) {
  const auto processes = static_cast<std::size_t>(std::max(grid.Size() - 1, 1));
  const auto edge = [&](int rank) {
    return std::min(items * static_cast<std::size_t>(rank) / processes, items);
  };
  return {edge(grid.Rank()), edge(grid.Rank() + 1)};
}

}  // namespace zolt
