#include "request/source_keys.h"

#include "host/api/files.h"
#include "request/key_folder.h"
#include "request/tables.h"

namespace zolt {

Readers UsersWithKey(const SharedPublishedKeys& keys, std::size_t right) {
  return Readers(ToSystemPath(keys->Entries()[right].name));
}

const SharedPublishedKeys& KeysTo(std::size_t right, const SharedPublishedKeys& own,
                                  const SharedPublishedKeys& sources) {
  const bool isProtected = !sources || UsersWithKey(sources).IncludeGuests(UsersWithKey(own, right));
  return isProtected ? own : sources;
}

const SharedPublishedKeys& KeysToRead(const ServerTable& table) {
  return table.keys ? KeysTo(0, table.keys, table.sources) : table.sources;
}

SharedPublishedKeys StricterKeys(RequestContext& ccx, const SharedPublishedKeys& one,
                                 const SharedPublishedKeys& other) {
  if (!one || one == other) return other;
  const Readers ofOne = UsersWithKey(one), ofOther = UsersWithKey(other);
  if (ofOther.Include(ofOne)) return one;
  return ofOne.Include(ofOther) ? other : MakeKeysFor(ccx, Readers());
}

SharedPublishedKeys MakeKeysFor(RequestContext& ccx, const Readers& file) {
  constexpr mode_t kToRead = 0744;
  const auto keys = std::make_shared<PublishedKeys>();
  const Status made = keys->Create(ccx.instance.host, ccx.instance.Data<KeyFolder>().Path(), "sources");
  // Without key files no client can prove the right.
  if (made.Ok()) (void)keys->Publish(file.Limit(kToRead, UsersWithKey(keys).Group()));
  TablesOf(ccx).AddKeys(keys);
  return keys;
}

bool ChangersMayRead(const RequestContext& ccx, const ServerTable& table) {
  if (!table.keys || !ccx.instance.TalksToClients()) return true;
  const Readers readers = UsersWithKey(KeysToRead(table));
  const Readers changers = UsersWithKey(KeysTo(1, table.keys, table.sources), 1);
  return readers.IncludeGuests(changers) || readers.IncludeUser(ccx.client.User());
}

Status CheckOwner(RequestContext& ccx, TextView name, const SharedPublishedKeys& own,
                  const SharedPublishedKeys& sources) {
  if (!own || !sources || UsersWithKey(sources).IncludeOwner(UsersWithKey(own))) return {};
  ccx.journal->Message(StatusLevel::Error,
                       U"Permission denied: the owner of " + Text(name) + U" can't read all source tables.");
  return ZOLT_E_NOT_AUTHORIZED;
}

void StoreSourceKeys(RequestContext& ccx, ServerTable& made) {
  if (!ccx.instance.TalksToClients()) return;
  std::vector<SharedPublishedKeys> read = ccx.sources;
  if (ccx.visible.table) read.push_back(KeysToRead(*ccx.visible.table));
  for (const SharedPublishedKeys& keys : read) {
    if (keys && keys != made.keys) made.sources = StricterKeys(ccx, made.sources, keys);
  }
  const auto isOwn = [&](std::size_t right) { return KeysTo(right, made.keys, made.sources) == made.keys; };
  const bool isSettled = made.keys && !made.isTemporary;  // from now on its key files determine the users
  if (isSettled && isOwn(0) && isOwn(1) && isOwn(2)) made.sources = nullptr;
}

}  // namespace zolt
