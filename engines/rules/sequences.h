// Finds what is often bought one after the other. This is sequential pattern mining.
//
//   Sequences found;
//   RETURN_IF_FAILED(FindSequences(grid, pool, baskets, {.leastCount = 100, .mostItems = 3}, found));
//
// Baskets must have been read with times. Items that come at the same time, or nearly so, are a set, and a
// sequence is one of sets. All processes find the same ones, in the same order.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "engines/rules/baskets.h"
#include "runtime/util/numbering.h"

namespace zolt {

// What counts as a sequence in a basket. Missing times are those before all others.
struct SequenceRules {
  bool firstTimes = false;   // an item comes once, when it first came
  bool withoutGaps = false;  // nothing else comes between its items
  bool areWhole = false;     // and neither before nor behind them
  // Neighbours with the same item are one, at this time of theirs.
  std::optional<Combining> joinedTimes{};
  double leastDuration = kMissing, mostDuration = kMissing;  // from the first item to the last one
  double mostGap = kMissing;                                 // between any two neighbours
  double mostGapInSet = 0;
  // From which time of the set on: its mean one, its first or its last one. Without, from the item before.
  std::optional<Combining> setTime{};

  // Whether a basket has a sequence wherever its items come in that order.
  bool AreOrdersAlone() const {
    return !withoutGaps && !areWhole && !joinedTimes && !setTime && mostGapInSet == 0 &&
           IsMissing(leastDuration) && IsMissing(mostDuration) && IsMissing(mostGap);
  }
};

// An item of a sequence: in the set of the one before it, or in the next one. Those come first.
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

// Sequences by how they begin: each is known by a number among those of its length.
class SequenceTree {
 public:
  static constexpr std::uint32_t kNone = Numbering::kNone;

  std::uint32_t LargestSize() const { return static_cast<std::uint32_t>(levels.size()); }
  std::uint32_t Count(std::uint32_t size) const {
    return size - 1 < levels.size() ? static_cast<std::uint32_t>(levels[size - 1].Size()) : 0;
  }
  // That of the sequence with one more item; the empty one is 0.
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
  // For one that is new, and that nobody will look for: that takes a fraction of the memory.
  void List(std::uint32_t size, std::uint32_t number, SequenceItem next) {
    if (size >= levels.size()) levels.emplace_back(sizeof(std::uint64_t));
    const std::uint64_t key = KeyOf(number, next);
    levels[size].List(reinterpret_cast<const char*>(&key));
  }
  void ItemsOf(std::uint32_t size, std::uint32_t number, std::vector<SequenceItem>& items) const;

  // In the order of these keys are sequences in the order of their items.
  static std::uint64_t KeyOf(std::uint32_t number, SequenceItem next) {
    return std::uint64_t{number} << 32 | next.Word();
  }

 private:
  std::vector<Numbering> levels;
};

// Goes through the sequences of baskets. Serves one thread.
class SequenceWalk {
 public:
  SequenceWalk(const SequenceRules& itsRules, const BasketColumns& columns)
      : rules(itsRules), weighing(columns.weights[kSequenceWeight]) {}

  struct Event {
    double time;
    Weight weight;
    std::uint32_t item;
  };
  struct Step {
    std::uint32_t size = 0, number = 0;  // of the sequence that goes on
    SequenceItem next{};
    bool counts = false;  // else only a longer one can
    Weight weight{};      // of what is there with the item
  };

  // Calls `visit(step)` for each sequence that a basket has, as often as it has it. That gives the number of
  // the sequence, or kNone when nobody wants to know how it goes on.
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
      if (!GoOn(place, from, isJoined)) continue;
      const Step step{
          from.size, from.number, {events[place.event].item, isJoined}, Counts(place), place.weight};
      place.number = visit(step);
      ++place.size;
      if (place.number != SequenceTree::kNone) open.push_back(place);
    }
  }
  // Whether two events that follow each other belong to one set, if no time of the set counts.
  bool AreTogether(const Event& before, const Event& now) const {
    return !IsBelow(rules.mostGapInSet, Gap(before.time, now.time));
  }
  // What a basket has of a sequence weighs together.
  Weight Weigh(const Weight& its) const;

  // Those of a basket, by their times and items. Valid until the next call.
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
  // A sequence that begins so, and where it goes on.
  struct Place {
    std::uint32_t size = 0, number = 0;
    std::uint32_t event = 0, next = 0, first = 0;
    std::uint32_t inSet = 0;  // items behind the first one of the set
    double setTime = kMissing;
    Weight weight{};
  };

  // Missing times are those before all others.
  static double Gap(double before, double now) {
    if (IsMissing(now)) return 0;
    return IsMissing(before) ? std::numeric_limits<double>::max() : now - before;
  }
  void PutInOrder();
  void JoinNeighbours();
  bool GoOn(Place& place, const Place& from, bool& isJoined) const;
  bool Join(Place& place, double before, double now, bool& isJoined) const;
  bool Counts(const Place& place) const;

  const SequenceRules& rules;
  const WeightColumns& weighing;
  std::vector<Event> events;
  std::vector<Place> open;
  Effort effort;
};

struct SequenceWish {
  double leastCount = 1;  // of baskets
  std::int32_t mostItems = 1;
  SequenceRules rules{};
  std::vector<bool> items{};  // that sequences may have, by number; none: all
};

struct Sequences {
  struct Tally {
    std::uint32_t count;  // of baskets
    double score;
  };
  struct Level {  // of one size, by number
    AreaVector<std::uint32_t> counts{};
    AreaVector<double> scores{};  // none where nothing is weighed
  };

  Tally TallyOf(std::uint32_t size, std::uint32_t number) const {
    const Level& its = levels[size - 1];
    return {its.counts[number], its.scores.empty() ? kMissing : its.scores[number]};
  }

  SequenceTree tree;
  std::vector<Level> levels;
};

// Collective.
Status FindSequences(Communicator& grid, WorkerPool& pool, const Baskets& baskets, const SequenceWish& wish,
                     Sequences& found);

}  // namespace zolt
