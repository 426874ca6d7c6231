/*
 * Keeps the number of frequent patterns within a limit and gives all processes the results.
 * PatternOutput::Flush either adds to the number stored or, in a counting run, merges a thread's
 * bins into PatternLimit, which raises the minimum count once there are too many. CheckCount then
 * adds up the bins of all processes and decides whether the search may store its patterns.
 * SharePatterns distributes what was stored.
 */
#include "engines/rules/shared_search.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>

namespace zolt {

// If IsBelow doesn't regard the next lower integer as below `wanted`, that one is enough. The
// result is from 1 to 4294967295, so that the conversion can't overflow.
std::uint32_t LeastCount(double wanted) {
  double least = std::max(std::ceil(wanted), 1.0);
  if (least > 1 && !IsBelow(least - 1, wanted)) --least;
  return static_cast<std::uint32_t>(std::min(least, 4294967295.0));
}

void CountBins::Merge(const CountBins& other) {
  std::ranges::transform(bins, other.bins, bins.begin(), std::plus());
}

double CountBins::From(std::uint32_t least) const {
  return std::accumulate(bins.begin() + static_cast<std::ptrdiff_t>(BinOf(least)), bins.end(), 0.0);
}

std::uint32_t CountBins::LeastFor(double most, std::uint32_t least) const {
  std::size_t bin = bins.size() - 1;
  // Adds bins from the top until they hold more than `most`; the bin above the last one added then
  // begins at the result. With 5 patterns in bin 83, 8 in bin 82, none higher and `most` = 10, the
  // sum reaches 13 at bin 82, which gives BeginOf(83) = (83 - 32) << 1 = 102.
  for (double count = bins[bin]; count <= most && bin > BinOf(least);) count += bins[--bin];
  return From(least) <= most ? least : BeginOf(bin + 1);
}

namespace {

// The number of patterns to choose if there are too many.
double FewerThan(double many) {
  constexpr double kFew = 1 << 19, kShare = 1 / 8.0;
  return std::min(kFew, kShare * many);
}

}  // namespace

double HigherLeast(const CountBins& patterns, double many, std::uint32_t least) {
  const std::uint32_t higher = patterns.LeastFor(FewerThan(many), least);
  return patterns.From(higher) > 0 ? higher : 0;
}

PatternLimit::PatternLimit(const Communicator& grid, double leastCount, double itsMost)
    : requested(LeastCount(leastCount)), most(itsMost), least(requested) {
  constexpr double kMany = 1 << 22, kShare = 1 / 8.0;
  // With `most` = 80 million and 4 processes, each may store min(4194304, 10 million) / 4 =
  // 1048576 patterns.
  many = std::min(kMany, kShare * most) / grid.Size();
}

void PatternLimit::Merge(const CountBins& some) {
  const std::lock_guard guard(merging);
  // Once `least` has risen, lower counts may be missing from the bins, so the number from
  // `requested` on no longer suffices as a test.
  counted.Merge(some);
  // With fewer patterns the rest is counted soon.
  if (least > requested || counted.From(requested) > most) least = counted.LeastFor(FewerThan(most), least);
}

// All processes come to the same decision, which doesn't depend on their number or on the order in which
// patterns were counted: none of those that reach the final minimum has been omitted.
Status PatternLimit::CheckCount(Communicator& grid) {
  counted.MergeOver(grid);
  // Below the highest minimum of all processes the sums may be incomplete, so HigherLeast starts
  // from there.
  least = static_cast<std::uint32_t>(grid.Maximum(least));
  const double all = counted.From(requested);
  const bool areTooMany = least > requested || all > most;
  higherLeast = HigherLeast(counted, areTooMany ? most : all, least);
  return areTooMany ? ZOLT_E_MEMORY_LIMIT : Status();
}

void PatternOutput::Flush() {
  if (IsStoring()) {
    limit.stored += added;
  } else {
    limit.Merge(counted);
    counted = {};
    least = limit.least;
  }
  added = 0;
}

FrequentItems::FrequentItems(const Baskets& baskets, std::uint32_t least, const std::vector<bool>& wanted)
    : places(baskets.countsWith.size(), kNone) {
  for (std::uint32_t item = 0; item < places.size(); ++item) {
    if (baskets.countsWith[item] < least || (!wanted.empty() && !wanted[item])) continue;
    places[item] = static_cast<std::uint32_t>(items.size());
    items.push_back(item);
  }
}

Status SharePatterns(Communicator& grid, std::vector<FrequentPatterns>& found) {
  if (grid.Size() == 1) return {};
  std::vector<FrequentPatterns> all(static_cast<std::size_t>(grid.Size()));
  const auto join = [&](auto list) {
    auto& mine = all[static_cast<std::size_t>(grid.Rank())].*list;
    std::size_t count = 0;
    for (const FrequentPatterns& some : found) count += (some.*list).size();
    ReserveMemory(mine, count);
    // The exchange leaves an empty list behind, so that the memory of each is released as soon as
    // it has been copied.
    for (FrequentPatterns& some : found)
      std::ranges::copy(std::exchange(some.*list, {}), std::back_inserter(mine));
  };
  RETURN_IF_FAILED(Agreed(
      grid, [&] { return join(&FrequentPatterns::sets), join(&FrequentPatterns::weights), Status(); }));
  found = std::move(all);
  for (std::size_t process = 0; process < found.size(); ++process) {
    BroadcastWhole(grid, static_cast<int>(process), found[process].sets);
    BroadcastWhole(grid, static_cast<int>(process), found[process].weights);
  }
  return {};
}

std::vector<std::size_t> CountBySize(std::span<const FrequentPatterns> found) {
  std::vector<std::size_t> counts;
  for (const FrequentPatterns& some : found) {
    for (const FrequentPattern& each : some.sets) {
      // A pattern comes after its beginning, which is one item shorter, so a new size exceeds the
      // largest so far by just one.
      if (each.size > counts.size()) counts.push_back(0);
      ++counts[each.size - 1];
    }
  }
  return counts;
}

}  // namespace zolt
