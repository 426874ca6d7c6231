#include "actions/rules/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::rules {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::arm, "Arm", Counted, ComputeARM, TableUse::Read, FromGeneral, GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::rules
