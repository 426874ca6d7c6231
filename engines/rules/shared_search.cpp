#include "engines/rules/shared_search.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace zolt {

std::uint32_t LeastCount(double wanted) {
  double least = std::max(std::ceil(wanted), 1.0);
  if (least > 1 && !IsBelow(least - 1, wanted)) --least;
  return static_cast<std::uint32_t>(std::min(least, 4294967295.0));
}

FrequentItems::FrequentItems(const Baskets& baskets, std::uint32_t least, const std::vector<bool>& wanted)
    : places(baskets.countsWith.size(), kNone) {
  for (std::uint32_t item = 0; item < places.size(); ++item) {
    if (baskets.countsWith[item] < least || (!wanted.empty() && !wanted[item])) continue;
    places[item] = static_cast<std::uint32_t>(items.size());
    items.push_back(item);
  }
}

Status SharePatterns(Communicator& grid, std::vector<FrequentPatterns>& found) {
  if (grid.Size() == 1) return {};
  std::vector<FrequentPatterns> all(static_cast<std::size_t>(grid.Size()));
  const auto join = [&](auto list) {
    auto& mine = all[static_cast<std::size_t>(grid.Rank())].*list;
    std::size_t count = 0;
    for (const FrequentPatterns& some : found) count += (some.*list).size();
    ReserveMemory(mine, count);
    for (FrequentPatterns& some : found)
      std::ranges::copy(std::exchange(some.*list, {}), std::back_inserter(mine));
  };
  RETURN_IF_FAILED(Agreed(
      grid, [&] { return join(&FrequentPatterns::sets), join(&FrequentPatterns::weights), Status(); }));
  found = std::move(all);
  for (std::size_t process = 0; process < found.size(); ++process) {
    BroadcastWhole(grid, static_cast<int>(process), found[process].sets);
    BroadcastWhole(grid, static_cast<int>(process), found[process].weights);
  }
  return {};
}

std::vector<std::size_t> CountBySize(std::span<const FrequentPatterns> found) {
  std::vector<std::size_t> counts;
  for (const FrequentPatterns& some : found) {
    for (const FrequentPattern& each : some.sets) {
      if (each.size > counts.size()) counts.push_back(0);
      ++counts[each.size - 1];
    }
  }
  return counts;
}

}  // namespace zolt
