#include "actions/transform/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::transform {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::transform, .name = "Transform", .run = Transform, .result = GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::transform
