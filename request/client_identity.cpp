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
    // After a failure, no client can have the key, or only the server's user.
    if (MakeFileName(ccx.instance.Data<KeyFolder>().Path(), "USER", entry.name).Failed()) return;
    constexpr unsigned kOwner = 0700;
    const bool isWritten = WriteKey(entry, 0, kOwner).Ok();
    if (isWritten && users != Users()) {
      (void)Admit(users, OpenFile(ToSystemPath(entry.name)).Number());
    }
  }
  ~IdentityKey() {
    if (!entry.name.empty()) (void)RemovePath(entry.name);
  }
  IdentityKey(const IdentityKey&) = delete;
  IdentityKey& operator=(const IdentityKey&) = delete;

  const Users users;
  ProtectionEntry entry;
};

namespace {

// Whether only the server's own user can read the key of these users.
bool AreOnlyServer(const Users& users) {
  return users.groups.empty() && users.user.value_or(geteuid()) == geteuid();
}

// The table's key by which these users can show who they are: according to its file, nobody else has it.
// Clients on other machines may have keys that the server's user has stored.
const ProtectionEntry* FindKeyOnlyOf(const Users& users, const SharedPublishedKeys& keys) {
  if (!keys) return nullptr;
  for (const TableRight right : {TableRight::Change, TableRight::Execute}) {
    const Readers known = UsersWithKey(keys, right);
    const bool isOfUser = users.user && users.user != geteuid() && known.Owner() == NameOrNumber(*users.user);
    const bool isOnly = isOfUser && Readers().IncludeGuests(known);
    if (isOnly || (!users.groups.empty() && known.OnlyGroups() == users.groups)) return &KeyOf(keys, right);
  }
  return nullptr;
}

// A key of the request's table that shows that a client is one of these users, who can't prove it otherwise.
const ProtectionEntry* FindSubstitute(const RequestContext& ccx, const Users& users,
                                      const SharedPublishedKeys& keys) {
  const bool isNeeded =
      !HasLists(ccx) || (!SeesKeyFiles(ccx) && keys && users.Include({.user = keys->GivenTo()}));
  return isNeeded ? FindKeyOnlyOf(users, keys) : nullptr;
}

}  // namespace

uid_t SeemingUser(const RequestContext& ccx) { return ccx.client.User(); }

bool HasLists(const RequestContext& ccx) {
  return HasAccessLists(ToSystemPath(ccx.instance.Data<KeyFolder>().Path()));
}

Status CheckIsOneOf(RequestContext& ccx, const Users& users, const SharedPublishedKeys& ofTable) {
  if (ccx.header.flags & flag::isSigned) return ZOLT_E_NOT_AUTHORIZED;
  if (IsOurClient(ccx)) {
    const Status proved = AskForFurtherKey(ccx, IdentityKey(ccx, users).entry);
    if (proved != ZOLT_E_NOT_AUTHORIZED) return proved;
    const ProtectionEntry* const other = FindSubstitute(ccx, users, ofTable);
    return other ? AskForFurtherKey(ccx, *other) : proved;
  }
  const std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  const bool isOne = !known || AreOnlyServer(known->users) || users.Include(known->users);
  const ProtectionEntry* const key = known ? &known->entry : FindSubstitute(ccx, users, ofTable);
  return isOne && key && HasProved(ccx, *key) ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

const ProtectionEntry* FindKeyOf(RequestContext& ccx, const Users& users) {
  std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  const bool canRead = AreOnlyServer(users) || HasLists(ccx);
  if (!known || known->users != users)
    known = canRead ? std::make_shared<const IdentityKey>(ccx, users) : nullptr;
  return known ? &known->entry : nullptr;
}

bool SeemsToBeOneOf(const RequestContext& ccx, const Users& users, const SharedPublishedKeys& made) {
  const Readers stored = UsersWithKey(made, TableRight::Change);
  const uid_t user = SeemingUser(ccx);
  const bool isOne = user == users.user || std::ranges::count(users.groups, stored.Group()) > 0;
  return isOne && stored.Owner() == NameOrNumber(user) && !HasLists(ccx);
}

}  // namespace zolt
