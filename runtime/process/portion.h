// How the workers of a grid divide what all of them can reach.
#pragma once

#include <algorithm>
#include <cstddef>

#include "host/api/grid.h"

namespace zolt {

struct Portion {
  std::size_t begin, end;
};

// Of so many items in a row. The General, who is the last member, has none; a process alone has all.
inline Portion PortionOf(const Communicator& grid, std::size_t items) {
  const auto workers = static_cast<std::size_t>(std::max(grid.Size() - 1, 1));
  const auto edge = [&](int rank) {
    return std::min(items * static_cast<std::size_t>(rank) / workers, items);
  };
  return {edge(grid.Rank()), edge(grid.Rank() + 1)};
}

}  // namespace zolt
