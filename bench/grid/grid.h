#pragma once

#include "host/api/grid.h"

namespace zolt {

extern std::unique_ptr<QJGrid> ownGrid;  // that the benchmarks run on

}  // namespace zolt
