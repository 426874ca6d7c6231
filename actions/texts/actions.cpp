#include "actions/texts/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::texts {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {action::txtParse, "TxtParse", Action::Admission::Counted, TxtParse, TableUse::Read,
       Action::Reply::FromGeneral, GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::texts
