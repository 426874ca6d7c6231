// Optimization for each partition of a table. Each process searches the optima of its own partitions
// independently.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "engines/optimizer/optimization.h"

namespace zolt {

// A partition of the table, and the process that stores it.
struct OwnedPartition {
  std::string key;
  int owner;
};

// Calls `report` on the coordinator, and maybe on other processes, with the optimum of each partition, in the
// order of `partitions` and as soon as it is known. An empty optimum means that the partition has none. After
// a failure of a search or of `report` the remaining partitions are skipped. Collective.
using ReportOptimum = std::function<Status(std::size_t partition, const std::optional<Optimum>& found)>;
Status FindOptima(RequestContext& ccx, const OptimizationPlan& plan,
                  std::span<const OwnedPartition> partitions, const ReportOptimum& report);

}  // namespace zolt
