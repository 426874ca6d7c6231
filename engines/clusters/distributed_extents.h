// Measures clusters that extend over several processes. Each process has the upper levels of the others'
// trees, from which it sees which of its points can improve the known distances there, and sends only those.
#pragma once

#include <vector>

#include "engines/clusters/extent_search.h"
#include "scan/task_group.h"

namespace zolt {

// `known` contains the distances found among the points of this process, and then those of all. Collective.
Status MeasureOverGrid(const TaskGroup& taskGroup, ExtentSearch& mine, std::vector<Extremes>& known);

}  // namespace zolt
