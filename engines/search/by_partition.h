// Optima of the partitions of a table. Each process of a grid looks for those of its own partitions, without
// the others.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "engines/search/optimization.h"

namespace zolt {

struct OwnedPartition {
  std::string key;
  int owner;
};

// Where the client is talked to, and perhaps elsewhere, `tell` gets the optimum of each partition in this
// order, if it has one, as soon as it is known. After a failure, its own or that of a search, the others
// aren't looked for. Collective.
using TellOptimum = std::function<Status(std::size_t partition, const std::optional<Optimum>& found)>;
Status FindOptima(RequestContext& ccx, const OptimizationPlan& plan,
                  std::span<const OwnedPartition> partitions, const TellOptimum& tell);

}  // namespace zolt
