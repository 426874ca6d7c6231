// Actions for distributions of columns.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction BoxPlot, GetPercentiles, Histogram, KernelDensityEstimation;
}

namespace zolt::distributions {

std::span<const Action> Actions() {
  using enum Action::Effort;
  static constexpr Action kActions[] = {
      {.code = action::histogram, .name = "Histogram", .run = Histogram, .effort = Little},
      {.code = action::kernelDensityEstimation,
       .name = "KernelDensityEstimation",
       .run = KernelDensityEstimation},
      {.code = action::boxPlot, .name = "BoxPlot", .run = BoxPlot, .effort = Little},
      {.code = action::percentiles,
       .name = "Percentiles",
       .run = GetPercentiles,
       .result = TableResult::OfGroups,
       .effort = Little},
  };
  return kActions;
}

}  // namespace zolt::distributions
