#include "request/client_identity.h"

#include <unistd.h>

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
    if (isWritten && (users.user || users.group)) {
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
bool AreOnlyServer(const Users& users) { return !users.group && users.user.value_or(geteuid()) == geteuid(); }

bool HasLists(const RequestContext& ccx) {
  return HasAccessLists(ToSystemPath(ccx.instance.Data<KeyFolder>().Path()));
}

// Whether only these users have the right to change the table with these keys, according to their files.
// Clients on other machines may have keys that the server's user has stored.
bool HaveOnly(const Users& users, const SharedPublishedKeys& keys) {
  if (!keys) return false;
  const Readers known = UsersWithKey(keys, TableRight::Change);
  const bool isOfUser = users.user && users.user != geteuid() && known.Owner() == NameOrNumber(*users.user);
  return (isOfUser && Readers().IncludeGuests(known)) || (users.group && known.OnlyGroup() == users.group);
}

// Whether one of these users has loaded the table of the request. Later, its key files can be moved.
bool HaveLoaded(const RequestContext& ccx, const Users& users) {
  const std::optional<uid_t> owner = FindUser(ccx.visible.table->owner);
  return owner && users.Include({.user = owner});
}

// Whether the right to change the request's table shows that a client is one of these users, who can't prove
// it otherwise.
bool ShowsUser(RequestContext& ccx, const Users& users, const SharedPublishedKeys& keys) {
  return HaveOnly(users, keys) && (!HasLists(ccx) || (ccx.client.IsRemote() && HaveLoaded(ccx, users)));
}

}  // namespace

uid_t SeemingUser(const RequestContext& ccx) { return ccx.client.User(); }

Status CheckIsOneOf(RequestContext& ccx, const Users& users, const SharedPublishedKeys& ofTable) {
  if (ccx.header.flags & flag::isSigned) return ZOLT_E_NOT_AUTHORIZED;
  if (IsOurClient(ccx)) {
    const Status proved = AskForFurtherKey(ccx, IdentityKey(ccx, users).entry);
    const bool isEnough = proved != ZOLT_E_NOT_AUTHORIZED || !ShowsUser(ccx, users, ofTable);
    return isEnough ? proved : AskForFurtherKey(ccx, KeyOf(ofTable, TableRight::Change));
  }
  const std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  const auto isOne = [&] { return AreOnlyServer(known->users) || users.Include(known->users); };
  const bool isProved =
      known ? HasProved(ccx, known->entry) && isOne()
            : ShowsUser(ccx, users, ofTable) && HasProved(ccx, KeyOf(ofTable, TableRight::Change));
  return isProved ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

const ProtectionEntry* FindKeyOf(RequestContext& ccx, const Users& users) {
  std::shared_ptr<const IdentityKey>& known = MutableStateOf(ccx).identityKey;
  const bool isSame = known && known->users.user == users.user && known->users.group == users.group;
  const bool canRead = AreOnlyServer(users) || HasLists(ccx);
  if (!isSame) known = canRead ? std::make_shared<const IdentityKey>(ccx, users) : nullptr;
  return known ? &known->entry : nullptr;
}

bool SeemsToBeOneOf(const RequestContext& ccx, const Users& users, const SharedPublishedKeys& made) {
  const Readers stored = UsersWithKey(made, TableRight::Change);
  const uid_t user = SeemingUser(ccx);
  const bool isOne = user == users.user || stored.Group() == users.group;
  return isOne && stored.Owner() == NameOrNumber(user) && !HasLists(ccx);
}

}  // namespace zolt
