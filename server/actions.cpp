#include "server/actions.h"

#include <algorithm>

#include "actions/stats/actions.h"
#include "actions/tables/actions.h"
#include "server/administration.h"

namespace zolt {
namespace {

using enum Action::Admission;

// For actions that end with the access check.
Status Nothing(RequestContext&) { return {}; }

constexpr Action kActions[] = {
    {action::addTable, "AddTable", Counted, AddTable},
    {action::dropTable, "DropTable", Counted, DropTable, TableUse::Modify},
    {action::terminate, "Terminate", Free, Terminate},
    {action::tableInfo, "TableInfo", FreeWithoutBody, TableInfo, TableUse::Look},
    {action::summary, "Summary", Counted, Summary, TableUse::Read},
    {action::columnInfo, "ColumnInfo", Counted, ColumnInfo, TableUse::Read},
    {action::numRows, "NumRows", Counted, NumRows, TableUse::Read},
    {action::computedColumn, "ComputedColumn", Counted, ComputedColumn, TableUse::Change},
    {action::removeTable, "removeTable", Counted, removeTable, TableUse::Change},
    {action::sortOrderInfo, "SortOrderInfo", Counted, SortOrderInfo, TableUse::Read},
    {action::directZolt, "DirectZolt", Counted, DirectZolt},
    {action::serverInfo, "ServerInfo", FreeWithoutBody, ServerInfo},
    {action::checkWritePerm, "CheckWritePerm", Counted, Nothing, TableUse::Test},
    {action::partitionInfo, "PartitionInfo", Counted, PartitionInfo, TableUse::Read},
    {action::distributionInfo, "DistributionInfo", Counted, DistributionInfo, TableUse::Read},
    {action::setParm, "SetParm", Counted, SetParm},
    {action::promote, "Promote", Counted, Promote, TableUse::Change},
    {action::serverVersion, "ServerVersion", Counted, ServerVersion},
    {action::purgeTemptables, "PurgeTemptables", Counted, PurgeTemptables},
    {action::setTableLifetime, "Settablelifetime", Counted, Settablelifetime, TableUse::Manage},
    {action::createTable, "", Counted, CreateTable},
    {action::compress, "Compress", Counted, CompressUncompress, TableUse::Read},
    {action::uncompress, "Uncompress", Counted, CompressUncompress, TableUse::Read},
};

}  // namespace

const Action* FindAction(std::int32_t code) {
  const auto* found = std::find_if(std::begin(kActions), std::end(kActions),
                                   [code](const Action& action) { return action.code == code; });
  return found == std::end(kActions) ? nullptr : found;
}

}  // namespace zolt
