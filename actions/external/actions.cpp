#include "actions/external/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::external {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::executeExternal, "ExecuteExternal", Counted, ExecuteExternal, TableUse::Read, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::external
