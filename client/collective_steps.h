// Steps that all processes of a grid take: if one fails, all throw its error.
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

// Runs a step in each process. If several fail, local errors take precedence over refused requests, and these
// over lost connections, which may be their consequences. A `Known` exception is rethrown with its
// type by all processes.
template <typename Known = std::runtime_error, typename Step>
void RunCollectively(Communicator& grid, Step step) {
  const int size = grid.Size(), noFailure = 3 * size;
  int place = noFailure;
  bool isKnown = false;
  std::string reason;
  std::exception_ptr ownException;
  try {
    step();
  } catch (const std::exception& error) {
    const bool isRefused = dynamic_cast<const RequestFailed*>(&error);
    const bool isLost = dynamic_cast<const ConnectionLost*>(&error);
    place = grid.Rank() + (isRefused ? size : isLost ? 2 * size : 0);
    isKnown = dynamic_cast<const Known*>(&error);
    reason = error.what();
    ownException = std::current_exception();
  }
  const auto first = static_cast<int>(grid.Minimum(place));
  if (first == noFailure) return;
  grid.Broadcast(isKnown, first % size);
  BroadcastWhole(grid, first % size, reason);
  if (first == place) std::rethrow_exception(ownException);
  if (isKnown) throw Known(reason);
  throw std::runtime_error(reason);
}

// Checks that the file wasn't replaced while the processes opened it.
inline void CheckIsSameFile(Communicator& grid, std::span<const std::int64_t> identity) {
  for (const std::int64_t mark : identity) {
    if (grid.Minimum(mark) == grid.Maximum(mark)) continue;
    throw std::runtime_error(
        "The processes see different files. Load one from a folder that all machines share.");
  }
}

}  // namespace zolt
