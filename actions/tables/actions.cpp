#include "actions/tables/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::tables {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::addTable, "AddTable", Counted, AddTable, TableUse::Upload},
      {action::dropTable, "DropTable", Counted, DropTable, TableUse::Modify},
      {action::tableInfo, "TableInfo", FreeWithoutBody, TableInfo, TableUse::Look, FromGeneral},
      {action::computedColumn, "ComputedColumn", Counted, ComputedColumn, TableUse::Change, FromGeneral},
      {action::removeTable, "removeTable", Counted, removeTable, TableUse::Undo},
      {action::partitionInfo, "PartitionInfo", Counted, PartitionInfo, TableUse::Read, FromGeneral},
      {action::distributionInfo, "DistributionInfo", Counted, DistributionInfo, TableUse::Read, FromGeneral},
      {action::promote, "Promote", Counted, Promote, TableUse::Publish, FromGeneral},
      {action::purgeTemptables, "PurgeTemptables", Counted, PurgeTemptables, TableUse::None, FromAll,
       GivesTable::Never, AskToPurge},
      {action::setTableLifetime, "Settablelifetime", Counted, Settablelifetime, TableUse::Manage},
      {action::createTable, "", Counted, CreateTable, TableUse::Create},
      {action::compress, "Compress", Counted, CompressUncompress, TableUse::Read, FromAll,
       GivesTable::Always},
      {action::uncompress, "Uncompress", Counted, CompressUncompress, TableUse::Read, FromAll,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::tables
