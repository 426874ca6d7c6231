// Steps that may fail in one process only. Do, agree, then act: no process acts on an outcome that another
// one may not share, and none leaves between two collectives.
#pragma once

#include <utility>

#include "host/api/grid.h"
#include "host/api/status.h"

namespace zolt {

// The status of the exception that is being handled. What is no failure of a step is thrown on.
Status CaughtStatus();

// Runs a step and turns what it throws, faults included, into a status.
template <typename Step>
Status Attempt(Step&& step) {
  try {
    return std::forward<Step>(step)();
  } catch (...) {
    return CaughtStatus();
  }
}

// Runs the step in every process and gives all of them the same outcome.
template <typename Step>
Status Agreed(Communicator& grid, Step&& step) {
  return ReconcileStatus(grid, Attempt(std::forward<Step>(step)));
}

}  // namespace zolt
