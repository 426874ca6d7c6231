#include "request/source_keys.h"

#include "host/api/files.h"
#include "request/authentication.h"
#include "request/client_identity.h"
#include "request/key_folder.h"
#include "request/table_keys.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Whether the owner of a table can read what these keys protect. The owner may be a client on another
// machine. It has the key to add tables, but only its own requests prove that it has the keys of several
// tables.
bool IncludeOwner(const RequestContext& ccx, const SharedPublishedKeys& keys,
                  const SharedPublishedKeys& ofTable) {
  const Readers readers = UsersWithKey(keys);
  const auto mayRemoteClientRead = [&] {
    const bool mayKnowBoth = AreOfRemoteClient(keys) && !SeesKeyFiles(ccx);
    return mayKnowBoth || readers.AreAll() || readers.Include(UsersWhoAddTables(ccx));
  };
  if (AreOfRemoteClient(ofTable) && !mayRemoteClientRead()) return false;
  return readers.IncludeOwner(UsersWithKey(ofTable));
}

bool Include(const RequestContext& ccx, const SharedPublishedKeys& keys, const SharedPublishedKeys& others) {
  return IncludeOwner(ccx, keys, others) && UsersWithKey(keys).IncludeGuests(UsersWithKey(others));
}

}  // namespace

const ProtectionEntry& KeyOf(const SharedPublishedKeys& keys, TableRight right) {
  return keys->Entries()[static_cast<std::size_t>(right)];
}

Readers UsersWithKey(const SharedPublishedKeys& keys, TableRight right) {
  return Readers(ToSystemPath(KeyOf(keys, right).name));
}

Readers UsersWhoAddTables(const RequestContext& ccx) {
  return Readers(ToSystemPath(ccx.instance.protection[InstanceState::kAddTables].name));
}

bool AreOfRemoteClient(const SharedPublishedKeys& keys) {
  unsigned access;
  return ItemStore(KeyOf(keys, TableRight::Read).name).Read(kRemoteClient, access).Ok();
}

const SharedPublishedKeys& KeysTo(TableRight right, const SharedPublishedKeys& own,
                                  const SharedPublishedKeys& sources) {
  const bool isProtected = !sources || UsersWithKey(sources).IncludeGuests(UsersWithKey(own, right));
  return isProtected ? own : sources;
}

// If all users had the right, those keep it who can read the sources. One of them is the table's owner, who
// may not be the sources' owner.
const ProtectionEntry& KeyTo(TableRight right, const SharedPublishedKeys& own,
                             const SharedPublishedKeys& sources) {
  const SharedPublishedKeys& keys = KeysTo(right, own, sources);
  const bool isOfReaders = keys != own && UsersWithKey(own, right).AreAll();
  return KeyOf(keys, isOfReaders ? TableRight::Read : right);
}

const SharedPublishedKeys& KeysToRead(const ServerTable& table) {
  return table.keys ? KeysTo(TableRight::Read, table.keys, table.sources) : table.sources;
}

SharedPublishedKeys StricterKeys(RequestContext& ccx, const SharedPublishedKeys& one,
                                 const SharedPublishedKeys& other) {
  if (!one || one == other) return other;
  if (Include(ccx, other, one)) return one;
  return Include(ccx, one, other) ? other : MakeKeysFor(ccx, Readers());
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

const ProtectionEntry& RightToReadAndChange(const RequestContext& ccx, const ServerTable& table) {
  const ProtectionEntry &toRead = RightTo(table, TableRight::Read),
                        &toChange = RightTo(table, TableRight::Change);
  if (!table.keys || !ccx.instance.TalksToClients()) return toChange;
  const Readers readers(ToSystemPath(toRead.name)), changers(ToSystemPath(toChange.name));
  if (readers.IncludeGuests(changers)) return toChange;
  if (changers.IncludeGuests(readers)) return toRead;
  // Usually only the owner has the third key.
  const Readers others(ToSystemPath(RightTo(table, TableRight::Execute).name));
  return readers.IncludeGuests(others) && changers.IncludeGuests(others) ? RightTo(table, TableRight::Execute)
                                                                         : toChange;
}

bool MayReadAndChange(const RequestContext& ccx, const ServerTable& table) {
  return &RightToReadAndChange(ccx, table) != &RightTo(table, TableRight::Change) ||
         ChangersMayRead(ccx, table);
}

bool ChangersMayRead(const RequestContext& ccx, const ServerTable& table) {
  if (!table.keys || !ccx.instance.TalksToClients()) return true;
  const Readers readers = UsersWithKey(KeysToRead(table));
  const Readers changers(ToSystemPath(KeyTo(TableRight::Change, table.keys, table.sources).name));
  return readers.IncludeGuests(changers) || readers.IncludeUser(SeemingUser(ccx));
}

Status CheckOwner(RequestContext& ccx, TextView name, const SharedPublishedKeys& own,
                  const SharedPublishedKeys& sources, TextView advice) {
  if (!own || !sources || IncludeOwner(ccx, sources, own)) return {};
  ccx.journal->Message(StatusLevel::Error, U"Permission denied: the owner or the group of " + Text(name) +
                                               U" can't read all source tables." + Text(advice));
  return ZOLT_E_NOT_AUTHORIZED;
}

Status CheckOwner(RequestContext& ccx, const ServerTable& before, const ServerTable& next) {
  constexpr TextView kAdvice =
      U" A private table can take their rows, such as a copy that you make with umask 077.";
  // The owner may be able to read the previous sources, although the server doesn't know it.
  if (next.sources != before.sources) {
    RETURN_IF_FAILED(CheckOwner(ccx, next.wideName, next.keys, next.sources, kAdvice));
  }
  // Private tables store no keys of their sources, as if their owner had read these. The owner of this one
  // may be another client than the one that adds rows.
  for (const SharedPublishedKeys& keys : ccx.sources) {
    const bool isOther = next.keys && keys != KeysToRead(before);
    if (isOther && AreOfRemoteClient(next.keys)) {
      RETURN_IF_FAILED(CheckOwner(ccx, next.wideName, next.keys, keys, kAdvice));
    }
  }
  return {};
}

void StoreSourceKeys(RequestContext& ccx, ServerTable& made) {
  if (!ccx.instance.TalksToClients()) return;
  std::vector<SharedPublishedKeys> read = ccx.sources;
  if (ccx.visible.table) read.push_back(KeysToRead(*ccx.visible.table));
  for (const SharedPublishedKeys& keys : read) {
    // If rows are added to a table, its own keys count, too: they may be for another group.
    const bool counts = keys && (keys != made.keys || IsOurClient(ccx));
    if (counts) made.sources = StricterKeys(ccx, made.sources, keys);
  }
  const auto isOwn = [&](TableRight right) { return KeysTo(right, made.keys, made.sources) == made.keys; };
  const bool isSettled = made.keys && !made.isTemporary;  // from now on its key files determine the users
  if (isSettled && isOwn(TableRight::Read) && isOwn(TableRight::Change) && isOwn(TableRight::Execute))
    made.sources = nullptr;
}

}  // namespace zolt
