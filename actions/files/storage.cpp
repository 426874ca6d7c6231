#include "actions/files/storage.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <thread>
#include <vector>

#include "actions/files/wire.h"
#include "host/api/files.h"
#include "request/authentication.h"
#include "request/saved_files.h"
#include "request/source_keys.h"
#include "runtime/process/named_values.h"
#include "tables/saved/passwords.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr int kFirstLevelWithKeys = 8;  // of clients
constexpr TextView kInstallation = U"OSENV.QJMPI_DIR";
constexpr TextView kDerivationKey = U"OSENV.QJMPI_ULBHDAT_DERIVATION_KEY_FILE";

constexpr std::string_view kKeyFile = ".derivation.key";  // if the settings name none
using DerivationKey = std::array<std::byte, 32>;

// Reads the server's password for all files. Returns none if the settings name no password file. An
// unreadable one is an error, so that no table stays unencrypted by mistake.
Status FindOwnPassword(QJHandle& host, Secret& password) {
  const Text file = Option(host, U"OSENV.QJMPI_ULBHDAT_PASSWORD_FILE");
  if (file.empty()) return {};
  RETURN_IF_FAILED(getCryptPwdFromServerConfig(ToSystemPath(file), password));
  return password.IsEmpty() ? ZOLT_E_PASSWORD_EMPTY : Status();
}

// Only the process that is connected to the client reads the key. The others don't need the password.
Status ReadKey(RequestContext& ccx, std::int32_t& kind, Secret& sent) {
  constexpr std::int32_t kLongestKey = 4096;
  const bool hasClient = ccx.instance.TalksToClients() || ccx.client.IsReadByAll();
  if (!hasClient || ClientLevel(ccx) < kFirstLevelWithKeys) return {};
  const ClientLink::LocalReads localReads(ccx.client);
  FileKeyHead head{};
  RETURN_IF_FAILED(ccx.client.Read(head));
  if (head.length > kLongestKey) return ZOLT_E_NO_MEMORY;
  std::vector<std::byte> bytes;
  const Status status = ccx.client.Read(bytes, head.length);
  kind = bytes.empty() ? 0 : head.kind;
  sent = Secret(bytes);
  Forget(bytes);
  return status;
}

// Sends the coordinator's key to all processes, encrypted for each of them: messages between processes may
// remain in files if a process is killed.
Status ShareKey(RequestContext& ccx, Secret& key) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  const auto ownRank = static_cast<std::size_t>(grid.Rank()), workerCount = static_cast<std::size_t>(general);
  std::size_t length = key.View().size();
  grid.Broadcast(length, general);
  if (length == 0) return {};
  const KeyPair pair;
  const std::vector<KeyPair::PublicKey> publicKeys = GatherOverGrid(grid, pair.Public());
  const std::size_t room = (length + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
  std::vector<std::byte> encrypted(workerCount * room);  // for each worker process
  const auto slotOf = [&](std::size_t rank) { return std::span(encrypted).subspan(rank * room, room); };
  const auto lock = [&]() -> Status {
    for (std::size_t rank = 0; ownRank == workerCount && rank < workerCount; ++rank) {
      std::ranges::copy(key.View(), slotOf(rank).begin());
      RETURN_IF_FAILED(Encrypt(pair.SharedWith(publicKeys[rank]), {}, slotOf(rank)));
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, lock));
  grid.Broadcast(encrypted, general);
  return Agreed(ccx, [&]() -> Status {
    if (ownRank == workerCount) return {};
    RETURN_IF_FAILED(Decrypt(pair.SharedWith(publicKeys[workerCount]), {}, slotOf(ownRank)));
    key = Secret(slotOf(ownRank).first(length));
    Forget(encrypted);
    return {};
  });
}

void MakeDerivationKey(QJHandle& host, const Folder& folder) {
  constexpr mode_t kForOwner = 0600;
  NewFile created;
  if (folder.Create(kKeyFile, Folder::Existing::Refuse, kForOwner, created).Failed()) return;
  DerivationKey made;
  for (std::size_t half = 0; half < 2; ++half) {
    std::ranges::copy(host.NewSalt(), made.begin() + half * sizeof(Salt));
  }
  if (created.File().WriteAt(0, made).Ok()) (void)created.Commit();
  Forget(made);
}

// Returns an empty descriptor if there is no key and none can be created. If another server is creating one,
// waits for it.
Descriptor OpenOrMakeKey(QJHandle& host, const Folder& folder) {
  static std::mutex oneRequest;
  const std::lock_guard guard(oneRequest);
  constexpr int kAttempts = 100;
  constexpr Milliseconds kPause{10};
  Descriptor file = folder.Open(kKeyFile);
  for (int attempt = 0; attempt < kAttempts && !file; ++attempt) {
    if (attempt > 0) std::this_thread::sleep_for(kPause);
    MakeDerivationKey(host, folder);
    file = folder.Open(kKeyFile);
  }
  return file;
}

// Returns the key of the installation. Blocks in Hadoop have no space for a salt, so if no key has been
// configured, one is generated and stored with the installation. If two servers do so at once, the first one
// wins.
Status FindDerivationKey(QJHandle& host, KeyFor use, Secret& key) {
  const Text set = Option(host, kDerivationKey);
  const std::string shared = SharedFolder(host);
  const Folder folder(shared.empty() ? ToSystemPath(Option(host, kInstallation)) : shared);
  const Descriptor file = !set.empty()             ? OpenFile(ToSystemPath(set))
                          : use == KeyFor::Reading ? folder.Open(kKeyFile)
                                                   : OpenOrMakeKey(host, folder);
  DerivationKey found;
  if (!file || file.ReadAt(0, found).Failed()) return ZOLT_E_CRYPT_WRONG_KEY;
  key = Secret(found);
  Forget(found);
  return {};
}

constexpr mode_t kForOwner = 0600;

// Users who can read the table can read the file. Other users can't write to it, even if they can add tables.
Status RestrictAccess(const RequestContext& ccx, const Descriptor& file) {
  constexpr mode_t kOthersRead = 0044;
  const unsigned access = ccx.instance.options.access;
  mode_t rights = kForOwner | ((access ? access : DefaultAccess()) & kOthersRead);
  const SharedPublishedKeys& keys = KeysToRead(*ccx.visible.table);
  if (keys) rights = UsersWithKey(keys).Limit(rights, Readers(file.Number()).Group());
  return fchmod(file.Number(), rights) == 0 ? Status() : ZOLT_E_FILE_NOT_CREATED;
}

// The user for whom a table with these keys is saved. Clients on other machines have no name here: together
// they count as one user, whose files the server's user can replace, too.
constexpr std::string_view kElsewhere = "other machines";

std::string UserOf(const SharedPublishedKeys& keys) {
  if (!keys) return {};
  return AreOfRemoteClient(keys) ? std::string(kElsewhere) : UsersWithKey(keys, TableRight::Change).Owner();
}

// The user who runs the client. Unknown, and so empty, if a client on this machine has disconnected.
std::string UserOf(const ClientLink& client) {
  const uid_t user = client.User();
  if (user != static_cast<uid_t>(-1)) return NameOrNumber(user);
  return client.IsRemote() && !client.HasGivenUp() ? std::string(kElsewhere) : std::string();
}

// The users who may change a table with these keys. The server doesn't know who has those of a client on
// another machine, except for this client.
std::string ChangersWith(const RequestContext& ccx, const SharedPublishedKeys& keys) {
  if (!keys) return {};
  return AreOfRemoteClient(keys) ? UserOf(ccx.client) : UsersWithKey(keys, TableRight::Change).Description();
}

// `users`: a user, or all users who may change a table.
bool MayReplace(const std::string& users, const Descriptor& file) {
  const std::string owner = OwnerOf(file);
  const bool isOwner = users == owner || (owner == kElsewhere && users == NameOrNumber(geteuid()));
  return !users.empty() && (isOwner || users == ChangersOf(file));
}

// Whether a client that may change a table with these keys may replace this file with it: because its user
// owns the file, or because all users with this right may. Only files from other machines, whose users can't
// prove who they are, depend on the connection.
bool MayReplaceWith(RequestContext& ccx, const SharedPublishedKeys& keys, const Descriptor& file) {
  if (OwnerOf(file) == kElsewhere && MayReplace(UserOf(ccx.client), file)) return true;
  return MayReplace(ProvedUser(ccx, keys).Owner(), file) ||
         (!AreOfRemoteClient(keys) && MayReplace(ChangersWith(ccx, keys), file));
}

// Tells our own client what the user can do.
Status RefuseToReplace(RequestContext& ccx, const SharedPublishedKeys& keys, const std::string& name,
                       const Descriptor& file) {
  if (!IsOurClient(ccx)) return ccx.journal->Report(ZOLT_E_NOT_AUTHORIZED, {std::string_view(name)});
  const Text table = U'"' + ccx.visible.table->wideName + U'"';
  Text advice;
  if (file && file.CanHaveOwner() && ChangersOf(file).empty()) {
    advice = U" It was saved by an earlier version: its owner must save it again before others can.";
  } else if (keys && AreOfRemoteClient(keys)) {
    advice = U" The table " + table + U" is from another machine, and can only replace files from there.";
  } else if (ProvedUser(ccx, keys).Owner().empty()) {
    advice = U" You can replace your own files with your own tables, such as a copy of " + table +
             (SeesKeyFiles(ccx) ? U" (zolt copy)." : U" that you make on the server's machine (zolt copy).");
  }
  ccx.journal->Message(StatusLevel::Error, U"Permission denied for \"" + FromUtf8(name) + U"\"." + advice);
  return ZOLT_E_NOT_AUTHORIZED;
}

// Users who can read a table can save it. To replace a file, the client must have proved the right to change
// the table.
Status CheckReplacement(RequestContext& ccx, const Folder& folder, const std::string& name,
                        const NewFile& file) {
  const SharedPublishedKeys& keys = KeysToFiles(*ccx.visible.table);
  const std::string owner = UserOf(keys), changers = ChangersWith(ccx, keys);
  if (file.IsReplacing()) {
    const Descriptor replaced = folder.Open(name);
    const bool isAllowed =
        replaced && !owner.empty() && MayReplaceFiles(ccx, keys) && MayReplaceWith(ccx, keys, replaced);
    if (!isAllowed) return RefuseToReplace(ccx, keys, name, replaced);
  }
  if (!owner.empty()) file.File().SetOwner(owner);
  const bool isPrivate = changers.empty() || changers == owner;
  SetChangers(file.File(), isPrivate ? "only the owner" : changers);
  return RestrictAccess(ccx, file.File());
}

}  // namespace

Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder) {
  const std::string path = SharedFolder(ccx.instance.host);
  if (!path.empty()) folder.emplace(path);
  const bool isSomewhere = folder || !Option(ccx.instance.host, kInstallation).empty();
  if (isSomewhere) return {};
  ccx.journal->Message(
      StatusLevel::Error,
      U"The server has no folder of saved tables: it was started without the option --files.");
  return ZOLT_E_CONNECT_FAILED;
}

Status ReportOtherFolder(RequestContext& ccx, Status status) {
  const std::string machine = ccx.instance.grid.ProcessorName();
  const std::string text = "The folder of saved tables on " + machine + " isn't that of the other machines.";
  ccx.journal->Message(StatusLevel::Error, FromUtf8(text));
  return status;
}

Status FindFileKey(QJHandle& host, KeyFor use, const Secret& password, const Salt& salt, Secret& key) {
  if (salt != Salt()) return convertPwdToBinary(password, salt, key);
  Secret derivationKey;
  RETURN_IF_FAILED(FindDerivationKey(host, use, derivationKey));
  return convertPwdToBinary(password, derivationKey, key);
}

Status SentKey::Receive(RequestContext& ccx) {
  return Agreed(ccx, [&] { return ReadKey(ccx, kind, sent); });
}

Status SentKey::Refuse(RequestContext& ccx) {
  RETURN_IF_FAILED(Receive(ccx));
  return Agreed(ccx, [&] { return sent.IsEmpty() ? Status() : ZOLT_E_INVALID_OPTION; });
}

Status SentKey::Find(QJHandle& host, KeyFor use, const Salt& salt, FileKey& key) {
  if (sent.IsEmpty()) RETURN_IF_FAILED(FindOwnPassword(host, sent));
  if (sent.IsEmpty()) return {};
  if (kind & FileKeyHead::kIsBinary) {
    key.secret = std::move(sent);
    return {};
  }
  key.salt = salt;
  return FindFileKey(host, use, sent, salt, key.secret);
}

Status SentKey::ToWrite(RequestContext& ccx, bool mayHaveSalt, FileKey& key) {
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    const bool isSalted = mayHaveSalt && Option(ccx.instance.host, kDerivationKey).empty();
    return Find(ccx.instance.host, KeyFor::Writing, isSalted ? ccx.instance.host.NewSalt() : Salt(), key);
  }));
  ccx.Grid().Broadcast(key.salt, ccx.Grid().Size() - 1);
  return ShareKey(ccx, key.secret);
}

Status SentKey::ToRead(RequestContext& ccx, const Salt& salt, Secret& key) {
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    const bool isSent = !sent.IsEmpty();
    FileKey found;
    const Status status = Find(ccx.instance.host, KeyFor::Reading, salt, found);
    key = std::move(found.secret);
    if (status.Ok() || isSent) return status;
    (void)ccx.journal->Report(status);
    return {};
  }));
  return ShareKey(ccx, key);
}

Status CreateCollectively(RequestContext& ccx, const Folder& folder, const std::string& name,
                          Folder::Existing existing, NewFile& file) {
  const bool isWorkerProcess = ccx.instance.role == Role::Captain;
  const auto create = [&]() -> Status {
    if (isWorkerProcess) return {};
    RETURN_IF_FAILED(folder.Create(name, existing, kForOwner, file));
    return CheckReplacement(ccx, folder, name, file);
  };
  RETURN_IF_FAILED(Agreed(ccx, create));
  return Agreed(ccx, [&]() -> Status {
    if (!isWorkerProcess || folder.Join(name, file).Ok()) return {};
    return ReportOtherFolder(ccx, ZOLT_E_FILE_NOT_CREATED);
  });
}

// Maps statuses that would wrongly refer to the client or a service.
Status WriteCollectively(RequestContext& ccx, const std::function<Status()>& write) {
  return Agreed(ccx, [&] {
    const Status status = write();
    const bool isFull = status == kDiskFull;
    if (!isFull && status != QJ_E_SERVICE_MISSING) return status;
    ccx.journal->Message(StatusLevel::Error,
                         isFull ? U"The disk is full." : U"The file could not be written.");
    return ZOLT_E_CLIENT_IO;
  });
}

Status PublishTogether(RequestContext& ccx, NewFile& file) {
  RETURN_IF_FAILED(WriteCollectively(ccx, [&] { return file.File().Flush(); }));
  return WriteCollectively(ccx, [&] {
    if (ccx.instance.role != Role::Captain) return file.Commit();
    file = {};  // closes the file before the client can load it, because files that may still be written
                // aren't mapped
    return Status();
  });
}

}  // namespace zolt
