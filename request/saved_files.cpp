#include "request/saved_files.h"

#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <vector>

#include "host/api/files.h"
#include "host/api/folder.h"
#include "request/action.h"
#include "request/authentication.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/wire.h"
#include "runtime/process/named_values.h"
#include "runtime/process/users.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

constexpr const char* kChangers = "user.zolt.changers";

// The server's own user can access all files anyway.
bool IsOfClient(const RequestContext& ccx, const Descriptor& file) {
  const uid_t user = ccx.client.User();
  const bool isKnown = user != static_cast<uid_t>(-1) && user != geteuid() && user != 0;
  return isKnown && OwnerOf(file) == NameOrNumber(user);
}

bool AreForOwner(const SharedPublishedKeys& keys) {
  using enum TableRight;
  return std::ranges::all_of(std::array{Read, Change, Execute}, [&](TableRight right) {
    return Readers().IncludeGuests(UsersWithKey(keys, right));
  });
}

// The user who alone knows this key, if there is one.
Readers OnlyUserWith(const ProtectionEntry& entry) {
  unsigned access;
  const bool isDisclosed = ItemStore(entry.name).Read(kRemoteClient, access).Ok();
  const Readers readers(ToSystemPath(entry.name));
  return isDisclosed || !Readers().IncludeGuests(readers) ? Readers() : readers;
}

// The keys that show who the client is: that of the server's user, if the client seems to be this user, and
// that of the owner.
std::vector<ProtectionEntry> PersonalKeys(const RequestContext& ccx, const SharedPublishedKeys& keys) {
  std::vector<ProtectionEntry> personal;
  if (ccx.client.User() == geteuid()) {
    personal.push_back(ccx.instance.protection[InstanceState::kAdministration]);
  }
  if (keys) personal.push_back(KeyOf(keys, TableRight::Execute));
  std::erase_if(personal, [](const ProtectionEntry& entry) { return OnlyUserWith(entry).Owner().empty(); });
  return personal;
}

bool ProvesMore(const RequestContext& ccx) {
  const bool isSaved = ccx.action->right == RightToSave && ccx.body.tables;
  return isSaved && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kMayReplace;
}

}  // namespace

std::string SharedFolder(QJHandle& host) { return ToSystemPath(Option(host, U"OSENV.QJMPI_MAPRHDFSPREFIX")); }

// File systems that can't store a user name with a file have only files of the server's user. Files that were
// copied or restored may have lost the name, and belong to the server's user, too.
std::string OwnerOf(const Descriptor& file) {
  if (!file.CanHaveOwner()) return Readers(file.Number()).Owner();
  const std::string stored = file.Owner();
  return stored.empty() ? NameOrNumber(geteuid()) : stored;
}

std::string ChangersOf(const Descriptor& file) {
  std::array<char, 256> users;
  const ssize_t length = fgetxattr(file.Number(), kChangers, users.data(), users.size());
  return {users.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

void SetChangers(const Descriptor& file, const std::string& users) {
  (void)fsetxattr(file.Number(), kChangers, users.data(), users.size(), 0);
}

const ProtectionEntry& RightToLoad(RequestContext& ccx) {
  const ProtectionEntry& toAdd = ccx.instance.protection[InstanceState::kAddTables];
  const std::string folder = SharedFolder(ccx.instance.host);
  if (folder.empty() || !ccx.instance.TalksToClients()) return toAdd;
  const std::string_view path = WithoutExtension(ccx.header.TableName());
  const Descriptor file = Folder(folder).Open(TableFileName(ToUtf8(ccx.instance.transcoder.Decode(path))));
  const Readers readers(file.Number()), adders = UsersWhoAddTables(ccx);
  if (!file || readers.AreAll() || IsOfClient(ccx, file)) return toAdd;
  const bool isForAdders = readers.Include(adders);
  ccx.sources = {MakeKeysFor(ccx, isForAdders || adders.AreAll() ? readers : Readers())};
  return isForAdders ? toAdd : ccx.sources.front()->Entries().front();
}

Status CheckLoaded(const RequestContext& ccx, const ServerTable& table, const Descriptor& file) {
  const Readers readers(file.Number());
  if (readers.AreAll() || !ccx.instance.TalksToClients()) return {};
  if (!ccx.sources.empty()) {
    const SharedPublishedKeys& sources = ccx.sources.front();
    if (!readers.Include(UsersWithKey(sources))) return ZOLT_E_NOT_AUTHORIZED;
    // If users who can't read the file may change the table, its owner would lose this right, too.
    const bool mayOwnerChange =
        !IsOurClient(ccx) || KeysTo(TableRight::Change, table.keys, sources) == table.keys;
    return mayOwnerChange ? Status() : ZOLT_E_KEY_FILES;
  }
  if (!IsOfClient(ccx, file)) return ZOLT_E_NOT_AUTHORIZED;
  const bool isOwned = UsersWithKey(table.keys).Owner() == OwnerOf(file) && AreForOwner(table.keys);
  return isOwned ? Status() : ZOLT_E_KEY_FILES;
}

Status LoadPrivate(RequestContext& ccx) {
  if (!ccx.instance.TalksToClients()) return {};
  if (!Readers().IncludeGuests(UsersWhoAddTables(ccx))) return ZOLT_E_NOT_AUTHORIZED;
  ccx.sources.push_back(MakeKeysFor(ccx, Readers()));
  return {};
}

const SharedPublishedKeys& KeysToFiles(const ServerTable& table) {
  return table.keys ? KeysTo(TableRight::Change, table.keys, table.sources) : table.sources;
}

const ProtectionEntry& RightToSave(RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  const SharedPublishedKeys& keys = KeysToFiles(table);
  const auto isOwner = [&] {
    return keys && OnlyUserWith(KeyOf(keys, TableRight::Execute)).Owner() == NameOrNumber(ccx.client.User());
  };
  // Other clients prove only one key.
  if (!IsOurClient(ccx) && isOwner()) return KeyOf(keys, TableRight::Execute);
  if (!ProvesMore(ccx)) return RightTo(table, TableRight::Read);
  // Not RightTo(table, TableRight::Change): the files belong to the owner of these keys, and others may
  // change the table, too.
  return keys ? KeyOf(keys, TableRight::Change) : RightTo(table, TableRight::Change);
}

Status ProveUser(RequestContext& ccx) {
  const bool canAsk = IsOurClient(ccx) && !(ccx.header.flags & flag::isSigned);
  if (!canAsk || !ccx.visible.table) return {};
  for (const ProtectionEntry& entry : PersonalKeys(ccx, KeysToFiles(*ccx.visible.table))) {
    ccx.client.Write(ZOLT_E_TABLE_RIGHT_WANTED.Code());  // the client expects a challenge after this status
    const Status status = AskForKey(ccx, entry);
    if (status != ZOLT_E_NOT_AUTHORIZED) return status;
  }
  return {};
}

Readers ProvedUser(RequestContext& ccx, const SharedPublishedKeys& keys) {
  for (const ProtectionEntry& entry : PersonalKeys(ccx, keys)) {
    if (HasProved(ccx, entry)) return OnlyUserWith(entry);
  }
  return Readers();
}

bool MayReplaceFiles(RequestContext& ccx, const SharedPublishedKeys& keys) {
  if (ccx.header.flags & flag::isSigned) return !HidesSome(ccx.visible);
  const Readers changers = keys ? UsersWithKey(keys, TableRight::Change) : Readers();
  if (changers.AreAll() || changers.IncludeOwner(ProvedUser(ccx, keys))) return true;
  // The client may have changed the permissions of its key files since then, and so which keys these are.
  return ProvesMore(ccx) &&
         (!keys || CheckProvedKey(ccx, KeyOf(keys, TableRight::Change), ccx.visible.table->wideName).Ok());
}

}  // namespace zolt
