/*
 * Finds the itemsets that enough baskets contain, and stores them as a prefix tree. The baskets
 * are first reduced to their frequent items and distributed. Threads then search depth-first, one
 * first item after the other, with lists of positions in the baskets or, if these are dense and
 * have no weights, with bitmaps. Both searches report a set before its extensions, and these by
 * ascending item; the tree is built by appending in this order. The processes share their findings
 * before they build it.
 */
#include "engines/rules/itemsets.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>

#include "engines/rules/distributed_baskets.h"
#include "engines/rules/shared_search.h"
#include "host/api/clones.h"

namespace zolt {
namespace {

// Used in place of NoValue if there are so few frequent items that an entry fits into two bytes.
struct FewItems {
  // An entry of 16 bits has 15 for the item, enough for the positions 0 to 32767.
  static constexpr std::size_t kMost = std::size_t{1} << 15;
};

template <typename Value>
struct BasketEntry {
  using Word = std::conditional_t<std::is_same_v<Value, FewItems>, std::uint16_t, std::uint32_t>;

  // Marking the last item replaces a stored length: a search can go from any position to the end
  // of the basket without knowing where it began. An empty Value takes no space, so an entry has 2
  // bytes with FewItems and 4 with NoValue.
  Word item : 8 * sizeof(Word) - 1, isLast : 1;
  [[no_unique_address]] Value weights;
};

// The baskets in the form that the search needs: only frequent items, numbered by their position among these,
// without duplicates.
template <typename Value>
struct FrequentBaskets {
  std::vector<std::uint32_t> items;  // numbers that other code uses
  DistributedBaskets<BasketEntry<Value>> distributed;
};

// Finds all frequent sets that begin with a given item. Not thread-safe.
//
// Depth-first search with projected baskets: for the current set it has a list of the baskets that contain
// it, with the position in each where later items begin. These yield the sets with one more item. So it never
// visits a basket without the current set, and never tries a set that no basket has.
template <typename Value>
class ProjectedSearch {
 public:
  ProjectedSearch(const FrequentBaskets<Value>& itsBaskets, const BasketColumns& itsColumns,
                  PatternLimit& limit, std::uint32_t itsMost)
      : baskets(itsBaskets),
        entries(baskets.distributed.All()),
        columns(itsColumns),
        output(limit),
        mostItems(itsMost),
        counts(baskets.items.size()) {}

  // `first` is a position among the frequent items, so its own set is reported without testing the
  // count. `places` works as a stack that parallels `open`: each open set refers to a range of it.
  void Run(std::uint32_t first, FrequentPatterns& findings) {
    found = &findings;
    places.clear();
    CheckCapacity(places, baskets.distributed.PlacesOf(first).size());
    for (const std::uint32_t at : baskets.distributed.PlacesOf(first))
      places.push_back({at, entries[at].weights});
    open.assign(1, {1, first, 0, places.size()});
    while (!open.empty()) {
      const Set set = open.back();
      open.pop_back();
      // Drops the places of sets that were visited since this one was pushed. Its own places are
      // now the last ones, and those of its extensions can be appended.
      places.resize(set.end);
      Report(set.size, set.item, set.end - set.begin);
      if constexpr (kIsWeighed) {
        if (output.IsStoring()) output.AddWeights(*found, WeightsOf(set));
      }
      if (set.size < mostItems) Extend(set);
    }
  }

 private:
  static constexpr bool kIsWeighed = !std::is_empty_v<Value>;

  // The position where a set ends in a basket, and the weights of its items there.
  struct Place {
    std::uint32_t at;
    [[no_unique_address]] Value weights;
  };
  struct Set {
    std::uint32_t size, item;
    std::size_t begin, end;  // of its places
  };

  // Adds the weights of the next item in a basket to those of the set so far. Works on a copy,
  // because one place can yield several extensions.
  Value Join(Value weights, [[maybe_unused]] const Value& next) const {
    if constexpr (kIsWeighed) {
      for (std::size_t set = 0; set < kWeightSets; ++set) {
        weights[set].Merge(columns.weights[set].ofItems, next[set]);
      }
    }
    return weights;
  }

  void Report(std::uint32_t size, std::uint32_t item, std::size_t count) {
    output.Add(*found, {size, baskets.items[item], static_cast<std::uint32_t>(count)});
  }

  // Join has already combined the items within each basket. Here a basket enters once, with 1 and
  // its value, no matter how many items it has combined. Baskets with a missing value or frequency
  // are left out. Means are formed after the loop, when everything is merged.
  Weights WeightsOf(const Set& set) const {
    Weights sums;
    for (std::size_t i = set.begin; i < set.end; ++i) {
      for (std::size_t k = 0; k < kWeightSets; ++k) {
        const WeightColumns& its = columns.weights[k];
        const Weight& ofBasket = places[i].weights[k];
        const double value = its.ofItems == Combining::Mean ? ofBasket.Mean() : ofBasket.value;
        if (!IsMissing(value) && !IsMissing(ofBasket.frequency)) sums[k].Merge(its.ofBaskets, {1, value});
      }
    }
    for (std::size_t k = 0; k < kWeightSets; ++k) {
      if (columns.weights[k].ofBaskets == Combining::Mean) sums[k].value = sums[k].Mean();
    }
    return sums;
  }

  // Prefetches, because the baskets that have a set are far apart in memory.
  void FetchAhead(std::size_t place, std::size_t end) const {
    constexpr std::size_t kAhead = 16;
    if (place + kAhead < end) __builtin_prefetch(&entries[places[place + kAhead].at]);
  }

  // Counts the items that follow the set in its baskets. A basket has its items in ascending order
  // and without duplicates, so it adds at most 1 to a count, and a set is reached by just one
  // path. Afterwards `seen` has the items that are frequent with the set, and only these have a
  // count other than 0.
  void Extend(const Set& set) {
    seen.clear();
    for (std::size_t i = set.begin; i < set.end; ++i) {
      FetchAhead(i, set.end);
      std::uint32_t at = places[i].at;
      // Starts at the entry of the set's last item and reads those behind it. If that entry is the
      // last of its basket, there is nothing to count.
      while (!entries[at].isLast) {
        const std::uint32_t item = entries[++at].item;
        if (counts[item]++ == 0) seen.push_back(item);
      }
      effort.Spend(1 + (at - places[i].at) / 4);
    }
    const auto isRare = [&](std::uint32_t item) {
      return counts[item] >= output.Least() ? false : (counts[item] = 0, true);
    };
    std::erase_if(seen, isRare);
    std::ranges::sort(seen);
    // Sets of the largest size aren't extended, and their counts are known already, so they need
    // no places. With weights they do, because WeightsOf reads them.
    if (!kIsWeighed && set.size + 1 == mostItems) {
      for (const std::uint32_t item : seen) Report(set.size + 1, item, std::exchange(counts[item], 0));
      return;
    }
    FindPlaces(set);
  }

  // Sets are pushed in reverse order, so that the next one has the last places and frees them before the
  // others are used.
  void FindPlaces(const Set& set) {
    // Example: the set has the places 0 to 3, item 5 has a count of 3 and item 9 of 2. Item 9 is
    // pushed first and gets 4 and 5, then item 5 gets 6 to 8. Item 5 is visited first, with its
    // own extensions from 9 on. When item 9 follows, the list is cut to 6 places.
    std::size_t end = set.end;
    for (auto item = seen.rbegin(); item != seen.rend(); ++item) {
      open.push_back({set.size + 1, *item, end, end + counts[*item]});
      end = open.back().end;
    }
    CheckCapacity(places, end);
    places.resize(end);
    ends.resize(counts.size());
    for (std::size_t i = 0; i < seen.size(); ++i) {
      // The sets were pushed in reverse, so the top of the stack belongs to seen[0], the one below
      // to seen[1].
      const Set& its = open[open.size() - 1 - i];
      ends[its.item] = its.begin;
    }
    for (std::size_t i = set.begin; i < set.end; ++i) {
      FetchAhead(i, set.end);
      const Place from = places[i];
      // The condition tests one entry and moves on, so the body sees the entry behind it. Rare
      // items are skipped because their count was reset to 0.
      for (std::uint32_t at = from.at; !entries[at++].isLast;) {
        const std::uint32_t item = entries[at].item;
        if (counts[item] != 0) places[ends[item]++] = {at, Join(from.weights, entries[at].weights)};
      }
    }
    for (const std::uint32_t item : seen) counts[item] = 0;
  }

  const FrequentBaskets<Value>& baskets;
  const std::span<const BasketEntry<Value>> entries;
  const BasketColumns& columns;
  PatternOutput output;
  const std::uint32_t mostItems;
  FrequentPatterns* found = nullptr;
  std::vector<std::uint32_t> counts;  // by item; 0 between two sets
  std::vector<std::size_t> ends;      // end of the places filled so far, by item
  std::vector<std::uint32_t> seen;
  std::vector<Place> places;
  std::vector<Set> open;  // stack of sets to visit
  Effort effort;
};

}  // namespace

// Builds the prefix tree.
class ItemsetTree {
 public:
  // Needs each set directly after its parent and the parent's earlier extensions. Example: {0},
  // {0,1}, {0,2}, {1}. When {0} is added, there are no pairs yet, so its children begin at 0. Both
  // pairs get the last single item so far, 0, as parent. When {1} is added, there are 2 pairs, so
  // its children begin at 2.
  static Status Make(std::span<FrequentPatterns> found, Itemsets& sets) {
    const bool areWeighed = !found.empty() && !found[0].weights.empty();
    const std::vector<std::size_t> counts = CountBySize(found);
    if (std::reduce(counts.begin(), counts.end()) >= Itemsets::kNone) return ZOLT_E_NO_MEMORY;
    sets.levels.clear();
    for (const std::size_t count : counts) MakeRoom(sets.levels.emplace_back(), count, areWeighed);
    CheckedAppender lists;
    ConsumePatterns(found, [&](const FrequentPattern& set, const Weights* weights) {
      Itemsets::Level& level = sets.levels[set.size - 1];
      lists.Add(level.items, set.item);
      lists.Add(level.counts, set.count);
      lists.Add(level.parents, set.size > 1 ? sets.Count(set.size - 1) - 1 : 0);
      lists.Add(level.begins, sets.Count(set.size + 1));
      if (weights) lists.Add(level.weights, *weights);
    });
    for (std::uint32_t size = 1; size <= sets.levels.size(); ++size) {
      // One more begin closes the range of the last set of each size. In the example, single items
      // have the begins 0, 2 and 2, so {1} has no children.
      sets.levels[size - 1].begins.push_back(sets.Count(size + 1));
    }
    return {};
  }

 private:
  // Reserves the final size at once, including the additional element of `begins`. The size in
  // bytes is passed on first, as filling this much memory can take long.
  static void MakeRoom(Itemsets::Level& level, std::size_t count, bool areWeighed) {
    const std::array lists{&level.items, &level.counts, &level.parents, &level.begins};
    CheckInterruption(count * (lists.size() * sizeof(std::uint32_t) + (areWeighed ? sizeof(Weights) : 0)));
    for (AreaVector<std::uint32_t>* const list : lists) list->reserve(count + 1);
    if (areWeighed) level.weights.reserve(count);
  }
};

namespace {

template <typename Value, typename Of>
Status FindFrequent(Communicator& grid, ThreadPool& pool, const Baskets& baskets, const SparseMatrix<Of>& its,
                    std::uint32_t least, FrequentBaskets<Value>& frequent) {
  using Entry = BasketEntry<Value>;
  const Status status = Agreed(grid, [&]() -> Status {
    // An entry has 31 bits for its item.
    if (its.Columns() >> 31) return ZOLT_E_NO_MEMORY;
    const FrequentItems chosen(baskets, least);
    frequent.items = chosen.items;
    return frequent.distributed.Collect(
        grid, pool, its, [&](const PoolThread&, const SparseRow<Of>& row, Entry* end) {
          for (std::size_t i = 0; i < row.columns.size(); ++i) {
            const std::uint32_t place = chosen.places[row.columns[i]];
            if (place == chosen.kNone) continue;
            // Items of a row are sorted, so duplicates are neighbours. A repeated item adds no
            // entry, but its weights are merged into the entry just written. That is end[-1],
            // since a rare item is skipped with all its duplicates.
            const bool isAgain = i > 0 && row.columns[i] == row.columns[i - 1];
            if (!isAgain) *end++ = {static_cast<typename Entry::Word>(place), false, {}};
            if constexpr (!std::is_empty_v<Value>) {
              for (std::size_t set = 0; set < kWeightSets; ++set) {
                end[-1].weights[set].Merge(baskets.columns.weights[set].ofItems, row.values[i].weights[set]);
              }
            }
          }
          return end;
        });
  });
  RETURN_IF_FAILED(status);
  return frequent.distributed.Distribute(grid, frequent.items.size());
}

// Bitmaps of baskets by item, for baskets that have many of the frequent items: the intersection of two
// bitmaps yields the baskets that have both.
class BasketBits {
 public:
  using Word = std::uint64_t;

  template <typename Value>
  static bool AreSuitable(const FrequentBaskets<Value>& baskets) {
    // Share of the items in an average basket with which bitmaps take no more memory than the baskets.
    constexpr double kLeastShare = 1 / 16.0;
    // A bitmap takes 1/8 byte for each basket and item, an entry with FewItems 2 bytes, hence
    // 1/16. With 1600 frequent items, a basket takes 200 bits in bytes, so 1600 / 8 = 200, as many
    // as 100 entries.
    return baskets.distributed.meanLength >= kLeastShare * static_cast<double>(baskets.items.size());
  }

  template <typename Value>
  explicit BasketBits(const FrequentBaskets<Value>& baskets)
      : words((Count(baskets) + kBits - 1) / kBits), bits(words * baskets.items.size()) {
    std::size_t basket = 0;
    for (const BasketEntry<Value>& entry : baskets.distributed.All()) {
      // The words of an item are contiguous, so that two items can be intersected in one pass.
      // With 3 words for an item, basket 70 of item 2 is bit 6 of word 2 * 3 + 1 = 7. Bits behind
      // the last basket stay 0 and don't disturb the counts.
      bits[entry.item * words + basket / kBits] |= Word{1} << basket % kBits;
      basket += entry.isLast;
    }
  }
  const Word* Of(std::size_t item) const { return &bits[item * words]; }

  // Has to stay declared before `bits`, whose size is computed from it.
  const std::size_t words;

 private:
  static constexpr std::size_t kBits = 64;
  template <typename Value>
  static std::size_t Count(const FrequentBaskets<Value>& baskets) {
    const auto isLast = [](const BasketEntry<Value>& entry) { return entry.isLast != 0; };
    return static_cast<std::size_t>(std::ranges::count_if(baskets.distributed.All(), isLast));
  }

  std::vector<Word> bits;
};

ZOLT_CLONES std::uint32_t CountBoth(const BasketBits::Word* a, const BasketBits::Word* b, std::size_t words) {
  std::uint64_t count = 0;
  for (std::size_t i = 0; i < words; ++i) count += static_cast<std::uint64_t>(std::popcount(a[i] & b[i]));
  return static_cast<std::uint32_t>(count);
}

// Does the same as ProjectedSearch, with bitmaps. Not thread-safe.
class BitSearch {
 public:
  BitSearch(const BasketBits& itsBits, std::span<const std::uint32_t> itsItems, PatternLimit& limit,
            std::uint32_t itsMost)
      : baskets(itsBits), items(itsItems), output(limit), mostItems(itsMost) {}

  void Run(std::uint32_t first, FrequentPatterns& findings) {
    found = &findings;
    std::vector<Next> later;
    // The counts are placeholders: Extend doesn't read them, but counts again.
    for (auto item = first + 1; item < items.size(); ++item) later.push_back({item, 0});
    const BasketBits::Word* const its = baskets.Of(first);
    // The intersection of a bitmap with itself yields the count of the single item.
    Report(1, {first, CountBoth(its, its, baskets.words)});
    if (mostItems > 1) Extend(1, {its, its + baskets.words}, later);
  }

 private:
  struct Next {
    std::uint32_t item, count;  // baskets that have the current set and the item
  };

  void Report(std::uint32_t size, const Next& next) {
    output.Add(*found, {size, items[next.item], next.count});
  }

  // An item that is rare together with a set is rare with all extensions of this set, too.
  void Extend(std::uint32_t size, const std::vector<BasketBits::Word>& having, std::span<const Next> some) {
    effort.Spend(1 + some.size() * having.size() / 8);
    std::vector<Next> later;
    for (const Next& next : some) {
      const std::uint32_t count = CountBoth(having.data(), baskets.Of(next.item), having.size());
      if (count >= output.Least()) later.push_back({next.item, count});
    }
    std::vector<BasketBits::Word> both(having.size());
    // Only items that are frequent with the current set are tried again. If B and D are frequent
    // with A but C is not, {A,B} is extended by D alone. The recursion ends when the largest size
    // is reached or no later items are left. `both` can be reused for the next item because the
    // call has returned by then.
    for (std::span<const Next> rest = later; !rest.empty();) {
      const Next next = rest.front();
      rest = rest.subspan(1);
      Report(size + 1, next);
      if (size + 1 == mostItems || rest.empty()) continue;
      std::transform(having.begin(), having.end(), baskets.Of(next.item), both.begin(), std::bit_and());
      Extend(size + 1, both, rest);
    }
  }

  const BasketBits& baskets;
  const std::span<const std::uint32_t> items;
  PatternOutput output;
  const std::uint32_t mostItems;
  FrequentPatterns* found = nullptr;
  Effort effort;
};

// The search of a process, whose threads take one of its items after the other.
template <typename Value>
class OwnSearch {
 public:
  OwnSearch(const Communicator& grid, ThreadPool& threads, FrequentBaskets<Value>& itsFrequent,
            const Baskets& itsBaskets, std::int32_t itsMost)
      : pool(threads),
        frequent(itsFrequent),
        baskets(itsBaskets),
        mostItems(static_cast<std::uint32_t>(std::max(itsMost, 1))),
        rank(static_cast<std::size_t>(grid.Rank())),
        processes(static_cast<std::size_t>(grid.Size())) {
    // Bitmaps can't hold weights, so they are considered only for types without them.
    if constexpr (std::is_empty_v<Value>) {
      if (BasketBits::AreSuitable(frequent)) bits.emplace(frequent);
    }
    // ProjectedSearch starts from the places of its first item, which bitmaps make unnecessary.
    if (!bits) frequent.distributed.FindPlaces(frequent.items, baskets.countsWith);
  }

  // Finds the sets that begin with the items of this process.
  Status Run(PatternLimit& limit, std::vector<FrequentPatterns>& found) const {
    // Process 1 of 3 takes the items 1, 4, 7 and so on. Each is taken by one thread, so found[i]
    // is written without a lock. The elements of other processes stay as they are until
    // SharePatterns.
    std::atomic<std::size_t> next = rank;
    const auto run = [&](PoolThread& thread, auto&& search) {
      for (std::size_t i; (i = next.fetch_add(processes)) < found.size() && !thread.MustStop();) {
        search.Run(static_cast<std::uint32_t>(i), found[i]);
      }
      return Status();
    };
    return pool.Run([&](PoolThread& thread) {
      return bits ? run(thread, BitSearch(*bits, frequent.items, limit, mostItems))
                  : run(thread, ProjectedSearch<Value>(frequent, baskets.columns, limit, mostItems));
    });
  }

 private:
  ThreadPool& pool;
  FrequentBaskets<Value>& frequent;
  const Baskets& baskets;
  const std::uint32_t mostItems;
  const std::size_t rank, processes;
  std::optional<BasketBits> bits;
};

template <typename Value, typename Of>
Status FindSets(Communicator& grid, ThreadPool& pool, const Baskets& baskets, const SparseMatrix<Of>& matrix,
                const ItemsetOptions& options, Itemsets& sets) {
  FrequentBaskets<Value> frequent;
  RETURN_IF_FAILED(FindFrequent(grid, pool, baskets, matrix, LeastCount(options.leastCount), frequent));
  std::vector<FrequentPatterns> found(frequent.items.size());
  std::optional<OwnSearch<Value>> search;
  // Building the bitmaps or places can fail for lack of memory on one process alone, so all have
  // to agree on the outcome before they go on.
  RETURN_IF_FAILED(Agreed(grid, [&] {
    search.emplace(grid, pool, frequent, baskets, options.mostItems);
    return Status();
  }));
  PatternLimit limit(grid, options.leastCount, options.mostSets);
  const Status status = limit.Run(grid, found, [&] { return search->Run(limit, found); });
  // Copied before the status is checked, so that the caller gets it even if the search fails.
  sets.higherLeast = limit.higherLeast;
  RETURN_IF_FAILED(status);
  // The search refers to `frequent`, so it has to go first. Both are released before the findings
  // of the other processes need memory.
  search.reset(), frequent.distributed = {};  // releases their memory
  RETURN_IF_FAILED(SharePatterns(grid, found));
  return Agreed(grid, [&] { return ItemsetTree::Make(found, sets); });
}

// Reads the counts of single items from the baskets.
Status TakeSingleItems(const Baskets& baskets, std::uint32_t least, Itemsets& sets) {
  // Single items need no search, as their counts are known. They are added in the order of
  // `frequent.items`, all in one list, which becomes a tree with one level.
  const FrequentItems frequent(baskets, least);
  FrequentPatterns found;
  CheckCapacity(found.sets, frequent.items.size());
  for (const std::uint32_t item : frequent.items) {
    found.sets.push_back({1, item, static_cast<std::uint32_t>(baskets.countsWith[item])});
  }
  return ItemsetTree::Make({&found, 1}, sets);
}

}  // namespace

// Needs a set with at least one item. Without weights, all sets share one empty object, so the
// reference stays valid.
const Weights& Itemsets::WeightsOf(Itemset set) const {
  static const Weights none{};
  const Level& level = levels[set.size - 1];
  return level.weights.empty() ? none : level.weights[set.place];
}

// A set stores just its last item and its parent, so the items are filled in from the last to the
// first.
void Itemsets::ItemsOf(Itemset set, std::vector<std::uint32_t>& items) const {
  items.resize(set.size);
  for (std::uint32_t size = set.size, place = set.place; size > 0; --size) {
    items[size - 1] = levels[size - 1].items[place];
    place = levels[size - 1].parents[place];
  }
}

// The empty set is the parent of all single items. For others, the begin of the next set is the
// end of this one's children, which works for the last set, too, thanks to the additional element.
Itemsets::Children Itemsets::ChildrenOf(Itemset set) const {
  if (set.size == 0) return {0, Count(1)};
  const AreaVector<std::uint32_t>& begins = levels[set.size - 1].begins;
  return {begins[set.place], begins[set.place + 1]};
}

// Binary search among the children, whose items ascend. Succeeds only for items behind the last
// one of the set, because the tree has a set just under its ascending order. `set` is unchanged on
// failure.
bool Itemsets::Extend(Itemset& set, std::uint32_t item) const {
  if (set.size >= levels.size()) return false;
  const AreaVector<std::uint32_t>& items = levels[set.size].items;
  const Children children = ChildrenOf(set);
  const auto end = items.begin() + children.end,
             at = std::lower_bound(items.begin() + children.begin, end, item);
  if (at == end || *at != item) return false;
  set = {set.size + 1, static_cast<std::uint32_t>(at - items.begin())};
  return true;
}

// The items must ascend: {1,0} isn't found even if {0,1} is. On failure, `set` is the longest
// prefix that was found. Without items, the result is true and the empty set.
bool Itemsets::Find(std::span<const std::uint32_t> items, Itemset& set) const {
  set = {};
  return std::ranges::all_of(items, [&](std::uint32_t item) { return Extend(set, item); });
}

// Estimates how many sets would reach each count if items were independent. Items are binned by frequency, in
// steps of a quarter of a power of 2.
double ChooseLeastCount(const Baskets& baskets, std::int32_t mostItems) {
  constexpr double kStep = 4, kMostSets = 200'000, kFewest = 10, kLeastShare = 0.001;
  constexpr std::size_t kLargestSize = 4, kSteps = 128;  // larger sets are rarer
  // Number of sets, by log2(all baskets / baskets with the set) in steps.
  std::vector<double> ofSize(kSteps), single(kSteps);
  for (const double count : baskets.countsWith) {
    if (!(count > 0)) continue;
    // An item in 100 of 1600 baskets has a ratio of 16 and goes to step 4 * log2(16) = 16. The
    // maximum with 1 avoids a negative logarithm, which has no valid step. Items without baskets
    // have been skipped, as the ratio would be infinite.
    const auto rarity = static_cast<std::size_t>(kStep * std::log2(std::max(baskets.count / count, 1.0)));
    ++single[std::min(rarity, kSteps - 1)];
  }
  std::vector<double> all = ofSize = single;
  const auto largest = std::min(static_cast<std::size_t>(std::max(mostItems, 1)), kLargestSize);
  for (std::size_t size = 2; size <= largest; ++size) {
    std::vector<double> larger(kSteps);
    for (std::size_t i = 0; i < kSteps; ++i) {
      for (std::size_t k = 0; i + k < kSteps; ++k) {
        // Shares of independent items multiply, so their steps add up. A set arises once for each
        // item that could be the last one added, hence the division: 10 items in step 8 yield 10 *
        // 10 / 2 = 50 pairs in step 16, where 45 exist. Sets beyond the last step are dropped.
        larger[i + k] += ofSize[i] * single[k] / static_cast<double>(size);
      }
    }
    ofSize = std::move(larger);
    std::ranges::transform(all, ofSize, all.begin(), std::plus());
  }
  std::size_t rarest = 0;
  // Accepts rarer steps as long as the estimated total stays within kMostSets. Step 0 is accepted
  // in any case.
  for (double sets = all[0]; rarest + 1 < kSteps && sets + all[rarest + 1] <= kMostSets;)
    sets += all[++rarest];
  // The smallest count that belongs to the rarest accepted step. If that is 19, the result is 1 in
  // 2^(20 / 4) = 32 baskets.
  const double byChance = baskets.count / std::exp2(static_cast<double>(rarest + 1) / kStep);
  // The other terms are lower bounds. For 50 baskets a set needs at least min(10, 50 / 10) = 5 of
  // them, for 1000 baskets 10, and above 10,000 the share of 0.001 demands more than that.
  return std::max({byChance, kLeastShare * baskets.count, std::min(kFewest, baskets.count / 10), 1.0});
}

Status FindItemsets(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                    const ItemsetOptions& options, Itemsets& found) {
  // With weights, even single items go through the search, because their weights have to be summed
  // over the baskets. The matrix must then hold purchases, or std::get throws.
  if (baskets.columns.HasWeights()) {
    return FindSets<Weights>(grid, pool, baskets, std::get<SparseMatrix<Purchase>>(baskets.matrix), options,
                             found);
  }
  const std::uint32_t least = LeastCount(options.leastCount);
  if (options.mostItems <= 1) return Agreed(grid, [&] { return TakeSingleItems(baskets, least, found); });
  const auto isFrequent = [least](double count) { return count >= least; };
  // Decides on the size of an entry from the number of items that reach the minimum, since entries
  // have positions among the frequent items and not the original numbers.
  const bool areFew =
      std::cmp_less_equal(std::ranges::count_if(baskets.countsWith, isFrequent), FewItems::kMost);
  const auto find = [&](const auto& its) {
    return areFew ? FindSets<FewItems>(grid, pool, baskets, its, options, found)
                  : FindSets<NoValue>(grid, pool, baskets, its, options, found);
  };
  return std::visit(find, baskets.matrix);
}

}  // namespace zolt
