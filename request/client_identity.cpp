#include "request/client_identity.h"

#include <unistd.h>

#include <algorithm>

#include "host/api/files.h"
#include "host/api/folder.h"
#include "request/authentication.h"
#include "request/flags.h"
#include "request/key_folder.h"
#include "request/request_state.h"
#include "request/source_keys.h"
#include "request/wire.h"
#include "runtime/process/keys.h"

namespace zolt {

// A key that only these users and that of the server can read, as long as this object exists.
struct IdentityKey {
  IdentityKey(RequestContext& ccx, const Users& itsUsers) : users(itsUsers) {
    entry.key = NewKey(ccx.instance.host);
    constexpr unsigned kOwner = 0700;
    isWritten = MakeFileName(ccx.instance.Data<KeyFolder>().Path(), "USER", entry.name).Ok() &&
                WriteKey(entry, 0, kOwner).Ok();
    // If this fails, only the server's user can read the key.
    if (isWritten && users != Users()) (void)Admit(users, OpenFile(ToSystemPath(entry.name)).Number());
  }
  ~IdentityKey() {
    if (!entry.name.empty()) (void)RemovePath(entry.name);
  }
  IdentityKey(const IdentityKey&) = delete;
  IdentityKey& operator=(const IdentityKey&) = delete;

  const Users users;
  ProtectionEntry entry;
  bool isWritten = false;
};

namespace {

// Whether only the server's own user can read the key of these users.
bool AreOnlyServer(const Users& users) {
  return users.groups.empty() && users.user.value_or(geteuid()) == geteuid();
}

// Whether the connection may come from one of these users. Programs of root and of the server's user may
// connect others, and nobody knows the users of other machines, nor the groups of a process: a service can
// have some that its user doesn't have, and a container has user names of its own.
bool MayConnect(const Users& users, const RequestContext& ccx) {
  const uid_t user = SeemingUser(ccx);
  if (user == static_cast<uid_t>(-1)) return ccx.client.IsRemote() && !ccx.client.HasGivenUp();
  return user == 0 || user == geteuid() || user == users.user || !users.groups.empty();
}

// Without access control lists, the table's key by which these users can show who they are: according to its
// file, nobody else has it.
const ProtectionEntry* FindKeyOnlyOf(const Users& users, const RequestContext& ccx,
                                     const SharedPublishedKeys& keys) {
  if (!keys || HasLists(ccx)) return nullptr;
  for (const TableRight right : {TableRight::Change, TableRight::Execute}) {
    const Readers known = UsersWithKey(keys, right);
    const bool isOfUser = users.user && users.user != geteuid() && known.Owner() == NameOrNumber(*users.user);
    const bool isOnly = isOfUser && Readers().IncludeGuests(known);
    if (isOnly || (!users.groups.empty() && known.OnlyGroups() == users.groups)) return &KeyOf(keys, right);
  }
  return nullptr;
}

}  // namespace

uid_t SeemingUser(const RequestContext& ccx) { return ccx.client.User(); }

bool HasLists(const RequestContext& ccx) {
  return HasAccessLists(ToSystemPath(ccx.instance.Data<KeyFolder>().Path()));
}

Status CheckIsOneOf(RequestContext& ccx, const Users& some, const SharedPublishedKeys& ofTable) {
  if (ccx.header.flags & flag::isSigned) return ZOLT_E_NOT_AUTHORIZED;
  // By any connection, copies of the server's own keys show that the client is the server's user.
  const Users users = MayConnect(some, ccx) ? some : Users();
  if (IsOurClient(ccx)) {
    const IdentityKey key(ccx, users);
    const Status proved = key.isWritten ? AskForFurtherKey(ccx, key.entry) : ZOLT_E_KEY_FILES;
    if (proved != ZOLT_E_NOT_AUTHORIZED) return proved;
    const ProtectionEntry* const other = FindKeyOnlyOf(users, ccx, ofTable);
    return other ? AskForFurtherKey(ccx, *other) : proved;
  }
  const std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  if (known && !known->isWritten) return ZOLT_E_KEY_FILES;
  const bool isOne = !known || AreOnlyServer(known->users) || users.Include(known->users);
  const ProtectionEntry* const key = known ? &known->entry : FindKeyOnlyOf(users, ccx, ofTable);
  return isOne && key && HasProved(ccx, *key) ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

const ProtectionEntry* FindKeyOf(RequestContext& ccx, const Users& users) {
  std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  const bool canRead = AreOnlyServer(users) || HasLists(ccx);
  if (!known || known->users != users)
    known = canRead ? std::make_shared<const IdentityKey>(ccx, users) : nullptr;
  return known && known->isWritten ? &known->entry : nullptr;
}

bool SeemsToBeOneOf(const RequestContext& ccx, const Users& users, const SharedPublishedKeys& made) {
  const Readers stored = UsersWithKey(made, TableRight::Change);
  const uid_t user = SeemingUser(ccx);
  const bool isOne = user == users.user || std::ranges::count(users.groups, stored.Group()) > 0;
  return isOne && stored.Owner() == NameOrNumber(user) && !HasLists(ccx);
}

}  // namespace zolt
