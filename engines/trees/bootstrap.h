// Random draws for forests: bootstrap samples of the rows, and the columns that nodes try.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "engines/trees/coded_rows.h"
#include "numeric/random/stream.h"
#include "numeric/random/variates.h"

namespace zolt {

// A random stream with its own seed, identical in all processes.
class TreeRandom {
 public:
  TreeRandom(std::uint64_t seed, std::uint64_t key, std::uint64_t thread) {
    stream.seed = seed;
    stream.key = key;
    stream.thread = thread;
    (void)zmrsrnd(&stream);
  }
  double Next() {
    ++drawn;
    return GetOneVariateUNIFORM(&stream);
  }
  std::uint64_t Drawn() const { return drawn; }
  // Advances to the position of another process.
  void Follow(std::uint64_t itsDrawn) {
    while (drawn < itsDrawn) (void)Next();
  }
  std::size_t Below(std::size_t count) {
    return std::min(static_cast<std::size_t>(Next() * static_cast<double>(count)), count - 1);
  }
  // Draws how many of `draws` from `all` rows fall among the first `some`.
  std::size_t Share(std::size_t draws, std::size_t some, std::size_t all) {
    if (some == all || draws == 0) return draws;
    const double share = static_cast<double>(some) / static_cast<double>(all);
    return static_cast<std::size_t>(GetOneVariateBINOMIAL(&stream, static_cast<std::int64_t>(draws), share));
  }

 private:
  MRStruct stream{};
  std::uint64_t drawn = 0;  // by Next
};

// Returns how often a tree's bootstrap sample contains each row, by chunk. Samples a fraction of the rows of
// all processes with replacement. Requires NumberRows.
std::vector<std::vector<std::uint8_t>> CountDraws(const CodedRows& coded, double fraction,
                                                  std::uint64_t seed);

// Keeps a random selection of the columns, in their order.
void DrawSome(TreeRandom& random, std::size_t wanted, std::vector<std::uint32_t>& columns);

}  // namespace zolt
