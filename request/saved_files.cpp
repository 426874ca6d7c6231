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
#include "request/client_identity.h"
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

// The owner of files that clients on other machines have saved. They have no names here: together they count
// as one user, whose files the server's user can replace, too.
constexpr std::string_view kElsewhere = "other machines";

// The users for whom a file was saved.
Users UsersOf(const Descriptor& file) {
  return {.user = FindUser(OwnerOf(file)), .groups = Readers(file.Number()).OnlyGroups()};
}

// The users who may change the table that was saved, as Readers describes them. Empty for files of earlier
// versions.
std::string ChangersOf(const Descriptor& file) {
  std::array<char, 256> users;
  const ssize_t length = fgetxattr(file.Number(), kChangers, users.data(), users.size());
  return {users.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

// Whether only the owner of these keys and members of these groups have them.
bool AreFor(const std::vector<gid_t>& groups, const SharedPublishedKeys& keys) {
  using enum TableRight;
  return std::ranges::all_of(std::array{Read, Change, Execute}, [&](TableRight right) {
    const Readers users = UsersWithKey(keys, right);
    const std::vector<gid_t> others = users.OnlyGroups();
    return Readers().IncludeGuests(users) ||
           (!others.empty() && Users{.groups = groups}.Include({.groups = others}));
  });
}

// Other client programs prove only one key, which therefore must also show that they may add tables.
Users ThoseWhoAdd(const RequestContext& ccx, const Users& users) {
  const Readers adders = UsersWhoAddTables(ccx);
  if (adders.AreAll()) return users;
  const Users seeming{.user = SeemingUser(ccx)}, ofGroup{.groups = adders.OnlyGroups()};
  return users.Include(seeming) && ofGroup.Include(seeming) ? seeming : Users();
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

const ProtectionEntry& RightToLoad(RequestContext& ccx) {
  const ProtectionEntry& toAdd = ccx.instance.protection[InstanceState::kAddTables];
  const std::string folder = SharedFolder(ccx.instance.host);
  if (folder.empty() || !ccx.instance.TalksToClients()) return toAdd;
  const std::string_view path = WithoutExtension(ccx.header.TableName());
  const Descriptor file = Folder(folder).Open(TableFileName(ToUtf8(ccx.instance.transcoder.Decode(path))));
  const Readers readers(file.Number()), adders = UsersWhoAddTables(ccx);
  const bool isForAdders = readers.Include(adders), isSigned = ccx.header.flags & flag::isSigned;
  if (!file || readers.AreAll() || (IsOurClient(ccx) && !isSigned && !isForAdders)) return toAdd;
  if (!isForAdders && !isSigned) {
    const Users users = UsersOf(file);
    if (const ProtectionEntry* const key = FindKeyOf(ccx, ThoseWhoAdd(ccx, users))) return *key;
    const uid_t user = SeemingUser(ccx);
    if (user != geteuid() && users.Include({.user = user})) return toAdd;  // see SeemsToBeOneOf
  }
  ccx.sources = {MakeKeysFor(ccx, isForAdders || adders.AreAll() ? readers : Readers())};
  return isForAdders ? toAdd : KeyOf(ccx.sources.front(), TableRight::Read);
}

Status CheckLoaded(RequestContext& ccx, const ServerTable& table, const Descriptor& file) {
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
  const Users users = UsersOf(file);
  const Status proved = SeemsToBeOneOf(ccx, users, table.keys) ? Status() : CheckIsOneOf(ccx, users);
  if (proved == ZOLT_E_NOT_AUTHORIZED) {
    const std::string owner = OwnerOf(file);
    const Text reason = SeesKeyFiles(ccx) ? U"the saved table belongs to another user."
                        : owner == kElsewhere
                            ? U"only the server's user can load private tables from other machines."
                            : U"the saved table belongs to " + FromUtf8(owner) +
                                  (FindUser(owner) ? U", who can load it on the server's machine." : U".");
    ccx.journal->Message(StatusLevel::Error, U"Permission denied: " + reason);
  }
  RETURN_IF_FAILED(proved);
  if (AreFor(users.groups, table.keys)) return {};
  // Other client programs of the server's user don't try again with fewer users. On other machines, only this
  // user has keys that prove who it is.
  const uid_t user = SeemingUser(ccx);
  if (!IsOurClient(ccx) && (user == geteuid() || user == static_cast<uid_t>(-1))) {
    ccx.sources.push_back(MakeKeysFor(ccx, Readers()));
    return {};
  }
  ccx.journal->Message(StatusLevel::Error,
                       U"The saved table is private, but other users have access keys to the new one.");
  return ZOLT_E_KEY_FILES;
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
  const ProtectionEntry& toRead = RightTo(table, TableRight::Read);
  const SharedPublishedKeys &keys = KeysToFiles(table), &readers = KeysToRead(table);
  const bool provesOne = !IsOurClient(ccx) && !(ccx.header.flags & flag::isSigned);
  const uid_t user = SeemingUser(ccx);
  if (!provesOne || !ccx.instance.TalksToClients() || !keys || user == static_cast<uid_t>(-1)) return toRead;
  // The key of a user doesn't show that this user may read the table. If its key files are missing, other
  // users could create them, but don't become the owner.
  const bool isOwner = UsersWithKey(keys, TableRight::Change).Owner() == NameOrNumber(user) &&
                       (table.isTemporary || table.owner == UserName(user));
  if (!isOwner || !UsersWithKey(readers).IncludeUser(user)) return toRead;
  if (const ProtectionEntry* const key = FindKeyOf(ccx, {.user = user})) return *key;
  const bool mayChangersRead = UsersWithKey(readers).IncludeGuests(UsersWithKey(keys, TableRight::Change));
  return mayChangersRead ? KeyOf(keys, TableRight::Change) : toRead;
}

bool MayChange(RequestContext& ccx, const SharedPublishedKeys& keys) {
  if (ccx.header.flags & flag::isSigned) return !HidesSome(ccx.visible);
  if (keys && UsersWithKey(keys, TableRight::Change).AreAll()) return true;
  if (!IsOurClient(ccx)) {
    return keys &&
           CheckIsOneOf(ccx, {.user = FindUser(UsersWithKey(keys, TableRight::Change).Owner())}, keys).Ok();
  }
  return !keys || AskForFurtherKey(ccx, KeyOf(keys, TableRight::Change)).Ok() || CheckIsOneOf(ccx, {}).Ok();
}

namespace {

// The user for whom a table with these keys is saved.
std::string UserOf(const SharedPublishedKeys& keys) {
  if (!keys) return NameOrNumber(geteuid());
  return AreOfRemoteClient(keys) ? std::string(kElsewhere) : UsersWithKey(keys, TableRight::Change).Owner();
}

// The user who seems to run the client. Unknown, and so empty, if a client on this machine has disconnected.
std::string UserOf(const RequestContext& ccx) {
  const uid_t user = SeemingUser(ccx);
  if (user != static_cast<uid_t>(-1)) return NameOrNumber(user);
  return ccx.client.IsRemote() && !ccx.client.HasGivenUp() ? std::string(kElsewhere) : std::string();
}

// The users who may change a table with these keys. The server doesn't know who has those of a client on
// another machine, except for this client.
std::string ChangersWith(const RequestContext& ccx, const SharedPublishedKeys& keys) {
  if (!keys) return {};
  return AreOfRemoteClient(keys) ? UserOf(ccx) : UsersWithKey(keys, TableRight::Change).Description();
}

// Whether a file belongs to this user, or to all who may change it as these users do.
bool IsOf(const std::string& users, const Descriptor& file) {
  const std::string owner = OwnerOf(file);
  const bool isOwner = users == owner || (owner == kElsewhere && users == NameOrNumber(geteuid()));
  return !users.empty() && (isOwner || users == ChangersOf(file));
}

// Whether a user can read the table of the request, according to its key files. Nobody knows the groups of
// users without an account.
bool MayRead(const RequestContext& ccx, uid_t user) {
  const SharedPublishedKeys& keys = KeysToRead(*ccx.visible.table);
  if (!keys || user == geteuid()) return true;
  const Readers readers = UsersWithKey(keys);
  return readers.IncludeUser(user) || Users{.groups = readers.OnlyGroups()}.Include({.user = user});
}

// Checks that the client may replace the file of a user on this machine. `owner` becomes that user if the new
// file belongs to the same one.
Status CheckLocalUser(RequestContext& ccx, const Descriptor& file, std::string& owner) {
  const SharedPublishedKeys& keys = KeysToFiles(*ccx.visible.table);
  const Readers changers =
      keys && !AreOfRemoteClient(keys) ? UsersWithKey(keys, TableRight::Change) : Readers();
  const bool areSame = !changers.Description().empty() && changers.Description() == ChangersOf(file);
  const std::string earlier = OwnerOf(file);
  const Users users{.user = FindUser(earlier),
                    .groups = areSame ? changers.OnlyGroups() : std::vector<gid_t>()};
  const bool isForAll = areSame && changers.AreAll();
  if (!isForAll) RETURN_IF_FAILED(CheckIsOneOf(ccx, users, keys));
  // The client has proved the right to read the table. The server's user passes for the owner, too.
  const auto isOwner = [&] {
    return CheckIsOneOf(ccx, {.user = users.user}, keys).Ok() &&
           CheckIsOneOf(ccx, {}) == ZOLT_E_NOT_AUTHORIZED;
  };
  if (users.user && (MayRead(ccx, *users.user) || isOwner())) owner = earlier;
  return {};
}

}  // namespace

std::string OwnerOfNew(const RequestContext& ccx) { return UserOf(KeysToFiles(*ccx.visible.table)); }

Status CheckReplacement(RequestContext& ccx, const std::string& name, const Descriptor& file,
                        std::string& owner) {
  const SharedPublishedKeys& keys = KeysToFiles(*ccx.visible.table);
  const std::string earlier = file ? OwnerOf(file) : "";
  const auto check = [&]() -> Status {
    const bool isSigned = ccx.header.flags & flag::isSigned;  // a grant doesn't show who the client is
    if (!isSigned && earlier != kElsewhere) return CheckLocalUser(ccx, file, owner);
    // Users of other machines can't prove who they are, so their files depend on the connection.
    const bool isOfConnection = earlier == kElsewhere && IsOf(UserOf(ccx), file);
    const bool isOfTable =
        isSigned && keys && !AreOfRemoteClient(keys) && IsOf(ChangersWith(ccx, keys), file);
    if (!isOfConnection && !isOfTable) return CheckIsOneOf(ccx, {});
    return MayChange(ccx, keys) ? Status() : ZOLT_E_NOT_AUTHORIZED;
  };
  const Status checked = file ? check() : ZOLT_E_NOT_AUTHORIZED;
  if (checked.Ok()) return {};
  RETURN_IF_FAILED(CheckClient(ccx));  // it may be gone, or the server ends, instead of an answer
  if (checked != ZOLT_E_NOT_AUTHORIZED) return checked;
  if (!IsOurClient(ccx) || !file) return ccx.journal->Report(ZOLT_E_NOT_AUTHORIZED, {std::string_view(name)});
  const bool isLost = file.CanHaveOwner() && file.Owner().empty();
  // Otherwise the client may be the owner.
  const bool isKnown = (SeesKeyFiles(ccx) && HasLists(ccx)) || !FindUser(earlier);
  const TextView reason = isLost                  ? U", as the copy has lost its owner's name."
                          : earlier == kElsewhere ? U", whose users can replace it with tables of their own."
                          : isKnown
                              ? U"."
                              : U", who can replace it with tables of their own on the server's machine.";
  ccx.journal->Message(StatusLevel::Error, U"Permission denied: \"" + FromUtf8(name) + U"\" belongs to " +
                                               FromUtf8(earlier) + Text(reason));
  return ZOLT_E_NOT_AUTHORIZED;
}

// Users who can read the table can read the file. Other users can't write to it, even if they can add tables.
Status ProtectFile(const RequestContext& ccx, const std::string& owner, const Descriptor& file) {
  constexpr mode_t kForOwner = 0600, kOthersRead = 0044;
  const SharedPublishedKeys& toChange = KeysToFiles(*ccx.visible.table);
  const std::string changers = ChangersWith(ccx, toChange);
  const bool isPrivate = changers.empty() || changers == UserOf(toChange) || changers == owner;
  // Always stored: a private file that is restored over a shared one would keep the users of that one.
  const std::string stored = isPrivate ? "only the owner" : changers;
  (void)fsetxattr(file.Number(), kChangers, stored.data(), stored.size(), 0);
  file.SetOwner(owner);

  const unsigned access = ccx.instance.options.access;
  mode_t rights = kForOwner | ((access ? access : DefaultAccess()) & kOthersRead);
  if (const SharedPublishedKeys& keys = KeysToRead(*ccx.visible.table)) {
    const Readers readers = UsersWithKey(keys);
    const std::vector<gid_t> groups = readers.OnlyGroups();
    const bool isForGroup = rights & S_IRGRP && !groups.empty() && !AreOfRemoteClient(keys);
    rights = readers.Limit(rights, Readers(file.Number()).Group());
    // The file has the group of the server, which may be another one.
    if (isForGroup && rights == kForOwner && Admit({.groups = groups}, file.Number())) return {};
  }
  return fchmod(file.Number(), rights) == 0 ? Status() : ZOLT_E_FILE_NOT_CREATED;
}

}  // namespace zolt
