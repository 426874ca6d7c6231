#include "request/table_keys.h"

#include <sys/stat.h>

#include "host/api/files.h"
#include "request/flags.h"
#include "request/sources.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/users.h"

namespace zolt {

Status MakeKeys(RequestContext& ccx, ServerTable& table) {
  auto keys = std::make_shared<PublishedKeys>();
  if (ccx.instance.TalksToClients()) {
    RETURN_IF_FAILED(keys->Create(ccx.instance.host, ccx.instance.options.directory, table.name));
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

// The user who has made the file of the first key, if there is one, be it a link to somebody else's.
bool FindOwner(ServerTable& table) {
  struct stat file;
  const bool isThere = lstat(ToSystemPath(table.Right(0).name).c_str(), &file) == 0;
  if (isThere) table.owner = UserName(file.st_uid);
  return isThere;
}

}  // namespace

Status SettleKeys(RequestContext& ccx, ServerTable& table) {
  if (!ccx.instance.TalksToClients() || FindOwner(table)) return {};
  RETURN_IF_FAILED(table.keys->Publish(ccx.instance.options.access));
  FindOwner(table);
  return {};
}

const ProtectionEntry& RightTo(const RequestContext& ccx, const ServerTable& table, std::size_t right) {
  return table.keys ? RightTo(ccx, table.keys, table.sources, right) : table.Right(right);
}

const ProtectionEntry& RightTo(const RequestContext& ccx, const SharedRights& keys,
                               const SharedRights& sources, std::size_t right) {
  const ProtectionEntry& its = KeysTo(right, keys, sources)->Entries()[right];
  const bool isChild = ccx.instance.options.parent.port != 0;  // its grid knows all keys, wherever it is
  const bool maySeeFiles = !ccx.client.IsElsewhere() && !(ccx.header.flags2 & flag2::hasCopiesOfKeys);
  if (isChild || maySeeFiles) return its;
  const ProtectionEntry& ours = ccx.instance.protection[right];
  const bool isNoSecret = Readers(ToSystemPath(its.name)).Include(Readers(ToSystemPath(ours.name)));
  return isNoSecret ? ours : its;
}

Status OfferKeys(RequestContext& ccx, const ServerTable& table) {
  for (const ProtectionEntry& entry : table.keys->Entries()) {
    if (!entry.name.empty()) (void)RemovePath(entry.name);  // the client will tell if it can't make it
  }
  WriteKeys(ccx.client, table);
  return {};
}

Status HandOverKeys(RequestContext& ccx, ServerTable& table) {
  RETURN_IF_FAILED(OfferKeys(ccx, table));
  std::int32_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  return answer == 0 ? SettleKeys(ccx, table) : ZOLT_E_KEY_FILES;
}

Status PublishKeys(RequestContext& ccx, ServerTable& table) {
  if (!ccx.instance.TalksToClients()) return {};
  const ClientLink::Alone alone(ccx.client);
  if (ccx.header.flags2 & flag2::handOverKeys) return HandOverKeys(ccx, table);
  RETURN_IF_FAILED(table.keys->Publish(ccx.instance.options.access));
  FindOwner(table);
  return {};
}

}  // namespace zolt
