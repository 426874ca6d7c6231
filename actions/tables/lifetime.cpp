// How long the server keeps a table.
#include "actions/tables/computed_column.h"
#include "request/action_codes.h"
#include "request/lone_tables.h"
#include "request/protection.h"
#include "request/replace.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {

Status DropTable(RequestContext& ccx) {
  SharedTable dropped;  // its rows may go with this: after the lock
  {
    const auto tables = LockTables(ccx);
    dropped = tables->Remove(*ccx.work.table);
    const bool wasLone = ccx.instance.role == Role::General && ccx.Grid().Size() == 1;  // and is gone by now
    if (!dropped && !wasLone) return ZOLT_E_TABLE_NOT_FOUND;  // another client was faster
    ccx.instance.lastTableChange = qjzdttme();
  }
  if (ccx.header.action != action::dropTable) return {};
  AnswerDropped(ccx, std::move(dropped));
  return {};
}

Status AskToPurge(RequestContext& ccx) {
  const ProtectionEntry& right = AskedOf(ccx, ccx.instance.protection[InstanceState::kAdministration]);
  return ChallengeAtAll(ccx, right, ZOLT_E_TABLE_PROTECTION);
}

Status PurgeTemptables(RequestContext& ccx) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AskToPurge(ccx); }));
  ccx.client.Write(std::int32_t{0});  // for the right; the answer follows

  // Those for which the others had no room. First: one that is leaving is in the list afterwards.
  const auto lone = static_cast<std::int64_t>(ccx.instance.Kept<LoneTables>().DropAll());
  const std::int64_t outside = ccx.Grid().Sum(lone);
  std::vector<SharedTable> dropped;
  {
    const auto tables = LockTables(ccx);
    for (const SharedTable& table : tables->All()) {
      if (table->isTemporary) dropped.push_back(tables->Remove(*table));
    }
    ccx.instance.lastTableChange = qjzdttme();
  }
  ccx.answered = true;  // by all processes, with the number too
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(outside + std::ssize(dropped));
  return {};
}

namespace {

// The General decides, because the processes don't use a table at quite the same time.
Status DropExpiredTables(RequestContext& ccx) {
  std::vector<SharedTable> dropped;
  std::string names;
  const auto tables = LockTables(ccx);
  const double now = SteadyTime();
  for (const SharedTable& table : tables->All()) {
    if (table->life->IsOver(now)) (names += table->name) += '\0';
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

// From 1 on the seconds that the table has left, from -1 down those that it may stay without use.
Status Settablelifetime(RequestContext& ccx) {
  if (!ccx.work.table) {
    return ccx.header.subAction == LoadedTables::kDropExpired ? DropExpiredTables(ccx)
                                                              : ZOLT_E_TABLE_NOT_FOUND;
  }
  const double value = ccx.header.value1;
  if (value >= 1) ccx.work.table->life->lifetime = SteadyTime() + value;
  if (value <= -1) ccx.work.table->life->lifetime = value;
  return {};
}

// Undoes what another action has done. Without a table there is nothing to undo.
Status removeTable(RequestContext& ccx) {
  if (!ccx.work.table) return {};
  return ccx.header.subAction == action::computedColumn ? RemoveComputedColumn(ccx) : DropTable(ccx);
}

}  // namespace zolt
