// Steps that the processes of a grid take together: when one fails, all throw what is wrong.
#pragma once

#include <cstdint>
#include <exception>
#include <span>
#include <stdexcept>
#include <string>

#include "client/connection.h"
#include "host/api/grid.h"
#include "runtime/process/agree.h"

namespace zolt {

// The first process that fails is heard, but before those that the server has refused: that may be because of
// the failure. Last come those that have just lost their connection. A `Known` failure is thrown as such by
// all.
template <typename Known = std::runtime_error, typename Step>
void Together(Communicator& grid, Step step) {
  const int size = grid.Size(), nobody = 3 * size;
  int place = nobody;
  bool isKnown = false;
  std::string reason;
  std::exception_ptr mine;
  try {
    step();
  } catch (const std::exception& error) {
    const bool isRefused = dynamic_cast<const RequestFailed*>(&error);
    const bool isLost = dynamic_cast<const ConnectionLost*>(&error);
    place = grid.Rank() + (isRefused ? size : isLost ? 2 * size : 0);
    isKnown = dynamic_cast<const Known*>(&error);
    reason = error.what();
    mine = std::current_exception();
  }
  const auto first = static_cast<int>(grid.Minimum(place));
  if (first == nobody) return;
  grid.Broadcast(isKnown, first % size);
  BroadcastWhole(grid, first % size, reason);
  if (first == place) std::rethrow_exception(mine);
  if (isKnown) throw Known(reason);
  throw std::runtime_error(reason);
}

// Somebody may replace a file while the processes open it.
inline void CheckIsOneFile(Communicator& grid, std::span<const std::int64_t> identity) {
  for (const std::int64_t mark : identity) {
    if (grid.Minimum(mark) == grid.Maximum(mark)) continue;
    throw std::runtime_error("Not all processes see the same file.");
  }
}

}  // namespace zolt
