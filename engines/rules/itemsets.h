// Finds the sets of items that many baskets have. This is frequent itemset mining, as for association rules.
// The search goes depth first through projected baskets or, where these are dense, through bitmaps of them as
// Eclat does (Zaki, IEEE Transactions on Knowledge and Data Engineering 12, 2000).
//
//   Itemsets frequent;
//   RETURN_IF_FAILED(FindItemsets(grid, pool, baskets, {.leastCount = 1000, .mostItems = 4}, frequent));
//   for (std::uint32_t i = 0; i < frequent.Count(2); ++i) pairs.push_back(frequent.CountOf({2, i}));
//
// All processes find the same ones, in the same order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/process/heap.h"

namespace zolt {

struct ItemsetWish {
  double leastCount = 1;  // of baskets; those that none has aren't found in any case
  std::int32_t mostItems = 1;
};

struct Itemset {
  std::uint32_t size = 0, place = 0;  // among those of its size
};

// A tree: a set stands below the one that lacks its last item. Items are in ascending order.
class Itemsets {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::uint32_t LargestSize() const { return static_cast<std::uint32_t>(levels.size()); }
  std::uint32_t Count(std::uint32_t size) const {
    return size - 1 < levels.size() ? static_cast<std::uint32_t>(levels[size - 1].items.size()) : 0;
  }

  double CountOf(Itemset set) const { return levels[set.size - 1].counts[set.place]; }
  std::uint32_t ItemAt(Itemset set) const { return levels[set.size - 1].items[set.place]; }  // the last one
  const Weights& WeightsOf(Itemset set) const;  // missing ones where nothing is weighed
  void ItemsOf(Itemset set, std::vector<std::uint32_t>& items) const;

  // The set that has one more item, which must be larger than the others. False when it isn't frequent.
  bool Extend(Itemset& set, std::uint32_t item) const;
  // The empty set is extended first.
  bool Find(std::span<const std::uint32_t> items, Itemset& set) const;

 private:
  friend class ItemsetTree;

  struct Level {
    AreaVector<std::uint32_t> items, parents, counts;
    AreaVector<std::uint32_t> begins{};  // of what stands below each, then the end
    AreaVector<Weights> weights{};
  };
  std::vector<Level> levels;  // by size
};

// How many baskets a set must have, so that those that only chance makes are no more than can be looked at.
double ChooseLeastCount(const Baskets& baskets, std::int32_t mostItems);

// Collective.
Status FindItemsets(Communicator& grid, WorkerPool& pool, const Baskets& baskets, const ItemsetWish& wish,
                    Itemsets& found);

}  // namespace zolt
