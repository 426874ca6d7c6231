#include "actions/files/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::files {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::directZolt, "DirectZolt", Counted, DirectZolt, TableUse::Upload},
      {action::saveTable, "SaveTable", Counted, SaveTable, TableUse::Read, FromGeneral},
      {action::loadCube, "", Counted, LoadCube, TableUse::Upload, FromGeneral},
      {action::exportTable, "ExportTable", Counted, ExportTable, TableUse::Read},
      {action::importTable, "", Counted, ImportTable, TableUse::Upload},
  };
  return kActions;
}

}  // namespace zolt::files
