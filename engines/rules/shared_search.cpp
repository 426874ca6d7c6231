#include "engines/rules/shared_search.h"

#include <algorithm>
#include <cmath>

namespace zolt {

std::uint32_t LeastCount(double wanted) {
  double least = std::max(std::ceil(wanted), 1.0);
  if (least > 1 && !IsBelow(least - 1, wanted)) --least;
  return static_cast<std::uint32_t>(std::min(least, 4294967295.0));
}

Status ShareFindings(Communicator& grid, std::vector<Findings>& found) {
  const auto processes = static_cast<std::size_t>(grid.Size());
  std::vector<Findings> all(processes);
  Findings& mine = all[static_cast<std::size_t>(grid.Rank())];
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (Findings& some : found) {
      AskForRoom(mine.sets, mine.sets.size() + some.sets.size());
      mine.sets.insert(mine.sets.end(), some.sets.begin(), some.sets.end());
      AskForRoom(mine.weights, mine.weights.size() + some.weights.size());
      mine.weights.insert(mine.weights.end(), some.weights.begin(), some.weights.end());
      some = {};
    }
    return Status();
  }));
  for (std::size_t process = 0; process < processes; ++process) {
    BroadcastWhole(grid, static_cast<int>(process), all[process].sets);
    BroadcastWhole(grid, static_cast<int>(process), all[process].weights);
  }
  return Agreed(grid, [&] {
    std::vector<std::size_t> next(processes);
    for (std::size_t i = 0; i < found.size(); ++i) {
      const Findings& from = all[i % processes];
      std::size_t& begin = next[i % processes];
      const auto isNext = [](const Found& set) { return set.size == 1; };
      const auto end = static_cast<std::size_t>(
          std::find_if(from.sets.begin() + static_cast<std::ptrdiff_t>(begin) + 1, from.sets.end(), isNext) -
          from.sets.begin());
      const auto take = [&](const auto& list, auto& its) {
        if (!list.empty())
          its.assign(list.begin() + static_cast<std::ptrdiff_t>(begin),
                     list.begin() + static_cast<std::ptrdiff_t>(end));
      };
      take(from.sets, found[i].sets);
      take(from.weights, found[i].weights);
      begin = end;
    }
    return Status();
  });
}

}  // namespace zolt
