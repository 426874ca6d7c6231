#include "actions/distributions/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::distributions {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::histogram, "Histogram", Counted, Histogram, TableUse::Read, FromGeneral},
      {action::kernelDensityEstimation, "KernelDensityEstimation", Counted, KernelDensityEstimation,
       TableUse::Read, FromGeneral},
      {action::boxPlot, "BoxPlot", Counted, BoxPlot, TableUse::Read, FromGeneral},
      {action::percentiles, "Percentiles", Counted, GetPercentiles, TableUse::Read, FromGeneral,
       GivesTable::OfGroups},
  };
  return kActions;
}

}  // namespace zolt::distributions
