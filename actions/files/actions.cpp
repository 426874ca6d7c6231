// Actions that save tables in files and load them.
#include "request/action.h"
#include "request/action_codes.h"
#include "request/saved_files.h"

namespace zolt {
ActionFunction RequestRightToLoadCube, DirectZolt, ExportTable, ImportTable, LoadCube, SaveTable;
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
       .name = "ExportTable",
       .run = ExportTable,
       .reply = RowsFromAll,
       .needsGrid = true},
      {.code = action::importTable, .run = ImportTable, .use = TableUse::Upload, .reply = RowsFromAll},
  };
  return kActions;
}

}  // namespace zolt::files
