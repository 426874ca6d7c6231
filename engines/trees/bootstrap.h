// Random draws for forests: bootstrap samples of the rows, and the columns that nodes try.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/trees/coded_rows.h"
#include "numeric/random/hash.h"

namespace zolt {

// Random numbers that depend only on a key, such as that of a node, in any process and order.
class KeyedRandom {
 public:
  explicit KeyedRandom(std::uint64_t itsKey) : key(itsKey) {}

  // Returns the key for one of the parts of `owner`.
  static std::uint64_t KeyOf(std::uint64_t owner, std::uint64_t number) {
    return fmix64(owner ^ smix64((number + 1) * kGoldenRatio));
  }

  double Next() { return static_cast<double>(smix64(key += kGoldenRatio) >> 11) * 0x1p-53; }
  std::size_t Below(std::size_t count) {
    return static_cast<std::size_t>(Next() * static_cast<double>(count));
  }

 private:
  std::uint64_t key;
};

// Returns how often a tree's bootstrap sample contains each row, by chunk. Samples a fraction of the rows of
// all processes with replacement. Requires NumberRows.
std::vector<std::vector<std::uint8_t>> CountDraws(const CodedRows& coded, double fraction,
                                                  std::uint64_t seed);

// Keeps a random selection of the columns, in their order.
void DrawSubset(KeyedRandom random, std::size_t wanted, std::vector<std::uint32_t>& columns);

}  // namespace zolt
