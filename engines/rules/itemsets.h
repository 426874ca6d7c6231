// Frequent itemset mining, as for association rules: finds the sets of items that many baskets have.
// The search goes depth first through projected baskets or, if these are dense, through bitmaps as in
// Eclat (Zaki, IEEE Transactions on Knowledge and Data Engineering 12, 2000).
//
//   Itemsets frequent;
//   RETURN_IF_FAILED(FindItemsets(grid, pool, baskets, {.leastCount = 1000, .mostItems = 4}, frequent));
//   for (std::uint32_t i = 0; i < frequent.Count(2); ++i) pairs.push_back(frequent.CountOf({2, i}));
// All processes get the same sets, in the same order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

struct ItemsetOptions {
  double leastCount = 1;  // of baskets; sets that no basket has are never found
  std::int32_t mostItems = 1;
  double mostSets = std::numeric_limits<double>::max();
};

struct Itemset {
  std::uint32_t size = 0, place = 0;  // index among the sets of its size
};

// Prefix tree of itemsets: the parent of a set lacks its last item. Items are in ascending order.
class Itemsets {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::uint32_t LargestSize() const { return static_cast<std::uint32_t>(levels.size()); }
  std::uint32_t Count(std::uint32_t size) const {
    return size - 1 < levels.size() ? static_cast<std::uint32_t>(levels[size - 1].items.size()) : 0;
  }

  double CountOf(Itemset set) const { return levels[set.size - 1].counts[set.place]; }
  std::uint32_t ItemAt(Itemset set) const { return levels[set.size - 1].items[set.place]; }  // the last item
  const Weights& WeightsOf(Itemset set) const;  // missing weights if the request has none
  void ItemsOf(Itemset set, std::vector<std::uint32_t>& items) const;

  // The sets with one more item than this one, which may be empty: their places from `begin` to below `end`.
  struct Children {
    std::uint32_t begin, end;
  };
  Children ChildrenOf(Itemset set) const;
  // Adds an item, which must be larger than the others. Returns false if the new set isn't frequent.
  bool Extend(Itemset& set, std::uint32_t item) const;
  // Looks up a set by its items.
  bool Find(std::span<const std::uint32_t> items, Itemset& set) const;

  // Set if there are very many sets: a minimum count with which far fewer are frequent, or 0 if there is
  // none.
  std::optional<double> higherLeast;

 private:
  friend class ItemsetTree;

  struct Level {
    AreaVector<std::uint32_t> items, parents, counts;
    AreaVector<std::uint32_t> begins{};  // first child of each set, then the end
    AreaVector<Weights> weights{};
  };
  std::vector<Level> levels;  // by size
};

// Chooses a minimum count that limits the number of sets that are frequent by chance alone.
double ChooseLeastCount(const Baskets& baskets, std::int32_t mostItems);

// Fails with ZOLT_E_MEMORY_LIMIT if there are too many sets. Collective.
Status FindItemsets(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                    const ItemsetOptions& options, Itemsets& found);

}  // namespace zolt
