// Actions that save tables in files and load them.
#include "actions/files/wire.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/saved_files.h"

namespace zolt {
ActionFunction CheckExport, RequestRightToLoadCube, DirectZolt, ExportTable, ImportTable, LoadCube, SaveTable;
}

namespace zolt::files {

std::span<const Action> Actions() {
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {.code = action::directZolt,
       .name = "DirectZolt",
       .run = DirectZolt,
       .use = TableUse::Upload,
       .reply = FromAll,
       .right = RightToLoad,
       .isSignedForAnyName = true},
      {.code = action::saveTable,
       .name = "SaveTable",
       .run = SaveTable,
       .right = RightToSave,
       .needsGrid = true},
      {.code = action::loadCube, .run = LoadCube, .use = TableUse::None, .ask = RequestRightToLoadCube},
      {.code = action::exportTable,
       .subAction = transfer::known,
       .name = "ExportTable",
       .run = ExportTable,
       .reply = RowsFromAll,
       .check = CheckExport,
       .needsGrid = true},
      {.code = action::importTable,
       .subAction = transfer::known,
       .run = ImportTable,
       .use = TableUse::Upload,
       .reply = RowsFromAll},
  };
  return kActions;
}

}  // namespace zolt::files
