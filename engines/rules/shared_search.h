// How processes look for what is frequent: each has all baskets, and looks for what begins with some of the
// items.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/process/agree.h"

namespace zolt {

// A frequent set or sequence on its way into a tree. Behind it come those that begin with it.
struct Found {
  std::uint32_t size, item, count;
};

// What is found below the single items that a process looks at, one after the other.
struct Findings {
  std::vector<Found> sets;
  std::vector<Weights> weights;  // one a set, or none at all
};

std::uint32_t LeastCount(double wanted);

// All processes get what was found below all items. Item i was looked at by the process i % processes.
Status ShareFindings(Communicator& grid, std::vector<Findings>& found);

// From now on all processes have what each had.
template <typename Entry>
Status ShareEntries(Communicator& grid, std::vector<std::vector<Entry>>& lists) {
  std::vector<Entry> mine;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::size_t count = 0;
    for (const auto& list : lists) count += list.size();
    AskForRoom(mine, count);
    mine.reserve(count);
    for (auto& list : lists) {
      mine.insert(mine.end(), list.begin(), list.end());
      list = {};
    }
    lists.assign(static_cast<std::size_t>(grid.Size()), {});
    return Status();
  }));
  for (int rank = 0; rank < grid.Size(); ++rank) {
    std::vector<Entry>& its = lists[static_cast<std::size_t>(rank)];
    if (rank == grid.Rank()) its = std::move(mine);
    BroadcastWhole(grid, rank, its);
  }
  return {};
}

}  // namespace zolt
