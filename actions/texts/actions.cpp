// Action for text analysis.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction TxtParse;
}

namespace zolt::texts {

std::span<const Action> Actions() {
  // Static storage keeps the array alive after the return, because the span handed out only points
  // to it.
  static constexpr Action kActions[] = {
      {.code = action::txtParse, .name = "TxtParse", .run = TxtParse, .result = TableResult::Always},
  };
  return kActions;
}

}  // namespace zolt::texts
