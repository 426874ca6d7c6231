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
    {2, "AddTable", Counted, AddTable},
    {4, "DropTable", Counted, DropTable, TableUse::Modify},
    {6, "Terminate", Free, Terminate},
    {7, "TableInfo", FreeWithoutBody, TableInfo, TableUse::Look},
    {8, "Summary", Counted, Summary, TableUse::Read},
    {13, "ColumnInfo", Counted, ColumnInfo, TableUse::Read},
    {18, "NumRows", Counted, NumRows, TableUse::Read},
    {26, "ComputedColumn", Counted, ComputedColumn, TableUse::Change},
    {27, "removeTable", Counted, removeTable, TableUse::Change},
    {32, "SortOrderInfo", Counted, SortOrderInfo, TableUse::Read},
    {34, "DirectZolt", Counted, DirectZolt},
    {37, "ServerInfo", FreeWithoutBody, ServerInfo},
    {41, "CheckWritePerm", Counted, Nothing, TableUse::Test},
    {43, "PartitionInfo", Counted, PartitionInfo, TableUse::Read},
    {44, "DistributionInfo", Counted, DistributionInfo, TableUse::Read},
    {49, "SetParm", Counted, SetParm},
    {55, "Promote", Counted, Promote, TableUse::Change},
    {60, "ServerVersion", Counted, ServerVersion},
    {66, "PurgeTemptables", Counted, PurgeTemptables},
    {67, "Settablelifetime", Counted, Settablelifetime, TableUse::Manage},
    {77, "", Counted, CreateTable},
    {80, "Compress", Counted, CompressUncompress, TableUse::Read},
    {81, "Uncompress", Counted, CompressUncompress, TableUse::Read},
};

}  // namespace

const Action* FindAction(std::int32_t code) {
  const auto* found = std::find_if(std::begin(kActions), std::end(kActions),
                                   [code](const Action& action) { return action.code == code; });
  return found == std::end(kActions) ? nullptr : found;
}

}  // namespace zolt
