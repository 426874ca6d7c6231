// Parallel search for frequent patterns: each process searches for those that begin with some of the items,
// then all exchange their results.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// A frequent set or sequence in depth-first order: those that begin with it follow.
struct FrequentPattern {
  std::uint32_t size, item, count;
};

// Results for the first items that a process has searched, one after the other.
struct FrequentPatterns {
  AreaVector<FrequentPattern> sets;
  AreaVector<Weights> weights;  // one for each set, or empty
};

// Appends to any number of lists, and regularly checks for interruption and memory. The lists may be too
// small for ReserveMemory to check them, and a large one is filled long after its memory was granted.
class CheckedAppender {
 public:
  template <typename List>
  void Add(List& list, const typename List::value_type& record) {
    constexpr std::size_t kCheckInterval = std::size_t{4} << 20;
    CheckCapacity(list, list.size() + 1);
    list.push_back(record);
    written += sizeof record;
    if (written >= kCheckInterval) [[unlikely]]
      CheckInterruption(std::exchange(written, 0));
  }

 private:
  std::size_t written = 0;  // bytes since the last check
};

std::uint32_t LeastCount(double wanted);

// Turns a list for each item, of which this process has filled its own, into a list for each process, which
// all processes have. Item i belongs to process i % processes. Collective.
Status SharePatterns(Communicator& grid, std::vector<FrequentPatterns>& found);

// Numbers of patterns of each size, from 1 on.
std::vector<std::size_t> CountBySize(std::span<const FrequentPatterns> found);

// Calls use(set, weights) for all results, in the order of their first items, and empties the lists. These
// can have either form that SharePatterns describes. `weights` is null if there are none.
template <typename Use>
void ConsumePatterns(std::span<FrequentPatterns> found, Use use) {
  std::vector<std::size_t> next(found.size());
  Effort effort;
  for (std::size_t turn = 0; turn < found.size() && !found[turn].sets.empty();
       turn = (turn + 1) % found.size()) {
    FrequentPatterns& some = found[turn];
    std::size_t& i = next[turn];
    do {
      effort.Spend(10);
      use(some.sets[i], some.weights.empty() ? nullptr : &some.weights[i]);
    } while (++i < some.sets.size() && some.sets[i].size > 1);
    if (i == some.sets.size()) some = {};
  }
}

// The items that a search considers. It numbers them by their position among these.
struct FrequentItems {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // `wanted` is indexed by item; if empty, all items are.
  FrequentItems(const Baskets& baskets, std::uint32_t least, const std::vector<bool>& wanted = {});

  std::vector<std::uint32_t> items;   // numbers in other code
  std::vector<std::uint32_t> places;  // position of each item, or kNone
};

}  // namespace zolt
