// Action that transforms columns.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction Transform;
}

namespace zolt::transform {

std::span<const Action> Actions() {
  // The array is static because the returned span only refers to it and has to stay valid after
  // the call.
  static constexpr Action kActions[] = {
      {.code = action::transform, .name = "Transform", .run = Transform, .result = TableResult::Always},
  };
  return kActions;
}

}  // namespace zolt::transform
