#include "engines/rules/sequences.h"

#include <algorithm>

#include "engines/rules/sequence_search.h"
#include "groups/serialization.h"
#include "scan/merge_objects.h"

namespace zolt {

void SequenceTree::ItemsOf(std::uint32_t size, std::uint32_t number, std::vector<SequenceItem>& items) const {
  items.resize(size);
  for (; size > 0; --size) {
    std::uint64_t key;
    std::memcpy(&key, levels[size - 1][number].data(), sizeof key);
    const auto word = static_cast<std::uint32_t>(key);
    items[size - 1] = SequenceItem::OfWord(word);
    number = static_cast<std::uint32_t>(key >> 32);
  }
}

void SequenceEnumerator::PutInOrder() {
  const auto isBefore = [](const Event& a, const Event& b) {
    return a.item != b.item ? a.item < b.item : CompareNumbers(a.time, b.time) < 0;
  };
  if (!std::ranges::is_sorted(events, isBefore)) std::ranges::stable_sort(events, isBefore);
  std::size_t count = 0;
  for (const Event& event : events) {
    const bool isKnown = count > 0 && events[count - 1].item == event.item;
    if (isKnown && CompareNumbers(events[count - 1].time, event.time) == 0) {
      events[count - 1].weight.Merge(weighing.ofItems, event.weight);
    } else if (!isKnown || !rules.firstTimes) {
      events[count++] = event;
    }
  }
  events.resize(count);
  std::ranges::sort(events, [](const Event& a, const Event& b) {
    const int order = CompareNumbers(a.time, b.time);
    return order != 0 ? order < 0 : a.item < b.item;
  });
  if (rules.joinedTimes) JoinNeighbours();
}

// From the last event on, so that the mean time is that of all merged ones.
void SequenceEnumerator::JoinNeighbours() {
  std::size_t begin = events.size();
  double joined = 1;
  for (std::size_t i = events.size(); i-- > 0;) {
    const Event event = events[i];
    if (begin == events.size() || events[begin].item != event.item) {
      events[--begin] = event;
      joined = 1;
      continue;
    }
    Event& its = events[begin];
    Weight& weight = its.weight;
    if (!IsMissing(event.weight.frequency) && !IsMissing(event.weight.value)) {
      const double both = weight.frequency + event.weight.frequency;
      if (IsMissing(weight.frequency) || IsMissing(weight.value)) {
        weight = event.weight;
      } else {
        const double sum = event.weight.value * event.weight.frequency + weight.value * weight.frequency;
        weight = {both, both != 0 ? sum / both : kMissing};
      }
    }
    if (*rules.joinedTimes == Combining::Least) its.time = event.time;
    if (*rules.joinedTimes == Combining::Mean) {
      its.time = (its.time * joined + event.time) / (joined + 1);
      if (IsMissing(its.time)) its.time = kMissing;
      ++joined;
    }
  }
  events.erase(events.begin(), events.begin() + static_cast<std::ptrdiff_t>(begin));
}

// Returns whether an event can extend a sequence, whatever follows.
bool SequenceEnumerator::ContinueSequence(Place& place, const Place& from, bool& isJoined) const {
  const Event& event = events[place.event];
  if (from.size == 0) {
    place.first = place.event;
    place.weight = event.weight;
    return true;
  }
  place.weight.Merge(weighing.ofItems, event.weight);
  const double before = events[from.event].time, begin = events[place.first].time;
  const auto isWithin = [&](double since, double most) {
    if (IsMissing(most) || IsMissing(event.time)) return true;
    return !IsMissing(since) && !IsBelow(most, event.time - since);
  };
  return isWithin(begin, rules.mostDuration) && isWithin(before, rules.mostGap) &&
         Join(place, before, event.time, isJoined);
}

// Returns false if missing times leave open whether both belong to one set.
bool SequenceEnumerator::Join(Place& place, double before, double now, bool& isJoined) const {
  if (!IsMissing(place.setTime) && IsMissing(now)) return false;
  isJoined = !IsBelow(rules.mostGapInSet, Gap(IsMissing(place.setTime) ? before : place.setTime, now));
  double& time = place.setTime;
  if (!isJoined) {
    time = kMissing;
    place.inSet = 0;
    return true;
  }
  if (rules.setTime == Combining::Most) time = IsMissing(time) ? now : std::max(time, now);
  if (rules.setTime == Combining::Least) time = IsMissing(time) ? before : std::min(time, before);
  if (rules.setTime == Combining::Mean) {
    ++place.inSet;
    if (IsMissing(time)) time = IsMissing(before) ? now : before;
    time = IsMissing(now) ? kMissing : (now + place.inSet * time) / (place.inSet + 1);
  }
  return true;
}

bool SequenceEnumerator::Counts(const Place& place) const {
  if (rules.areWhole && place.event + 1 < events.size()) return false;
  const double first = events[place.first].time, last = events[place.event].time;
  if (IsMissing(rules.leastDuration)) return true;
  return !IsMissing(last) && (IsMissing(first) || !IsBelow(last - first, rules.leastDuration));
}

Weight SequenceEnumerator::Weigh(const Weight& its) const {
  const double value = weighing.ofItems == Combining::Mean ? its.Mean() : its.value;
  return IsMissing(value) ? Weight() : Weight{1, value};
}

namespace {

// Counts the sequences of one length whose beginnings are frequent.
struct Counter {
  struct Tally {
    std::uint32_t count = 0;       // of baskets
    std::uint32_t candidates = 0;  // baskets that have the sequence or could have a longer one
    std::uint32_t last = 0;        // number of the last counted basket, from 1 on
    std::uint32_t lastCandidate = 0;
    Weight weight{};
  };

  Combining ofBaskets;
  Numbering keys{sizeof(std::uint64_t)};
  std::vector<Tally> tallies{};

  Tally& Of(std::uint64_t key) {
    const std::uint32_t number = keys.FindOrAdd(reinterpret_cast<const char*>(&key));
    if (number == tallies.size()) {
      CheckCapacity(tallies, tallies.size() + 1);
      tallies.emplace_back();
    }
    return tallies[number];
  }
  std::uint64_t KeyAt(std::uint32_t number) const {
    std::uint64_t key;
    std::memcpy(&key, keys[number].data(), sizeof key);
    return key;
  }
  void Merge(const Counter& other) {
    Effort effort;
    for (std::uint32_t i = 0; i < other.tallies.size(); ++i) {
      effort.Spend(5);
      Merge(other.KeyAt(i), other.tallies[i]);
    }
  }
  void Merge(std::uint64_t key, const Tally& its) {
    Tally& tally = Of(key);
    tally.count += its.count;
    tally.candidates += its.candidates;
    tally.weight.Merge(ofBaskets, its.weight);
  }

  void Save(std::vector<std::byte>& bytes) const {
    for (std::uint32_t i = 0; i < tallies.size(); ++i) {
      Append(bytes, KeyAt(i));
      Append(bytes, tallies[i]);
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    std::uint64_t key;
    Tally its;
    Effort effort;
    while (!bytes.empty()) {
      effort.Spend(5);
      if (!TakeValue(bytes, key) || !TakeValue(bytes, its)) return ZOLT_E_INVALID_OPTION;
      Merge(key, its);
    }
    return {};
  }
};

template <typename Value>
Status CountSize(ThreadPool& pool, const Baskets& baskets, const SparseMatrix<Value>& matrix,
                 const SequenceOptions& options, const SequenceTree& tree, std::uint32_t size,
                 Counter& total) {
  constexpr std::size_t kMostChunks = 32, kWorthAChunk = 4096;  // each has a hash table of its own
  const std::size_t chunks = std::clamp(matrix.Entries() / kWorthAChunk, std::size_t{1}, kMostChunks);
  return RunChunks(pool, chunks, total, [&](PoolThread& thread, std::size_t chunk, Counter& part) -> Status {
    SequenceEnumerator enumerator(options.rules, baskets.columns);
    const std::size_t rows = matrix.Rows();
    for (std::size_t basket = rows * chunk / chunks; basket < rows * (chunk + 1) / chunks; ++basket) {
      if (thread.MustStop()) return {};
      const auto number = static_cast<std::uint32_t>(basket) + 1;
      enumerator.Run(matrix[number - 1], [&](const SequenceEnumerator::Step& step) {
        if (!options.items.empty() && !options.items[step.next.Item()]) return SequenceTree::kNone;
        if (step.size + 1 < size) return tree.Find(step.size, step.number, step.next);
        Counter::Tally& tally = part.Of(SequenceTree::KeyOf(step.number, step.next));
        if (std::exchange(tally.lastCandidate, number) != number) ++tally.candidates;
        if (step.counts) {
          if (std::exchange(tally.last, number) != number) ++tally.count;
          tally.weight.Merge(part.ofBaskets, enumerator.Weigh(step.weight));
        }
        return SequenceTree::kNone;
      });
    }
    return {};
  });
}

}  // namespace

// By increasing length: a sequence is only counted if its beginning is frequent.
Status FindSequences(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                     const SequenceOptions& options, Sequences& found) {
  if (baskets.items->All().Size() >= SequenceItem::kMostItems) return ZOLT_E_NO_MEMORY;
  const bool isWeighed = baskets.columns.weights[kSequenceWeight].value.has_value();
  if (options.rules.OnlyOrderMatters() && !isWeighed) {
    bool isDone = false;
    RETURN_IF_FAILED(FindOrderedSequences(grid, pool, baskets, options, found, isDone));
    if (isDone) return {};
  }
  const auto most = std::min(static_cast<std::size_t>(std::max(options.mostItems, 0)), baskets.longest);
  for (std::uint32_t size = 1; size <= most; ++size) {
    Counter counter{baskets.columns.weights[kSequenceWeight].ofBaskets};
    const auto count = [&](const auto& its) {
      return CountSize(pool, baskets, its, options, found.tree, size, counter);
    };
    RETURN_IF_FAILED(Agreed(grid, [&] { return baskets.WithTimes(count); }));
    if (grid.Size() > 1) {
      RETURN_IF_FAILED(MergeObjects(grid, counter));
      if (grid.Rank() + 1 < grid.Size()) counter = {counter.ofBaskets};
      RETURN_IF_FAILED(BroadcastObject(grid, counter));
    }
    const auto take = [&] {
      std::vector<std::uint32_t> order;
      for (std::uint32_t i = 0; i < counter.tallies.size(); ++i) {
        if (!IsBelow(counter.tallies[i].candidates, options.leastCount)) order.push_back(i);
      }
      std::ranges::sort(order, {}, [&](std::uint32_t i) { return counter.KeyAt(i); });
      Sequences::Level& level = found.levels.emplace_back();
      CheckCapacity(level.counts, order.size());
      if (isWeighed) CheckCapacity(level.scores, order.size());
      for (const std::uint32_t i : order) {
        const std::uint64_t key = counter.KeyAt(i);
        const SequenceItem next = SequenceItem::OfWord(static_cast<std::uint32_t>(key));
        (void)found.tree.FindOrAdd(size - 1, static_cast<std::uint32_t>(key >> 32), next);
        level.counts.push_back(counter.tallies[i].count);
        if (!isWeighed) continue;
        const Weight& weight = counter.tallies[i].weight;
        level.scores.push_back(counter.ofBaskets == Combining::Mean ? weight.Mean() : weight.value);
      }
      return Status();
    };
    RETURN_IF_FAILED(Agreed(grid, take));
    if (found.levels.back().counts.empty()) break;
  }
  return {};
}

}  // namespace zolt
