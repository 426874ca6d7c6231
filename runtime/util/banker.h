// Subsets in banker's order: by their number of members, those of one size by their members in ascending
// order. After the last subset the same one comes again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zolt {

// A subset of n members as bits, member 0 being the highest bit of the first byte. Bits behind the n-th are
// 0.
using SubsetMask = std::span<std::uint8_t>;

void NextBanker(SubsetMask mask, std::size_t n);

// A subset as the numbers of its members, from 0 to n - 1 and ascending. The next one has as many.
void NextBankerIdx(std::span<std::int64_t> members, std::int64_t n);

struct BankerDifference {
  std::size_t first;   // the first member that only one subset has, n when they are equal
  std::size_t before;  // members of the first subset that come before it
};
BankerDifference CompareBanker(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b,
                               std::size_t n);

}  // namespace zolt
