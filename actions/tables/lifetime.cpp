// Dropping tables, and their lifetimes.
#include "actions/tables/computed_column.h"
#include "request/action_codes.h"
#include "request/authentication.h"
#include "request/local_tables.h"
#include "request/replace.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {

Status DropTable(RequestContext& ccx) {
  SharedTable dropped;  // frees the rows after the lock
  {
    const auto tables = LockTables(ccx);
    dropped = tables->Remove(*ccx.visible.table);
    // A local table is gone already.
    const bool wasLocal = ccx.instance.role == Role::General && ccx.Grid().Size() == 1;
    if (!dropped && !wasLocal) return ZOLT_E_TABLE_NOT_FOUND;  // dropped by another client meanwhile
    ccx.instance.lastTableChange = qjzdttme();
  }
  if (ccx.header.action != action::dropTable) return {};
  ReplyToDrop(ccx, std::move(dropped));
  return {};
}

Status RequestRightToPurge(RequestContext& ccx) {
  const ProtectionEntry& right =
      KeyUnlessSigned(ccx, ccx.instance.protection[InstanceState::kAdministration]);
  return ChallengeByAllProcesses(ccx, right, ZOLT_E_TABLE_PROTECTION);
}

Status PurgeTemptables(RequestContext& ccx) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return RequestRightToPurge(ccx); }));
  ccx.client.Write(std::int32_t{0});  // status of the permission check; the reply follows

  // Temporary tables outside the common list. Dropped first, because those that are just moving will be in
  // the list afterwards.
  const std::size_t local = ccx.instance.localTables ? ccx.instance.localTables->DropAll() : 0;
  const std::int64_t outside = ccx.Grid().Sum(static_cast<std::int64_t>(local));
  std::vector<SharedTable> dropped;
  {
    const auto tables = LockTables(ccx);
    for (const SharedTable& table : tables->All()) {
      if (table->isTemporary) dropped.push_back(tables->Remove(*table));
    }
    ccx.instance.lastTableChange = qjzdttme();
  }
  ccx.answered = true;  // all processes reply, including the number
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(outside + std::ssize(dropped));
  return {};
}

namespace {

// The coordinator decides, because processes don't access a table at exactly the same time.
Status DropExpiredTables(RequestContext& ccx) {
  std::vector<SharedTable> dropped;
  std::string names;
  const auto tables = LockTables(ccx);
  const double now = SteadyTime();
  for (const SharedTable& table : tables->All()) {
    if (table->identity->IsOver(now)) (names += table->name) += '\0';
  }
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, names);
  for (std::string_view rest = names; !rest.empty();) {
    SharedTable table;
    if (tables->Find(TakeText(rest), table).Ok()) dropped.push_back(tables->Remove(*table));
  }
  if (!dropped.empty()) ccx.instance.lastTableChange = qjzdttme();
  return {};
}

}  // namespace

// A value from 1 on is the remaining lifetime in seconds; a value from -1 down is the maximum idle time.
Status Settablelifetime(RequestContext& ccx) {
  if (!ccx.visible.table) {
    return ccx.header.subAction == LoadedTables::kDropExpired ? DropExpiredTables(ccx)
                                                              : ZOLT_E_TABLE_NOT_FOUND;
  }
  const double value = ccx.header.value1;
  if (value >= 1) ccx.visible.table->identity->lifetime = SteadyTime() + value;
  if (value <= -1) ccx.visible.table->identity->lifetime = value;
  return {};
}

// Undoes another action. Without a table there is nothing to undo.
Status removeTable(RequestContext& ccx) {
  if (!ccx.visible.table) return {};
  return ccx.header.subAction == action::computedColumn ? RemoveComputedColumn(ccx) : DropTable(ccx);
}

}  // namespace zolt
