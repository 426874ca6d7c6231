#include "request/table_keys.h"

#include <sys/stat.h>

#include "host/api/files.h"
#include "request/flags.h"
#include "request/key_folder.h"
#include "request/source_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/users.h"

namespace zolt {

Status MakeKeys(RequestContext& ccx, ServerTable& table) {
  auto keys = std::make_shared<PublishedKeys>();
  if (ccx.instance.TalksToClients()) {
    RETURN_IF_FAILED(keys->Create(ccx.instance.host, ccx.instance.Data<KeyFolder>().Path(), table.name));
    TablesOf(ccx).AddKeys(keys);
  }
  table.keys = std::move(keys);
  return {};
}

void WriteKeys(ClientLink& client, const ServerTable& table) {
  for (std::size_t right = 0; right < 3; ++right) {
    const ProtectionEntry& entry = table.Right(right);
    client.Write(static_cast<std::int32_t>(entry.name.size()));
    client.WriteText(entry.name);
    client.Write(entry.key);
  }
}

namespace {

// The user who has created the file of the first key, if it exists, even if it is a link to a file of another
// user.
bool FindOwner(ServerTable& table) {
  struct stat file;
  const bool isThere = lstat(ToSystemPath(KeyOf(table.keys, TableRight::Read).name).c_str(), &file) == 0;
  if (isThere) table.owner = UserName(file.st_uid);
  return isThere;
}

// Permissions for a table whose client has stored no keys, neither here nor as copies. With those of the
// server, all users who can add tables could change it.
unsigned AccessWithoutKeys(const RequestContext& ccx) {
  constexpr unsigned kOwner = 0700, kRead = 0444;
  const unsigned access = ccx.instance.options.access;
  return IsOurClient(ccx) ? kOwner | ((access ? access : DefaultAccess()) & kRead) : access;
}

// Without keys of its own, a client proves its right to read the table by the server's key to add tables.
Status CheckCanBeRead(const RequestContext& ccx) {
  const bool storesKeys = !IsOurClient(ccx) || ccx.header.keyAccess != QJPLIM_ACTION::kStoresNoKeys;
  const unsigned access = ccx.instance.options.access, readers = access & 0044, adders = access << 1 & 0044;
  if (storesKeys || (adders & ~readers) == 0) return {};
  ccx.journal->Message(
      StatusLevel::Error,
      U"You couldn't read the new table, as its access keys can't be stored. Use --keys with a "
      U"folder to which you can write.");
  return ZOLT_E_KEY_FILES;
}

}  // namespace

Status SettleKeys(RequestContext& ccx, ServerTable& table) {
  if (!ccx.instance.TalksToClients() || FindOwner(table)) return {};
  const std::int32_t chosen = IsOurClient(ccx) ? ccx.header.keyAccess : 0;
  const bool isStored = chosen > QJPLIM_ACTION::kStoresNoKeys;
  const unsigned access = isStored ? static_cast<unsigned>(chosen) : AccessWithoutKeys(ccx);
  RETURN_IF_FAILED(table.keys->Publish(access));
  // If nobody else can add tables, the client is the server's user.
  const bool isOfOtherUser = !Readers().IncludeGuests(UsersWhoAddTables(ccx));
  if (IsOurClient(ccx) && isOfOtherUser) {
    RETURN_IF_FAILED(WriteKey(KeyOf(table.keys, TableRight::Read), 0, access, Item(kRemoteClient, access)));
  }
  FindOwner(table);
  return {};
}

const ProtectionEntry& RightTo(const ServerTable& table, TableRight right) {
  return table.keys ? KeyTo(right, table.keys, table.sources) : table.Right(static_cast<std::size_t>(right));
}

Status OfferKeys(RequestContext& ccx, const ServerTable& table) {
  RETURN_IF_FAILED(CheckCanBeRead(ccx));
  for (const ProtectionEntry& entry : table.keys->Entries()) {
    // If this fails the client reports that it can't create the file.
    if (!entry.name.empty()) (void)RemovePath(entry.name);
  }
  WriteKeys(ccx.client, table);
  return {};
}

Status HandOverKeys(RequestContext& ccx, ServerTable& table) {
  RETURN_IF_FAILED(OfferKeys(ccx, table));
  RETURN_IF_FAILED(ccx.client.ReadConsent(ZOLT_E_KEY_FILES));
  return SettleKeys(ccx, table);
}

Status PublishKeys(RequestContext& ccx, ServerTable& table) {
  if (!ccx.instance.TalksToClients()) return {};
  const ClientLink::LocalReads alone(ccx.client);
  if (ccx.header.flags2 & flag2::handOverKeys) return HandOverKeys(ccx, table);
  RETURN_IF_FAILED(table.keys->Publish(ccx.instance.options.access));
  FindOwner(table);
  return {};
}

}  // namespace zolt
