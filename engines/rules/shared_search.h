// Parallel search for frequent patterns: each process searches for those that begin with some of the items,
// then all exchange their results.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>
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

// Numbers of patterns by their count, in bins that are narrow relative to the count.
class CountBins {
 public:
  void Add(std::uint32_t count) { ++bins[BinOf(count)]; }
  void Merge(const CountBins& other);
  void MergeOver(Communicator& grid) { AddOverGrid(grid, bins); }
  // The number of patterns that have at least this count, which must begin a bin or be the smallest one.
  double From(std::uint32_t least) const;
  // The smallest minimum count, `least` or the beginning of a bin, that at most `most` patterns have.
  std::uint32_t LeastFor(double most, std::uint32_t least) const;

 private:
  static constexpr int kDigits = 6;  // leading binary digits that distinguish bins
  static constexpr std::size_t kOfPower = std::size_t{1} << (kDigits - 1);  // bins between two powers of 2

  static std::size_t BinOf(std::uint32_t count) {
    const int shift = std::max(static_cast<int>(std::bit_width(count)) - kDigits, 0);
    return static_cast<std::size_t>(shift) * kOfPower + (count >> shift);
  }
  static std::uint32_t BeginOf(std::size_t bin) {
    const std::size_t shift = bin < kOfPower ? 0 : bin / kOfPower - 1;
    return static_cast<std::uint32_t>((bin - shift * kOfPower) << shift);
  }

  std::array<double, (32 - kDigits + 2) * kOfPower> bins{};
};

// A higher minimum count, with which far fewer than `many` patterns are frequent. 0 if none would be left.
double HigherLeast(const CountBins& patterns, double many, std::uint32_t least);

// Limits the number of patterns that a search finds. If there are very many, they are counted before they
// take memory.
class PatternLimit {
 public:
  PatternLimit(const Communicator& grid, double leastCount, double itsMost);

  // Calls search() up to three times, which fills `found` by means of PatternOutput. Fails with
  // ZOLT_E_MEMORY_LIMIT if there are too many patterns. Collective.
  template <typename Search>
  Status Run(Communicator& grid, std::vector<FrequentPatterns>& found, Search search) {
    const Status status = Agreed(grid, search);
    if (grid.Maximum(HasMany()) == 0) return status;
    if (failsEarly) {
      higherLeast = 0;
      return ZOLT_E_MEMORY_LIMIT;
    }
    isCounting = true;
    found.assign(found.size(), {});
    RETURN_IF_FAILED(Agreed(grid, search));
    RETURN_IF_FAILED(CheckCount(grid));
    isCounting = false;
    many = std::numeric_limits<double>::infinity();
    return Agreed(grid, search);
  }

  // Fail with a higherLeast of 0 instead of counting many patterns.
  bool failsEarly = false;
  // The result of HigherLeast if there are so many patterns that they were counted first.
  std::optional<double> higherLeast;

 private:
  friend class PatternOutput;

  bool HasMany() const { return static_cast<double>(stored) > many; }
  Status CheckCount(Communicator& grid);
  void Merge(const CountBins& some);

  const std::uint32_t requested;  // minimum count
  const double most;              // patterns of all processes
  double many;                    // patterns that this process may store before all are counted
  bool isCounting = false;
  std::atomic<std::size_t> stored = 0;
  std::atomic<std::uint32_t> least;  // rises once too many patterns have been counted
  std::mutex merging;
  CountBins counted;  // patterns with several items
};

// Receives the patterns that a thread finds.
class PatternOutput {
 public:
  explicit PatternOutput(PatternLimit& itsLimit) : limit(itsLimit), least(limit.least) {}
  ~PatternOutput() { Flush(); }
  PatternOutput(const PatternOutput&) = delete;
  PatternOutput& operator=(const PatternOutput&) = delete;

  std::uint32_t Least() const { return least; }  // the current minimum count
  bool IsStoring() const { return !limit.isCounting; }
  void Add(FrequentPatterns& found, const FrequentPattern& pattern) {
    constexpr std::size_t kAtOnce = 1 << 16;
    if (IsStoring()) {
      lists.Add(found.sets, pattern);
    } else if (pattern.size > 1) {
      counted.Add(pattern.count);
    }
    if (++added < kAtOnce) [[likely]]
      return;
    Flush();
    if (IsStoring() && limit.HasMany()) throw Interrupted{ZOLT_E_NO_MEMORY};
  }
  void AddWeights(FrequentPatterns& found, const Weights& weights) { lists.Add(found.weights, weights); }

 private:
  void Flush();

  PatternLimit& limit;
  std::uint32_t least;
  CheckedAppender lists;
  CountBins counted;
  std::size_t added = 0;  // since the last Flush
};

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
