// Allocation of blocks in a file that all worker processes write. The coordinator assigns offsets in the
// order of requests.
#pragma once

#include <cstdint>

#include "host/api/grid.h"

namespace zolt {

// Runs in the coordinator until the BlockOffsets of all worker processes are destroyed. Returns the number of
// blocks.
std::int64_t DistributeOffsets(Communicator& grid, std::int64_t blockSize);

// For worker processes.
class BlockOffsets {
 public:
  explicit BlockOffsets(Communicator& members) : grid(members) {}
  ~BlockOffsets();
  BlockOffsets(const BlockOffsets&) = delete;
  BlockOffsets& operator=(const BlockOffsets&) = delete;

  std::int64_t Next();  // not thread-safe

 private:
  Communicator& grid;
};

}  // namespace zolt
