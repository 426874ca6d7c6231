// A file that the workers of a grid write together. The General gives out the places of its blocks, in the
// order in which they ask.
#pragma once

#include <cstdint>

#include "host/api/grid.h"

namespace zolt {

// On the General, until every worker's BlockPlaces has gone. Returns the number of blocks.
std::int64_t DistributeOffsets(Communicator& grid, std::int64_t blockSize);

// On a worker.
class BlockPlaces {
 public:
  explicit BlockPlaces(Communicator& members) : grid(members) {}
  ~BlockPlaces();
  BlockPlaces(const BlockPlaces&) = delete;
  BlockPlaces& operator=(const BlockPlaces&) = delete;

  std::int64_t Next();  // one thread at a time

 private:
  Communicator& grid;
};

}  // namespace zolt
