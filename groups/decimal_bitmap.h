// Finds distinct numbers with a bitmap. Counts, prices and measurements have few decimals, so multiplying by
// a power of ten makes them integers. This takes a fraction of the time and memory of a hash table.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/key_set.h"

namespace zolt {

// For one column and one thread.
class DecimalBitmap {
 public:
  using Key = ShortKey<1>;  // a number
  // Shared by all threads: 0 until the first thread has chosen a power from its numbers, negative if none is
  // suitable.
  using Power = std::atomic<double>;

  explicit DecimalBitmap(Power* ofAll) : power(ofAll) {}  // null disables the bitmap

  // Returns the numbers that can't be marked.
  std::span<Key> Mark(std::span<Key> numbers);
  // Adds the numbers of this thread to those of other threads.
  void AddTo(std::vector<std::uint64_t>& all) const;

 private:
  double ChoosePower(std::span<const double> numbers) const;

  Power* power;
  std::vector<std::uint64_t> marks;
};

}  // namespace zolt
