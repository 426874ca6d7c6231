// How processes look for what is frequent: each looks for what begins with some of the items, and has as much
// of the baskets as that takes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "engines/rules/baskets.h"
#include "groups/move_records.h"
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

// Adds to any number of lists. Each may be too small to ask for its room, and what a large one was admitted
// to take is filled long after that. So this asks again and again, as long as there comes more.
class GrowingLists {
 public:
  template <typename Record>
  void Add(std::vector<Record>& list, const std::type_identity_t<Record>& record) {
    constexpr std::size_t kWorthAsking = std::size_t{4} << 20;
    AskForRoom(list, list.size() + 1);
    list.push_back(record);
    written += sizeof record;
    if (written >= kWorthAsking) [[unlikely]]
      CheckInterruption(std::exchange(written, 0));
  }

 private:
  std::size_t written = 0;  // bytes, since it last asked
};

std::uint32_t LeastCount(double wanted);

// All processes get what was found below all items. Item i was looked at by the process i % processes.
Status ShareFindings(Communicator& grid, std::vector<Findings>& found);

// From now on each process has of all baskets what stands there from the first of its items on: that is all
// that its search goes through. Those of a basket are in one list, in the order of the search.
template <typename Entry, typename BasketOf, typename ItemOf>
Status DealEntries(Communicator& grid, std::vector<std::vector<Entry>>& lists, BasketOf basketOf,
                   ItemOf itemOf) {
  if (grid.Size() == 1) return {};
  std::vector<std::vector<Entry>> out(static_cast<std::size_t>(grid.Size()));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (std::vector<Entry>& list : lists) {
      const std::vector<Entry> entries = std::exchange(list, {});
      std::vector<bool> isWanted;  // by each process, from here on
      for (std::size_t i = 0; i < entries.size(); ++i) {
        const bool isNext = i == 0 || basketOf(entries[i]) != basketOf(entries[i - 1]);
        if (isNext) isWanted.assign(out.size(), false);
        isWanted[itemOf(entries[i]) % out.size()] = true;
        for (std::size_t process = 0; process < out.size(); ++process) {
          if (!isWanted[process]) continue;
          AskForRoom(out[process], out[process].size() + 1);
          out[process].push_back(entries[i]);
        }
      }
    }
    return Status();
  }));
  lists = std::move(out);
  return ExchangeLists(grid, lists);
}

}  // namespace zolt
