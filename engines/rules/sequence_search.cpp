#include "engines/rules/sequence_search.h"

#include <algorithm>
#include <atomic>

#include "engines/rules/distributed_baskets.h"
#include "engines/rules/shared_search.h"

namespace zolt {
namespace {

// A frequent item at its position in a basket. Items with the same time form a set and are in ascending
// order.
struct Event {
  std::uint32_t item : 30;
  std::uint32_t endsSet : 1, isLast : 1;
};

// The frequent items of all baskets.
struct Events {
  std::vector<std::uint32_t> items;  // numbers of the frequent items in other code
  DistributedBaskets<Event> distributed{};
  bool hasSets = false;  // with more than one item
};

Status CollectEvents(const Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                     const SequenceOptions& options, Events& events, std::atomic<bool>& hasMissingTimes) {
  const FrequentItems frequent(baskets, LeastCount(options.leastCount), options.items);
  if (frequent.items.size() >> 30) return ZOLT_E_NO_MEMORY;
  events.items = frequent.items;
  PerThread<SequenceEnumerator> enumerators(pool);
  const auto write = [&](const PoolThread& thread, const auto& row, Event* end) {
    double before = kMissing;
    for (const SequenceEnumerator::Event& event :
         enumerators.Of(thread, options.rules, baskets.columns).Read(row)) {
      if (IsMissing(event.time) && !hasMissingTimes) hasMissingTimes = true;
      const std::uint32_t place = frequent.places[event.item];
      if (place == frequent.kNone) continue;
      if (std::exchange(before, event.time) == event.time) end[-1].endsSet = false;
      *end++ = {place, true, false};
    }
    return end;
  };
  return baskets.WithTimes(
      [&](const auto& matrix) { return events.distributed.Collect(grid, pool, matrix, write); });
}

// Finds all frequent sequences that begin with a given item. Not thread-safe.
//
// For the current sequence it has a list of the positions where the sequence ends in each basket. Items after
// the first of these yield the sequences with one more set; items in the same set as any of these yield the
// sequences whose last set has one more item.
class OrderSearch {
 public:
  OrderSearch(const Events& itsEvents, PatternLimit& limit, std::uint32_t itsMost)
      : events(itsEvents.distributed.All()),
        items(itsEvents.items),
        hasSets(itsEvents.hasSets),
        output(limit),
        mostItems(itsMost),
        nexts(2 * items.size()) {}

  void Run(std::uint32_t first, std::span<const std::uint32_t> where, FrequentPatterns& findings) {
    found = &findings;
    ends.clear();
    std::uint32_t count = 0, behind = 0;  // end of the last basket that has it
    for (const std::uint32_t at : where) {
      const bool isAgain = at < behind;
      for (behind = std::max(behind, at); !isAgain && !events[behind++].isLast;) continue;
      count += !isAgain;
      if (!isAgain || hasSets) ends.push_back(at);
    }
    open.assign(1, {1, first, count, 0, ends.size()});
    while (!open.empty()) {
      const Sequence sequence = open.back();
      open.pop_back();
      ends.resize(sequence.end);
      Report(sequence.size, sequence.next, sequence.count);
      if (sequence.size < mostItems) Extend(sequence);
    }
  }

 private:
  struct Sequence {
    std::uint32_t size, next, count;
    std::size_t begin, end;  // of its end positions in the baskets
  };
  // A possible next item. Numbers below the number of items mean an item in a later set; those above, the
  // same items in the last set.
  struct Next {
    std::uint64_t visit = 0;         // last visit of a basket with the item
    std::uint32_t count = 0;         // of baskets; 0 between two sequences
    std::size_t places = 0, to = 0;  // number of end positions, and where the next one is written
  };

  void Report(std::uint32_t size, std::uint32_t next, std::uint32_t count) {
    const auto all = static_cast<std::uint32_t>(items.size());
    output.Add(*found, {size, SequenceItem(items[next % all], next >= all).Word(), count});
  }

  // Calls use(next, place, isAgain) for all possible next items, basket by basket.
  template <typename Use>
  void ForEachNext(const Sequence& sequence, Use use) {
    const auto all = static_cast<std::uint32_t>(items.size());
    for (std::size_t i = sequence.begin; i < sequence.end;) {
      constexpr std::size_t kAhead = 16;  // baskets are far apart in memory
      if (i + kAhead < sequence.end) __builtin_prefetch(&events[ends[i + kAhead]]);
      ++visit;
      const auto addNext = [&](std::uint32_t next, std::uint32_t at) {
        const bool isAgain = std::exchange(nexts[next].visit, visit) == visit;
        if (!isAgain || hasSets) use(next, at, isAgain);
      };
      std::uint32_t last = ends[i];
      while (!events[last].endsSet) ++last;
      while (!events[last].isLast) ++last, addNext(events[last].item, last);
      effort.Spend(1 + (last - ends[i]) / 4);
      for (; i < sequence.end && ends[i] <= last; ++i) {
        for (std::uint32_t at = ends[i]; !events[at++].endsSet;) addNext(all + events[at].item, at);
      }
    }
  }

  void Extend(const Sequence& sequence) {
    seen.clear();
    ForEachNext(sequence, [&](std::uint32_t next, std::uint32_t, bool isAgain) {
      Next& its = nexts[next];
      if (its.count == 0) seen.push_back(next);
      its.count += !isAgain;
      ++its.places;
    });
    std::erase_if(seen, [&](std::uint32_t next) {
      return nexts[next].count >= output.Least() ? false : (nexts[next] = {nexts[next].visit}, true);
    });
    std::ranges::sort(seen);
    if (sequence.size + 1 == mostItems) {
      for (const std::uint32_t next : seen) Report(mostItems, next, nexts[next].count);
    } else {
      FindEnds(sequence);
    }
    for (const std::uint32_t next : seen) nexts[next] = {nexts[next].visit};
  }

  // Sequences are pushed in reverse order, so that the next one has the last positions and frees them before
  // the others are used.
  void FindEnds(const Sequence& sequence) {
    std::size_t end = sequence.end;
    for (auto next = seen.rbegin(); next != seen.rend(); ++next) {
      Next& its = nexts[*next];
      open.push_back({sequence.size + 1, *next, its.count, end, end + its.places});
      its.to = end;
      end += its.places;
    }
    CheckCapacity(ends, end);
    ends.resize(end);
    ForEachNext(sequence, [&](std::uint32_t next, std::uint32_t at, bool) {
      if (nexts[next].count > 0) ends[nexts[next].to++] = at;
    });
  }

  const std::span<const Event> events;
  const std::vector<std::uint32_t>& items;
  const bool hasSets;
  PatternOutput output;
  const std::uint32_t mostItems;
  FrequentPatterns* found = nullptr;
  std::vector<Next> nexts;
  std::uint64_t visit = 0;
  std::vector<std::uint32_t> seen, ends;
  std::vector<Sequence> open;  // stack of sequences to visit
  Effort effort;
};

// Reserves the memory of each size at once, because the sequences may take nearly all that is free.
Status ListFindings(std::span<FrequentPatterns> found, Sequences& sequences) {
  for (const std::size_t count : CountBySize(found)) {
    if (count >= SequenceTree::kNone) return ZOLT_E_NO_MEMORY;
    CheckInterruption(count * (sizeof(std::uint32_t) + sizeof(std::uint64_t)));
    sequences.levels.emplace_back().counts.reserve(count);
  }
  CheckedAppender lists;
  ConsumePatterns(found, [&](const FrequentPattern& each, const Weights*) {
    const auto [size, item, count] = each;
    const auto before =
        size > 1 ? static_cast<std::uint32_t>(sequences.levels[size - 2].counts.size() - 1) : 0;
    sequences.tree.List(size - 1, before, SequenceItem::OfWord(item));
    lists.Add(sequences.levels[size - 1].counts, count);
  });
  return {};
}

}  // namespace

Status FindOrderedSequences(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                            const SequenceOptions& options, Sequences& found, bool& isDone) {
  Events events;
  std::atomic<bool> hasMissingTimes = false;
  RETURN_IF_FAILED(
      Agreed(grid, [&] { return CollectEvents(grid, pool, baskets, options, events, hasMissingTimes); }));
  isDone = grid.Maximum(hasMissingTimes) == 0;
  if (!isDone) return {};
  RETURN_IF_FAILED(events.distributed.Distribute(grid, events.items.size()));
  std::vector<FrequentPatterns> sequences(events.items.size());
  RETURN_IF_FAILED(Agreed(grid, [&] {
    events.distributed.FindPlaces(events.items, baskets.rowsWith);
    events.hasSets =
        std::ranges::any_of(events.distributed.All(), [](Event event) { return !event.endsSet; });
    return Status();
  }));
  const auto most = static_cast<std::uint32_t>(std::max(options.mostItems, 1));
  PatternLimit limit(grid, options.leastCount, options.mostSequences);
  limit.failsEarly = options.failsEarly;
  const Status status = limit.Run(grid, sequences, [&] {
    const auto step = static_cast<std::size_t>(grid.Size());
    std::atomic<std::size_t> next = static_cast<std::size_t>(grid.Rank());
    return pool.Run([&](PoolThread& thread) -> Status {
      OrderSearch search(events, limit, most);
      for (std::size_t i; (i = next.fetch_add(step)) < sequences.size() && !thread.MustStop();) {
        search.Run(static_cast<std::uint32_t>(i), events.distributed.PlacesOf(i), sequences[i]);
      }
      return {};
    });
  });
  found.higherLeast = limit.higherLeast;
  RETURN_IF_FAILED(status);
  events.distributed = {};  // releases its memory
  RETURN_IF_FAILED(SharePatterns(grid, sequences));
  return Agreed(grid, [&] { return ListFindings(sequences, found); });
}

}  // namespace zolt
