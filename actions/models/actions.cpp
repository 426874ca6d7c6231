// Actions that fit, apply and assess models.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction Assess, ComputePSplineFit, FitModel, Optimize;
}

namespace zolt::models {

std::span<const Action> Actions() {
  using enum Action::Effort;
  static constexpr Action kActions[] = {
      {.code = action::pSpline, .name = "PSpline", .run = ComputePSplineFit},
      {.code = action::optimize, .name = "Optimize", .run = Optimize},
      {.code = action::fitModel,
       .name = "FitModel",
       .run = FitModel,
       .result = TableResult::Always,
       .effort = Model},
      {.code = action::assess, .name = "Assess", .run = Assess, .result = TableResult::OfGroups},
  };
  return kActions;
}

}  // namespace zolt::models
