// Counts, prices and measurements have few decimals, so a power of ten makes them whole. Then a bit for each
// tells the different ones apart, which takes a fraction of the time and memory of a table of keys.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/key_set.h"

namespace zolt {

// Of one column and one worker.
class DecimalMarks {
 public:
  using Key = ShortKey<1>;  // a number
  // The same for all workers: 0 until the first of them has seen some numbers, negative if none is good.
  using Power = std::atomic<double>;

  explicit DecimalMarks(Power* ofAll) : power(ofAll) {}  // null: marks nothing

  // Leaves the numbers that can't be marked.
  std::span<Key> Mark(std::span<Key> numbers);
  void AddTo(std::vector<std::uint64_t>& all) const;

 private:
  double ChoosePower(std::span<const double> numbers) const;

  Power* power;
  std::vector<std::uint64_t> marks;
};

}  // namespace zolt
