// Sequential pattern mining: finds items that are often bought one after the other.
//
//   Sequences found;
//   RETURN_IF_FAILED(FindSequences(grid, pool, baskets, {.leastCount = 100, .mostItems = 3}, found));
// Baskets must have been read with times. Items with the same time, or nearly so, form a set, and a sequence
// consists of sets. All processes get the same sequences, in the same order.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/util/numbering.h"

namespace zolt {

// Criteria for sequences in a basket. Missing times precede all others.
struct SequenceRules {
  bool firstTimes = false;   // only the first occurrence of an item counts
  bool withoutGaps = false;  // no other items between those of the sequence
  bool areWhole = false;     // nor before or after them
  // If set, successive occurrences of the same item are merged, and this aggregate is their time.
  std::optional<Combining> joinedTimes{};
  double leastDuration = kMissing, mostDuration = kMissing;  // from the first item to the last one
  double mostGap = kMissing;                                 // between successive items
  double mostGapInSet = 0;
  // The reference time for mostGapInSet: mean, first or last time of the set. If not set, the time of the
  // previous item.
  std::optional<Combining> setTime{};

  // Returns whether a basket has a sequence as soon as it contains the items in this order.
  bool OnlyOrderMatters() const {
    return !withoutGaps && !areWhole && !joinedTimes && !setTime && mostGapInSet == 0 &&
           IsMissing(leastDuration) && IsMissing(mostDuration) && IsMissing(mostGap);
  }
};

// An item of a sequence, which belongs to the set of the previous item (joined) or begins the next one. Items
// that begin a set sort first.
class SequenceItem {
 public:
  static constexpr std::uint32_t kMostItems = std::uint32_t{1} << 31;

  SequenceItem() = default;
  SequenceItem(std::uint32_t item, bool isJoined) : word(item | (isJoined ? kMostItems : 0)) {}

  static SequenceItem OfWord(std::uint32_t word) { return {word & ~kMostItems, (word & kMostItems) != 0}; }

  std::uint32_t Item() const { return word & ~kMostItems; }
  bool IsJoined() const { return word & kMostItems; }
  std::uint32_t Word() const { return word; }

 private:
  std::uint32_t word = 0;
};

// Prefix tree of sequences. Each has a number among those of its length.
class SequenceTree {
 public:
  static constexpr std::uint32_t kNone = Numbering::kNone;

  std::uint32_t LargestSize() const { return static_cast<std::uint32_t>(levels.size()); }
  std::uint32_t Count(std::uint32_t size) const {
    return size - 1 < levels.size() ? static_cast<std::uint32_t>(levels[size - 1].Size()) : 0;
  }
  // Returns the number of the sequence with one more item; the empty sequence has number 0.
  std::uint32_t Find(std::uint32_t size, std::uint32_t number, SequenceItem next) const {
    if (size >= levels.size()) return kNone;
    const std::uint64_t key = KeyOf(number, next);
    return levels[size].Find(key, reinterpret_cast<const char*>(&key));
  }
  std::uint32_t FindOrAdd(std::uint32_t size, std::uint32_t number, SequenceItem next) {
    if (size >= levels.size()) levels.emplace_back(sizeof(std::uint64_t));
    const std::uint64_t key = KeyOf(number, next);
    return levels[size].FindOrAdd(reinterpret_cast<const char*>(&key));
  }
  // Adds a new sequence that Find needn't return: that takes a fraction of the memory.
  void List(std::uint32_t size, std::uint32_t number, SequenceItem next) {
    if (size >= levels.size()) levels.emplace_back(sizeof(std::uint64_t));
    const std::uint64_t key = KeyOf(number, next);
    levels[size].List(reinterpret_cast<const char*>(&key));
  }
  void ItemsOf(std::uint32_t size, std::uint32_t number, std::vector<SequenceItem>& items) const;

  // These keys sort in the order of the sequences' items.
  static std::uint64_t KeyOf(std::uint32_t number, SequenceItem next) {
    return std::uint64_t{number} << 32 | next.Word();
  }

 private:
  std::vector<Numbering> levels;
};

// Enumerates the sequences of baskets. Not thread-safe.
class SequenceEnumerator {
 public:
  SequenceEnumerator(const SequenceRules& itsRules, const BasketColumns& columns)
      : rules(itsRules), weighing(columns.weights[kSequenceWeight]) {}

  struct Event {
    double time;
    Weight weight;
    std::uint32_t item;
  };
  struct Step {
    std::uint32_t size = 0, number = 0;  // of the sequence to extend
    SequenceItem next{};
    bool counts = false;  // otherwise only longer sequences can count
    Weight weight{};      // of the sequence including the item
  };

  // Calls `visit(step)` for each sequence in a basket, as often as it occurs. `visit` returns the number of
  // the sequence, or kNone to skip its extensions.
  template <typename Value, typename Visit>
  void Run(const SparseRow<Value>& basket, Visit visit) {
    Read(basket);
    const auto count = static_cast<std::uint32_t>(events.size());
    open.assign(1, Place());
    while (!open.empty()) {
      Place& from = open.back();
      const bool isLast = from.next == count ||
                          (rules.withoutGaps && from.size > 0 && from.next > from.event + 1) ||
                          (rules.areWhole && from.next > from.size);
      if (isLast) {
        open.pop_back();
        continue;
      }
      effort.Spend(5);
      Place place = from;
      place.event = from.next++;
      place.next = place.event + 1;
      bool isJoined = false;
      if (!ContinueSequence(place, from, isJoined)) continue;
      const Step step{
          from.size, from.number, {events[place.event].item, isJoined}, Counts(place), place.weight};
      place.number = visit(step);
      ++place.size;
      if (place.number != SequenceTree::kNone) open.push_back(place);
    }
  }
  // Returns whether two successive events belong to one set if setTime isn't used.
  bool AreTogether(const Event& before, const Event& now) const {
    return !IsBelow(rules.mostGapInSet, Gap(before.time, now.time));
  }
  // Combines the weights of a sequence in a basket.
  Weight Weigh(const Weight& its) const;

  // Returns the events of a basket, sorted by time and item. Valid until the next call.
  template <typename Value>
  std::span<const Event> Read(const SparseRow<Value>& basket) {
    events.resize(basket.columns.size());
    for (std::size_t i = 0; i < events.size(); ++i) {
      events[i] = {basket.values[i].time, {}, basket.columns[i]};
      if constexpr (std::is_same_v<Value, Purchase>)
        events[i].weight = basket.values[i].weights[kSequenceWeight];
    }
    PutInOrder();
    return events;
  }

 private:
  // A sequence in a basket, and where its next item is searched.
  struct Place {
    std::uint32_t size = 0, number = 0;
    std::uint32_t event = 0, next = 0, first = 0;
    std::uint32_t inSet = 0;  // items after the first one of the set
    double setTime = kMissing;
    Weight weight{};
  };

  // Missing times precede all others.
  static double Gap(double before, double now) {
    if (IsMissing(now)) return 0;
    return IsMissing(before) ? std::numeric_limits<double>::max() : now - before;
  }
  void PutInOrder();
  void JoinNeighbours();
  bool ContinueSequence(Place& place, const Place& from, bool& isJoined) const;
  bool Join(Place& place, double before, double now, bool& isJoined) const;
  bool Counts(const Place& place) const;

  const SequenceRules& rules;
  const WeightColumns& weighing;
  std::vector<Event> events;
  std::vector<Place> open;
  Effort effort;
};

struct SequenceOptions {
  double leastCount = 1;  // of baskets
  std::int32_t mostItems = 1;
  SequenceRules rules{};
  std::vector<bool> items{};  // items that sequences may contain, by number; if empty, all
  // If only the order of items matters:
  double mostSequences = std::numeric_limits<double>::max();
  bool failsEarly = false;  // if there are many sequences, rather than counting them, which can take minutes
};

// The frequent sequences with their counts and scores.
struct Sequences {
  struct Tally {
    std::uint32_t count;  // of baskets
    double score;
  };
  struct Level {  // of one size, by number
    AreaVector<std::uint32_t> counts{};
    AreaVector<double> scores{};  // empty without weights
  };

  Tally TallyOf(std::uint32_t size, std::uint32_t number) const {
    const Level& its = levels[size - 1];
    return {its.counts[number], its.scores.empty() ? kMissing : its.scores[number]};
  }

  SequenceTree tree;
  std::vector<Level> levels;
  std::optional<double> higherLeast{};  // as in Itemsets
};

// Fails with ZOLT_E_MEMORY_LIMIT if there are too many sequences. Collective.
Status FindSequences(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                     const SequenceOptions& options, Sequences& found);

}  // namespace zolt
