// Result tables of the maximization of a function.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engines/optimizer/optimization.h"
#include "results/convergence.h"
#include "results/layout.h"

namespace zolt {

// What the tables contain besides the optimum.
struct OptimumReport {
  std::vector<Text> parameters;
  std::vector<std::string> constraints;
  std::int32_t technique;
  SearchLimits limits;
  double alpha;
  bool hasHistory;
};

// In the order that clients expect.
std::vector<QJTable> MakeTables(const RequestContext& ccx, std::string_view partitionKey,
                                const OptimumReport& report, const Optimum& found);

}  // namespace zolt
