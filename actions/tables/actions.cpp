// Actions that create, describe and drop tables.
#include "request/action.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {
ActionFunction AddTable, RequestRightToPurge, CompressUncompress, ComputedColumn, CreateTable,
    DistributionInfo, DropTable, PartitionInfo, Promote, PurgeTemptables, removeTable, Settablelifetime,
    TableInfo;
}

namespace zolt::tables {
namespace {

// Removing a computed column changes the table, removing what an upload has made drops it. Nothing else can
// be undone.
TableAccess AccessToUndo(const QJPLIM_ACTION& header) {
  switch (header.subAction) {
    case action::computedColumn: return {.use = TableUse::Change, .mustSee = MustSee::AllRows};
    case action::addTable:
    case action::addQJZUDTable: return {.use = TableUse::Modify};
    default: return {.use = TableUse::None};
  }
}

}  // namespace

std::span<const Action> Actions() {
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {.code = action::addTable,
       .name = "AddTable",
       .run = AddTable,
       .use = TableUse::Upload,
       .reply = FromAll,
       .isSignedForAnyName = true},
      {.code = action::dropTable,
       .name = "DropTable",
       .run = DropTable,
       .use = TableUse::Modify,
       .reply = FromAll,
       .needsRows = false,
       .takesViews = true},
      {.code = action::tableInfo,
       .name = "TableInfo",
       .run = TableInfo,
       .admission = Action::Admission::FreeWithoutBody,
       .use = TableUse::Look},
      {.code = action::computedColumn,
       .name = "ComputedColumn",
       .run = ComputedColumn,
       .use = TableUse::Change,
       .mustSee = MustSee::AllRows,
       .takesViews = true},
      {.code = action::removeTable,
       .name = "removeTable",
       .run = removeTable,
       .use = TableUse::Change,
       .reply = FromAll,
       .accessFor = AccessToUndo,
       .needsRows = false,
       .takesViews = true},
      {.code = action::partitionInfo,
       .name = "PartitionInfo",
       .run = PartitionInfo,
       .mustSee = MustSee::AllRows,
       .needsGrid = true},
      {.code = action::distributionInfo,
       .name = "DistributionInfo",
       .run = DistributionInfo,
       .mustSee = MustSee::AllRows,
       .needsGrid = true},
      {.code = action::promote,
       .name = "Promote",
       .run = Promote,
       .use = TableUse::Publish,
       .isSignedForAnyName = true,
       .takesViews = true},
      {.code = action::purgeTemptables,
       .name = "PurgeTemptables",
       .run = PurgeTemptables,
       .use = TableUse::None,
       .reply = FromAll,
       .ask = RequestRightToPurge},
      {.code = action::setTableLifetime,
       .name = "Settablelifetime",
       .run = Settablelifetime,
       .use = TableUse::Manage,
       .reply = FromAll,
       .needsRows = false,
       .takesViews = true},
      {.code = action::createTable, .run = CreateTable, .use = TableUse::Create, .reply = FromAll},
      {.code = action::compress,
       .name = "Compress",
       .run = CompressUncompress,
       .reply = FromAll,
       .result = TableResult::Always},
      {.code = action::uncompress,
       .name = "Uncompress",
       .run = CompressUncompress,
       .reply = FromAll,
       .result = TableResult::Always},
  };
  return kActions;
}

}  // namespace zolt::tables
