#include "request/tables.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/snapshot.h"
#include "request/source_keys.h"
#include "runtime/process/clock.h"
#include "tables/row_ranges.h"

namespace zolt {

void LoadedTables::Housekeep() {
  const auto isOver = [now = SteadyTime()](const SharedTable& table) { return table->identity->IsOver(now); };
  if (std::ranges::none_of(list.All(), isOver)) return;
  QJPLIM_ACTION header{};
  header.action = action::setTableLifetime;
  header.flags = flag::readByGeneral;
  header.subAction = kDropExpired;
  server.request(header);
}

Status FindTable(RequestContext& ccx, std::string_view name, SharedTable& table) {
  const auto tables = LockTables(ccx);
  return Agreed(ccx, [&] { return tables->Find(name, table); });
}

Status FindWithRows(RequestContext& ccx, std::string_view name, SharedTable& table) {
  {
    const auto tables = LockTables(ccx);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return FindUnchanged(ccx, name, table); }));
  }
  if (table->isInReplica) {
    RETURN_IF_FAILED(ccx.instance.fetchFromReplica(ccx, name));
    RETURN_IF_FAILED(FindTable(ccx, name, table));
  }
  ccx.sources.push_back(KeysToRead(*table));
  return {};
}

ServerTable NewTable(const InstanceState& instance, std::string_view name) {
  ServerTable table;
  table.name = name;
  table.wideName = instance.transcoder.Decode(name);
  table.encoding = &instance.transcoder;
  table.creationText = TimeText(std::time(nullptr));
  table.created = table.modified = qjzdttme();
  table.identity->lastUsed = SteadyTime();
  return table;
}

void FinishFile(RequestContext& ccx, TableFile& file) {
  file.globalRows = NumberRows(ccx.Grid(), file);
  file.liveRows = ccx.Grid().Sum(file.LocalLiveRows());
}

Status PartitionTable(RequestContext& ccx, ServerTable& table, bool compress) {
  const Locale locale = ccx.body.locale.value_or(ccx.instance.locale);
  const Collation collation = ccx.header.flags2 & flag2::textsByLocale ? Collation::UCA : Collation::RUX;
  return Supervise(ccx, [&] { return PartitionTable(ccx.Threads(), table, locale, collation, compress); });
}

Status ReplaceTable(RequestContext& ccx, const std::shared_ptr<ServerTable>& next) {
  TableList& tables = TablesOf(ccx).list;
  const SharedTable found = ccx.visible.table;
  const auto lock = LockTables(ccx);
  const bool isNamed = next->keys != found->keys;  // a table with other keys has got a new name
  const bool hasKeys = !(ccx.header.flags & flag::isSigned);
  const Status status = Agreed(ccx, [&] {
    // Clients that may read only by a grant would lose access to their own table.
    if (isNamed || hasKeys) StoreSourceKeys(ccx, *next);
    if (!isNamed) RETURN_IF_FAILED(CheckOwner(ccx, *found, *next));
    const Status replaced = tables.Replace(*found, next);
    const bool isTaken = replaced == ZOLT_E_TABLE_NAME_IN_USE;  // another request was faster
    return isTaken ? ccx.journal->Report(replaced, {next->name}) : replaced;
  });
  if (status.Ok()) {
    ccx.instance.lastTableChange = qjzdttme();
  } else {
    (void)tables.Replace(*next, found);  // fails in processes where nothing was replaced
  }
  return status;
}

Status ReserveName(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation) {
  const auto tables = LockTables(ccx);  // so that only one of two requests gets the name
  const Status status = Agreed(
      ccx, [&] { return IsAboutServer(name) ? ZOLT_E_TABLE_EXISTS : tables->Reserve(name, reservation); });
  if (status.Failed()) reservation.reset();
  return status;
}

void PublishTable(RequestContext& ccx, TableList::Reservation name, std::shared_ptr<ServerTable> table) {
  StoreSourceKeys(ccx, *table);
  const auto tables = LockTables(ccx);
  if (!table->isTemporary) ccx.instance.lastTableChange = qjzdttme();  // temporary tables aren't listed
  tables->Publish(std::move(name), std::move(table));
}

std::string NewName(const RequestContext& ccx) {
  std::string name(ccx.header.SecondName());
  CanonicalizeTableName(name, ccx.instance.transcoder.Id());
  return name;
}

Status CheckIsFree(RequestContext& ccx, std::string_view name) {
  SharedTable other;
  const bool isFree = !IsAboutServer(name) && TablesOf(ccx).list.Find(name, other) == ZOLT_E_TABLE_NOT_FOUND;
  return isFree ? Status() : ccx.journal->Report(ZOLT_E_TABLE_NAME_IN_USE, {name});
}

}  // namespace zolt
