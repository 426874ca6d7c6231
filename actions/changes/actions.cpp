// Actions that change the rows of tables.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction AppendTableData, AppendTables, DeleteTheRows, UpdateTableData;
}

namespace zolt::changes {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::appendTable,
       .name = "AppendTable",
       .run = AppendTableData,
       .use = TableUse::Modify,
       .mustSee = MustSee::Nothing},
      {.code = action::deleteRows,
       .name = "DELETEROWS",
       .run = DeleteTheRows,
       .use = TableUse::Change,
       .mustSee = MustSee::AllColumns,
       .takesViews = true},
      {.code = action::update,
       .name = "Update",
       .run = UpdateTableData,
       .use = TableUse::Change,
       .mustSee = MustSee::Nothing},
      {.code = action::settables, .name = "Settables", .run = AppendTables, .use = TableUse::Change},
  };
  return kActions;
}

}  // namespace zolt::changes
