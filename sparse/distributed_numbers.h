// Consecutive numbers distributed over the processes: each process has a contiguous range.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zolt {

struct DistributedNumbers {
  std::vector<std::uint32_t> ends{0};  // end of each process's range
  std::size_t own = 0;                 // index of this process

  std::uint32_t First() const { return own == 0 ? 0 : ends[own - 1]; }
  std::uint32_t Total() const { return ends.back(); }
};

// Finds the owners of many numbers quickly with a lookup table that fits the L1 cache.
class OwnerLookup {
 public:
  explicit OwnerLookup(const DistributedNumbers& distributed)
      : ends(distributed.ends),
        shift(std::max(static_cast<int>(std::bit_width(distributed.Total())) - kBits, 0)) {
    std::uint16_t owner = 0;
    for (std::uint64_t first = 0; first < distributed.Total(); first += std::uint64_t{1} << shift) {
      while (ends[owner] <= first) ++owner;
      firsts.push_back(owner);
    }
  }
  std::size_t Of(std::uint32_t number) const {
    std::size_t owner = firsts[number >> shift];
    while (ends[owner] <= number) ++owner;
    return owner;
  }

 private:
  static constexpr int kBits = 12;

  const std::vector<std::uint32_t> ends;
  const int shift;
  std::vector<std::uint16_t> firsts;  // owner of the first number in each block of 2^shift
};

}  // namespace zolt
