// How processes look for what is frequent: each looks for what begins with some of the items, and all learn
// what it has found.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/process/agree.h"
#include "runtime/process/heap.h"

namespace zolt {

// A frequent set or sequence on its way into a tree. Behind it come those that begin with it.
struct Found {
  std::uint32_t size, item, count;
};

// What is found below the single items that a process looks at, one after the other.
struct Findings {
  AreaVector<Found> sets;
  AreaVector<Weights> weights;  // one a set, or none at all
};

// Adds to any number of lists. Each may be too small to ask for its room, and what a large one was admitted
// to take is filled long after that. So this asks again and again, as long as there comes more.
class GrowingLists {
 public:
  template <typename List>
  void Add(List& list, const typename List::value_type& record) {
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

// From a list for each item, of which this process has filled its own, to a list for each process, which all
// have. Item i was looked at by the process i % processes. Collective.
Status ShareFindings(Communicator& grid, std::vector<Findings>& found);

// How many were found of each size, from 1 on.
std::vector<std::size_t> CountBySize(std::span<const Findings> found);

// Calls use(set, weights) for all that lists of either kind have, in the order of the items, and empties
// them. Weights are null where there are none.
template <typename Use>
void TakeFindings(std::span<Findings> found, Use use) {
  std::vector<std::size_t> next(found.size());
  Effort effort;
  for (std::size_t turn = 0; turn < found.size() && !found[turn].sets.empty();
       turn = (turn + 1) % found.size()) {
    Findings& some = found[turn];
    std::size_t& i = next[turn];
    do {
      effort.Spend(10);
      use(some.sets[i], some.weights.empty() ? nullptr : &some.weights[i]);
    } while (++i < some.sets.size() && some.sets[i].size > 1);
    if (i == some.sets.size()) some = {};
  }
}

// The items that a search looks at. It knows them by their places among these.
struct FrequentItems {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // `wanted` is by item; none: all are.
  FrequentItems(const Baskets& baskets, std::uint32_t least, const std::vector<bool>& wanted = {});

  std::vector<std::uint32_t> items;   // as the others know them
  std::vector<std::uint32_t> places;  // of all items, or kNone
};

}  // namespace zolt
