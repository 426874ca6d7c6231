#include "actions/models/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::models {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::pSpline, "PSpline", Counted, ComputePSplineFit, TableUse::Read, FromGeneral},
      {action::optimize, "Optimize", Counted, Optimize, TableUse::Read, FromGeneral},
      {action::fitModel, "FitModel", Counted, FitModel, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::assess, "Assess", Counted, Assess, TableUse::Read, FromGeneral, GivesTable::OfGroups},
  };
  return kActions;
}

}  // namespace zolt::models
