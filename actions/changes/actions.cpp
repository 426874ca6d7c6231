#include "actions/changes/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::changes {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::appendTable, "AppendTable", Counted, AppendTableData, TableUse::Modify, FromGeneral},
      {action::deleteRows, "DELETEROWS", Counted, DeleteTheRows, TableUse::Change, FromGeneral},
      {action::update, "Update", Counted, UpdateTableData, TableUse::Change, FromGeneral},
      {action::settables, "Settables", Counted, AppendTables, TableUse::Change, FromGeneral},
  };
  return kActions;
}

}  // namespace zolt::changes
