// Actions that change the rows of tables.
#include "request/action.h"
#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {
ActionFunction AppendTableData, AppendTables, DeleteTheRows, UpdateTableData;
}

namespace zolt::changes {
namespace {

Status CheckAppend(RequestContext& ccx) {
  return HasLevels(*ccx.visible.table) ? ZOLT_E_APPEND_TO_CLASS_COLUMNS : Status();
}

// Other sub-actions than dropping the sources replace rows or partitions.
TableAccess AccessToAppendTables(const QJPLIM_ACTION& header) {
  const bool onlyAddsRows = (header.subAction & ~kDropSources) == 0;
  return {.use = TableUse::Change,
          .mustSee = onlyAddsRows ? MustSee::Nothing : MustSee::All,
          .dropsFurtherTables = (header.subAction & kDropSources) != 0};
}

}  // namespace

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::appendTable,
       .name = "AppendTable",
       .run = AppendTableData,
       .use = TableUse::Modify,
       .check = CheckAppend,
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
       .mustSee = MustSee::Nothing,
       .countsRows = true},
      {.code = action::settables,
       .name = "Settables",
       .run = AppendTables,
       .use = TableUse::Change,
       .accessFor = AccessToAppendTables},
  };
  return kActions;
}

}  // namespace zolt::changes
