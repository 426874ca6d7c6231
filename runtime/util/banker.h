// Enumerates subsets in banker's order: by their size, then lexicographically by their members. After the
// last subset, it is returned again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zolt {

// A subset of n elements as a bitmap; element 0 is the highest bit of the first byte. Unused bits are 0.
using SubsetMask = std::span<std::uint8_t>;

void NextBanker(SubsetMask mask, std::size_t n);

// A subset as ascending element numbers from 0 to n - 1. The next subset has the same size.
void NextBankerIdx(std::span<std::int64_t> members, std::int64_t n);

// Where two subsets differ first.
struct BankerDifference {
  std::size_t first;   // first element that is in only one of the subsets; n if they are equal
  std::size_t before;  // number of preceding elements of the first subset
};
BankerDifference CompareBanker(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b,
                               std::size_t n);

}  // namespace zolt
