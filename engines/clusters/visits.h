// Clusters reach farther than a process has points. From the outlines of the others' trees it sees which of
// its points may find others there that change what is known, and sends them.
#pragma once

#include <vector>

#include "engines/clusters/extent_search.h"
#include "scan/team.h"

namespace zolt {

// `known` is what this process has found among the points that it has, and then what is true of all.
// Collective.
Status MeasureOverGrid(const Team& team, ExtentSearch& mine, std::vector<Extremes>& known);

}  // namespace zolt
