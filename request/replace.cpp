#include "request/replace.h"

#include <algorithm>
#include <utility>

#include "request/authentication.h"
#include "request/flags.h"
#include "request/reply.h"
#include "request/snapshot.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"

namespace zolt {
namespace {

// Finds the table of this name, if any, and lets the client prove that it may change the table.
Status RequestChangeKey(RequestContext& ccx, std::string_view name, SharedTable& table) {
  const Status found = TablesOf(ccx).list.Find(name, table);
  if (found == ZOLT_E_TABLE_NOT_FOUND) return {};
  if (found.Failed()) return ccx.journal->Report(found, {name});
  // A client that is connected to all processes may wait for each of them before it replies.
  (void)ccx.client.Flush();
  if (!ccx.instance.TalksToClients()) return {};
  const Status proved = AskForFurtherKey(ccx, RightTo(*table, TableRight::Change));
  return proved == ZOLT_E_NOT_AUTHORIZED ? ccx.journal->Report(proved, {TextView(table->wideName)}) : proved;
}

// Whether the name still belongs to the table that the client may change. Only the process that talks to
// clients knows.
bool IsStillThere(RequestContext& ccx, std::string_view name, const SharedTable& proved) {
  if (!ccx.instance.TalksToClients()) return true;
  SharedTable now;
  (void)TablesOf(ccx).list.Find(name, now);
  if (!now || !proved) return now == proved;
  return now->identity == proved->identity &&
         RightTo(*now, TableRight::Change).key == RightTo(*proved, TableRight::Change).key;
}

// Refuses to replace a table that the client's command has read if it has changed since, or is gone: the new
// table would lack these changes.
Status CheckIsUnchanged(RequestContext& ccx, const ServerTable& next) {
  if (ccx.header.mayReplace != QJPLIM_ACTION::kReplaceUnchanged) return {};
  SharedTable now;
  std::uint64_t change;
  const bool isThere = TablesOf(ccx).list.Find(next.name, now, change).Ok();
  if (isThere && std::cmp_less_equal(change, LastChangeOf(ccx.header))) return {};
  ccx.journal->Message(StatusLevel::Error, U"Table \"" + next.wideName +
                                               U"\" changed while it was being read. It wasn't replaced.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

}  // namespace

bool MayReplace(const RequestContext& ccx) {
  return IsOurClient(ccx) && ccx.header.mayReplace != 0 && !(ccx.header.flags & flag::isSigned);
}

Status ReserveOrReplace(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation) {
  if (!MayReplace(ccx)) return ReserveName(ccx, name, reservation);
  return Agreed(ccx, [&] {
    SharedTable table;
    return IsAboutServer(name) ? ZOLT_E_TABLE_EXISTS : RequestChangeKey(ccx, name, table);
  });
}

Status PublishOrReplace(RequestContext& ccx, TableList::Reservation name,
                        const std::shared_ptr<ServerTable>& table) {
  if (!name) return ReplaceByName(ccx, nullptr, table);
  PublishTable(ccx, std::move(name), table);
  return {};
}

Status ReplaceByName(RequestContext& ccx, const SharedTable& earlier,
                     const std::shared_ptr<ServerTable>& table) {
  SharedTable replaced;
  for (bool isDone = false; !isDone;) {
    SharedTable proved;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return RequestChangeKey(ccx, table->name, proved); }));
    const auto tables = LockTables(ccx);
    isDone = ccx.Grid().Maximum(!IsStillThere(ccx, table->name, proved)) == 0;
    if (!isDone) continue;  // another client has replaced the table, and the new one has other keys
    RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckIsUnchanged(ccx, *table); }));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return StoreSourceKeys(ccx, *table), Status(); }));
    const Status status = Agreed(ccx, [&] { return tables->Put(earlier.get(), table, replaced); });
    if (status.Failed()) {  // only where no table had the name
      earlier ? (void)tables->Replace(*table, earlier) : (void)tables->Remove(*table);
      return status;
    }
    ccx.instance.lastTableChange = qjzdttme();
  }
  ReplyToDrop(ccx, std::move(replaced));
  return {};
}

void ReplyToDrop(RequestContext& ccx, SharedTable gone) {
  // Clients on other machines keep their copies of the key files while other requests prove their right to
  // the table, or while its keys protect tables that were derived from it.
  const SharedTable& own = ccx.visible.table;
  const long holders = own == gone ? 2 : 1;
  const auto countKeys = [&] {  // references of this request: the new table may be derived from the old one
    const bool areSources = own && own != gone && own->sources == gone->keys;
    return 1 + areSources + std::ranges::count(ccx.sources, gone->keys);
  };
  const bool isFree = gone && gone.use_count() <= holders && gone->keys.use_count() <= countKeys();
  ServerTable named;
  if (isFree) named.keys = gone->keys;
  gone = nullptr;
  ccx.Grid().Barrier();  // so that the client finds the memory of all processes free
  SendRCAndMessages(ccx, {});
  if (IsOurClient(ccx) && ccx.instance.TalksToClients()) WriteKeys(ccx.client, named);
}

}  // namespace zolt
