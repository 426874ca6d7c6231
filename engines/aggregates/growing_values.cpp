/*
 * Keeps the values of a growing window sorted and counted, so that its statistics needn't start
 * afresh at each step. Take decides when the values of a list move here; from then on each passes
 * through Add into the sorted blocks, the running mode and the sums. The queries read only what
 * Add has gathered, so they are of use once Take has returned true. No value is taken out again,
 * which the running mode relies on.
 */
#include "engines/aggregates/growing_values.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "engines/values/percentile_ranks.h"

namespace zolt {

double OrderedValues::Add(double value, double count) {
  constexpr std::size_t kSmallest = 256;
  // The last block that begins at or below the value takes it. A value below all blocks goes into
  // block 0, whose entry in `firsts` is corrected after the insertion.
  const auto next = static_cast<std::size_t>(std::ranges::upper_bound(firsts, value) - firsts.begin());
  const std::size_t i = next > 0 ? next - 1 : 0;
  if (blocks.empty()) {
    firsts.push_back(value);
    counts.push_back(0);
    blocks.emplace_back();
  }
  std::vector<Counted>& block = blocks[i];
  auto at = std::ranges::lower_bound(block, value, {}, &Counted::value);
  if (at == block.end() || at->value != value) {
    at = block.insert(at, {value, 0});
    ++different;
  }
  const double times = at->count += count;
  firsts[i] = block.front().value;
  counts[i] += count;
  all += count;
  // From 256 entries on, or as many as there are blocks if that is more, a block is halved.
  // `times` was copied because the split can invalidate `at`.
  if (block.size() < std::max(kSmallest, blocks.size())) return times;

  const auto middle = block.begin() + std::ssize(block) / 2;
  std::vector<Counted> upper(middle, block.end());
  block.erase(middle, block.end());
  double ofUpper = 0;
  for (const Counted& each : upper) ofUpper += each.count;
  counts[i] -= ofUpper;
  const auto behind = static_cast<std::ptrdiff_t>(i) + 1;
  firsts.insert(firsts.begin() + behind, upper.front().value);
  counts.insert(counts.begin() + behind, ofUpper);
  blocks.insert(blocks.begin() + behind, std::move(upper));
  return times;
}

// Skips whole blocks by their counts, 16 at once while possible, then walks through one block.
// With blocks of 3 and 2 values, place 3 becomes 0 in the second block and yields its first value.
// A place at or beyond the total is missing.
double OrderedValues::At(double place) const {
  // Processors sum a fixed number of counts with vector instructions.
  constexpr std::size_t kAtOnce = 16;  // blocks
  std::size_t i = 0;
  for (; i + kAtOnce <= counts.size(); i += kAtOnce) {
    const double* const some = &counts[i];
    const double sum = std::accumulate(some, some + kAtOnce, 0.0);
    if (place < sum) break;
    place -= sum;
  }
  for (; i < counts.size(); ++i) {
    if (place >= counts[i]) {
      place -= counts[i];
      continue;
    }
    for (const auto& [value, count] : blocks[i]) {
      if (place < count) return value;
      place -= count;
    }
  }
  return kMissing;
}

void GrowingValues::Add(double value, double count, const ValueCodes& codes) {
  const double times = values.Add(value, count);
  // Counts only grow, so no value but the one just added can overtake the mode. Ties go to the one
  // that `codes` puts first.
  const bool isBetter = times > timesOfMode || (times == timesOfMode && codes.Compare(value, mode) < 0);
  if (isBetter) mode = value, timesOfMode = times;
  sums.Merge({.n = count, .sum = count * value, .shift = value, .min = value, .max = value});
}

bool GrowingValues::Take(ValueList& list, const ValueCodes& codes) {
  constexpr std::size_t kEnough = 8;  // scans that take as long as sorting the values
  if (values.Count() == 0) {
    searched += list.Size();
    // With 100 values at each call, the first eight return false and the ninth, at 900 > 800,
    // moves them. A refusal leaves the list and `missing` untouched.
    if (searched <= kEnough * list.Size()) return false;
  }
  missing |= list.Missing();
  if (list.Size() == 0) return true;
  for (const auto& [value, count] : list.TakeAll()) Add(value, count, codes);
  return true;
}

// Each kind of missing value that occurred counts as one more value.
double GrowingValues::CountDifferent() const { return values.CountDifferent() + std::popcount(missing); }

double GrowingValues::Mode(const ValueCodes&, bool always) const {
  const bool isOne = timesOfMode > 0 && (always || timesOfMode > 1 || values.CountDifferent() == 1);
  // Adding 0.0 turns a negative zero into a plain one.
  return isOne ? mode + 0.0 : kMissing;
}

double GrowingValues::Percentile(double percentage) const {
  const PercentileRanks places({.percentages = {&percentage, 1}});
  const auto all = static_cast<std::int64_t>(values.Count());
  double slots[2] = {kMissing, kMissing};
  std::int64_t known = -1;
  places.ForEach(all, 0, all, [&](std::size_t slot, std::int64_t place) {
    // If both slots ask for the same rank, the second takes the value already found.
    slots[slot] = place == known ? slots[0] : values.At(static_cast<double>(place));
    known = place;
  });
  return places.Between(slots);
}

}  // namespace zolt
