// Action that finds association rules and sequential patterns.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction ComputeARM;
}

namespace zolt::rules {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::arm, .name = "Arm", .run = ComputeARM, .result = TableResult::Always},
  };
  return kActions;
}

}  // namespace zolt::rules
