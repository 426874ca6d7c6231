#include "actions/files/storage.h"

#include <algorithm>
#include <array>
#include <vector>

#include "actions/files/wire.h"
#include "host/api/files.h"
#include "runtime/process/named_values.h"
#include "tables/saved/passwords.h"

namespace zolt {
namespace {

constexpr int kFirstLevelWithKeys = 8;  // of clients
constexpr TextView kFolder = U"OSENV.QJMPI_MAPRHDFSPREFIX";
constexpr TextView kInstallation = U"OSENV.QJMPI_DIR";

using DerivationKey = std::array<std::byte, 32>;

// By the process that talks to the client.
Status FindKey(RequestContext& ccx, std::int32_t kind, Secret sent, Secret& key) {
  if (sent.IsEmpty()) {
    const Text file = Option(ccx.instance.host, U"OSENV.QJMPI_ULBHDAT_PASSWORD_FILE");
    if (!file.empty()) RETURN_IF_FAILED(getCryptPwdFromServerConfig(ToSystemPath(file), sent));
    if (sent.IsEmpty()) return {};
  } else if (kind & FileKeyHead::kIsBinary) {
    key = std::move(sent);
    return {};
  }
  Secret derivationKey;
  RETURN_IF_FAILED(FindDerivationKey(ccx.instance.host, derivationKey));
  return convertPwdToBinary(sent, derivationKey, key);
}

Status ReadKey(RequestContext& ccx, FileKeyHead& head, std::vector<std::byte>& bytes) {
  constexpr std::int32_t kLongestKey = 4096;
  if (ccx.header.Level() < kFirstLevelWithKeys) return {};
  RETURN_IF_FAILED(ccx.client.Read(head));
  return head.length > kLongestKey ? ZOLT_E_NO_MEMORY : ccx.client.Read(bytes, head.length);
}

// What a file may be read by: those who may read the tables of this server.
mode_t RightsOfFiles(const RequestContext& ccx) {
  constexpr mode_t kOwner = 0600, kReadAndWrite = 0666;
  const unsigned access = ccx.instance.options.access;
  return access == 0 ? 0 : kOwner | (access & kReadAndWrite);
}

}  // namespace

Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder) {
  const Text path = Option(ccx.instance.host, kFolder);
  if (!path.empty()) folder.emplace(ToSystemPath(path));
  const bool isSomewhere = folder || !Option(ccx.instance.host, kInstallation).empty();
  return isSomewhere ? Status() : ccx.journal->Report(ZOLT_E_CONNECT_FAILED);
}

Status FindDerivationKey(QJHandle& host, Secret& key) {
  constexpr std::string_view kOwnFile = ".derivation.key";
  constexpr mode_t kForOwner = 0600;
  const Text set = Option(host, U"OSENV.QJMPI_ULBHDAT_DERIVATION_KEY_FILE");
  const Text shared = Option(host, kFolder);
  const Folder folder(ToSystemPath(shared.empty() ? Option(host, kInstallation) : shared));
  Descriptor file;
  if (!set.empty()) {
    file = OpenFile(ToSystemPath(set));
  } else if (file = folder.Open(kOwnFile); !file) {
    DerivationKey made;
    for (std::size_t half = 0; half < 2; ++half) {
      std::ranges::copy(host.NewSalt(), made.begin() + half * sizeof(Salt));
    }
    NewFile created;
    if (folder.Create(kOwnFile, Folder::Existing::Refuse, kForOwner, created).Ok()) {
      RETURN_IF_FAILED(created.File().WriteAt(0, made));
      RETURN_IF_FAILED(created.Keep());
    }
    Forget(made);
    file = folder.Open(kOwnFile);
  }
  DerivationKey found;
  if (!file || file.ReadAt(0, found).Failed()) return ZOLT_E_HDFS_A0E;
  key = Secret(found);
  Forget(found);
  return {};
}

Status ReceiveFileKey(RequestContext& ccx, Secret& key) {
  FileKeyHead head{};
  std::vector<std::byte> bytes;
  RETURN_IF_FAILED(ReadKey(ccx, head, bytes));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    Secret sent(bytes);
    Forget(bytes);
    return ccx.instance.TalksToClients() ? FindKey(ccx, head.kind, std::move(sent), key) : Status();
  }));
  std::vector<std::byte> shared(key.View().begin(), key.View().end());
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, shared);
  key = Secret(shared);
  Forget(shared);
  return {};
}

Status RefuseFileKey(RequestContext& ccx) {
  FileKeyHead head{};
  std::vector<std::byte> bytes;
  RETURN_IF_FAILED(ReadKey(ccx, head, bytes));
  Forget(bytes);
  return bytes.empty() ? Status() : ZOLT_E_INVALID_OPTION;
}

Status CreateTogether(RequestContext& ccx, const Folder& folder, const std::string& name,
                      Folder::Existing existing, NewFile& file) {
  const bool isWorker = ccx.instance.role == Role::Captain;
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return isWorker ? Status() : folder.Create(name, existing, RightsOfFiles(ccx), file); }));
  return Agreed(ccx, [&] { return isWorker ? folder.Join(name, file) : Status(); });
}

Status KeepTogether(RequestContext& ccx, NewFile& file) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return file.File().Flush().Ok() ? Status() : ZOLT_E_CLIENT_IO; }));
  return Agreed(ccx, [&] {
    return ccx.instance.role == Role::Captain || file.Keep().Ok() ? Status() : ZOLT_E_CLIENT_IO;
  });
}

}  // namespace zolt
