#include "request/authentication.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/replace.h"
#include "request/reply.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {
namespace {

constexpr std::int32_t kWithDetails = 1;  // in actionCount

// The new name of the table.
struct Tag {
  std::string_view text;

  void Describe(ParameterList& list) { list.Item("tag=", text); }
};

void WriteDetails(ClientLink& client, const ServerTable& table) {
  WriteKeys(client, table);
  client.Write(static_cast<std::int32_t>(table.columns->size()));
  client.Write(table.file->liveRows);
  client.Write(static_cast<std::int64_t>(table.file->StoredBytes()));
}

// Permission to change a table without permission to read it doesn't allow users to get it under a new name.
Status CheckNewOwner(RequestContext& ccx, const ServerTable& next) {
  const ServerTable& old = *ccx.visible.table;
  if (old.isTemporary || !old.keys || !ccx.instance.TalksToClients()) return {};
  const SharedPublishedKeys& toRead = KeysToRead(old);
  const bool mayAllRead = UsersWithKey(toRead).IncludeGuests(UsersWithKey(old.keys, TableRight::Change));
  return mayAllRead ? Status() : CheckOwner(ccx, old.wideName, next.keys, toRead);
}

// Whether the client, who owns the new table, can read it, and only users whom its own keys admit can change
// it. These keys may admit users who can't read all source tables; then those of the source tables apply. If
// the client lacks them, ZOLT_E_KEY_FILES tells our own client to admit fewer users.
Status CheckOwnerMayUse(RequestContext& ccx, ServerTable& next) {
  const bool isAsked = IsOurClient(ccx) && !(ccx.header.flags & flag::isSigned);
  if (!isAsked || !ccx.instance.TalksToClients()) return {};
  StoreSourceKeys(ccx, next);
  if (KeysTo(TableRight::Change, next.keys, next.sources) != next.keys) return ZOLT_E_KEY_FILES;
  if (KeysToRead(next) == next.keys) return {};
  const Status proved = AskForFurtherKey(ccx, RightTo(next, TableRight::Read));
  return proved == ZOLT_E_NOT_AUTHORIZED ? ZOLT_E_KEY_FILES : proved;
}

}  // namespace

Status Promote(RequestContext& ccx) {
  Parameters<Tag> tag(ccx, {ccx.header.SecondName()});
  RETURN_IF_FAILED(tag.Read());
  ccx.client.Write(std::int32_t{0});

  auto table = std::make_shared<ServerTable>(*ccx.visible.table);
  table->name = NewName(ccx);
  table->wideName = ccx.instance.transcoder.Decode(table->name);
  table->isTemporary = false;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, *table); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PublishKeys(ccx, *table); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckNewOwner(ccx, *table); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckOwnerMayUse(ccx, *table); }));
  const bool mayReplace = MayReplace(ccx);
  RETURN_IF_FAILED(mayReplace ? ReplaceByName(ccx, ccx.visible.table, table) : ReplaceTable(ccx, table));
  if (ccx.visible.table->isTemporary && IsOurClient(ccx)) table->identity->lifetime = 0;
  if (mayReplace) return {};  // the client has already got its reply

  SendRCAndMessages(ccx, {});
  if (ccx.header.actionCount == kWithDetails) WriteDetails(ccx.client, *table);
  return {};
}

}  // namespace zolt
