// Optimisation for each partition of a table. Each process searches the optima of its own partitions
// independently.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "engines/optimizer/optimization.h"

namespace zolt {

struct OwnedPartition {
  std::string key;
  int owner;
};

// Calls `tell` with the optimum of each partition in this order, as soon as it is known; it is empty if there
// is none. At least the coordinator does this. After a failure of a search or of `tell` the remaining
// partitions are skipped. Collective.
using TellOptimum = std::function<Status(std::size_t partition, const std::optional<Optimum>& found)>;
Status FindOptima(RequestContext& ccx, const OptimizationPlan& plan,
                  std::span<const OwnedPartition> partitions, const TellOptimum& tell);

}  // namespace zolt
