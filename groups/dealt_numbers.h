// Numbers of which each process has some that follow each other.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zolt {

struct DealtNumbers {
  std::vector<std::uint32_t> ends{0};  // of those of each process
  std::size_t own = 0;                 // among these

  std::uint32_t First() const { return own == 0 ? 0 : ends[own - 1]; }
  std::uint32_t Total() const { return ends.back(); }
};

// Tells whose they are, for very many: a table knows nearly all, and lies in the nearest cache.
class OwnersOfNumbers {
 public:
  explicit OwnersOfNumbers(const DealtNumbers& dealt)
      : ends(dealt.ends), shift(std::max(static_cast<int>(std::bit_width(dealt.Total())) - kBits, 0)) {
    std::uint16_t owner = 0;
    for (std::uint64_t first = 0; first < dealt.Total(); first += std::uint64_t{1} << shift) {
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
  std::vector<std::uint16_t> firsts;  // of some numbers that follow each other
};

}  // namespace zolt
