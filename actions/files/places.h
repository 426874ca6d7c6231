// Allocation of blocks in a file that all worker processes write. The coordinator assigns offsets in the
// order of requests.
#pragma once

#include <cstdint>

#include "host/api/grid.h"

namespace zolt {

// Runs in the coordinator until the BlockPlaces of all worker processes are destroyed. Returns the number of
// blocks.
std::int64_t DistributeOffsets(Communicator& grid, std::int64_t blockSize);

// For worker processes.
class BlockPlaces {
 public:
  explicit BlockPlaces(Communicator& members) : grid(members) {}
  ~BlockPlaces();
  BlockPlaces(const BlockPlaces&) = delete;
  BlockPlaces& operator=(const BlockPlaces&) = delete;

  std::int64_t Next();  // not thread-safe

 private:
  Communicator& grid;
};

}  // namespace zolt
