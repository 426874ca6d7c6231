#include "actions/files/storage.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <thread>
#include <vector>

#include "actions/files/wire.h"
#include "host/api/files.h"
#include "request/saved_files.h"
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

// Creates a file for the request's table. The client may have to prove that it can replace an existing one.
// Until it answers, other requests can replace that, too.
Status CreateFile(RequestContext& ccx, const Folder& folder, const std::string& name,
                  Folder::Existing existing, NewFile& file) {
  constexpr mode_t kForOwner = 0600;
  for (;;) {
    file = {};
    const Descriptor replaced = existing == Existing::Replace ? folder.Open(name) : Descriptor();
    std::string owner = OwnerOfNew(ccx);
    if (replaced) RETURN_IF_FAILED(CheckReplacement(ccx, name, replaced, owner));
    RETURN_IF_FAILED(folder.Create(name, existing, kForOwner, file));
    const Descriptor now = file.IsReplacing() ? folder.Open(name) : Descriptor();
    if (file.IsReplacing() && !now) return CheckReplacement(ccx, name, now, owner);
    if (!now || (replaced && now.Identity() == replaced.Identity())) {
      return ProtectFile(ccx, owner, file.File());
    }
  }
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
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return isWorkerProcess ? Status() : CreateFile(ccx, folder, name, existing, file); }));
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
