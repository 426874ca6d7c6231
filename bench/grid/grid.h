// The grid on which the benchmarks run.
#pragma once

#include <sys/types.h>

#include <memory>
#include <vector>

#include "host/api/grid.h"

namespace zolt {

extern std::unique_ptr<QJGrid> ownGrid;  // the benchmarks' grid
extern std::vector<pid_t> ownProcesses;  // its processes

}  // namespace zolt
