#include "actions/transform/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::transform {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::transform, "Transform", Counted, Transform, TableUse::Read, FromGeneral, GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::transform
