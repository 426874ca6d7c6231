// Action that runs external modules.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction ExecuteExternal;
}

namespace zolt::external {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::executeExternal,
       .name = "ExecuteExternal",
       .run = ExecuteExternal,
       .result = GivesTable::Always,
       .needsGrid = true},
  };
  return kActions;
}

}  // namespace zolt::external
