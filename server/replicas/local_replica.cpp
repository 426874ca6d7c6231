#include "server/replicas/local_replica.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <string>
#include <utility>

#include "host/api/files.h"
#include "request/request.h"
#include "runtime/process/named_values.h"
#include "server/leftovers.h"

namespace zolt {
namespace {

// Folder for the keys of a replica. On machines other than that of the General the configured one may not
// exist.
Text FolderOfKeys(const ServerOptions& options) {
  return CheckPath(options.directory + U"/").Ok() ? options.directory : U"/tmp";
}

// The program in the installation if there is one, otherwise the one beside this program.
std::string ProgramPath(const QJHandle& host) {
  const std::filesystem::path installed =
      std::filesystem::path(ToSystemPath(Option(host, U"OSENV.QJMPI_DIR"))) / "bin" / "smpzolt";
  std::error_code ignored;
  if (installed.is_absolute() && std::filesystem::exists(installed, ignored)) return installed;
  return QJProgram::Beside("smpzolt");
}

template <typename Value>
bool Write(QJSocket& stream, const Value& value) {
  return stream.WriteAll(std::as_bytes(std::span(&value, 1))).status.Ok();
}

template <typename Value>
bool Read(QJSocket& stream, Value& value) {
  constexpr Milliseconds kPatience{60'000};  // the replica may have to wait for memory and processors
  return stream.ReadExactly(std::as_writable_bytes(std::span(&value, 1)), kPatience).status.Ok();
}

bool ReadRight(QJSocket& stream, ProtectionEntry& right) {
  constexpr std::int32_t kLongestName = 1023;
  std::int32_t length;
  if (!Read(stream, length) || length < 0 || length > kLongestName) return false;
  right.name.resize(static_cast<std::size_t>(length));
  const bool isRead = stream.ReadExactly(std::as_writable_bytes(std::span(right.name))).status.Ok();
  return isRead && Read(stream, right.key);
}

// Waits until the replica ends. Returns false if it has stopped sending signs of life.
bool IsResponsive(QJSocket& stream) {
  constexpr Milliseconds kPatience{5000};
  constexpr int kSilences = 2;  // during the first one this process may have been suspended, too
  std::array<std::byte, 64> signs;
  for (int silences = 0; silences < kSilences;) {
    const Transfer transfer = stream.Read(signs, kPatience);
    if (transfer.moved > 0) {
      silences = 0;
    } else if (transfer.status == QJ_E_WAIT_TIMEOUT) {
      ++silences;
    } else {
      return true;
    }
  }
  return false;
}

}  // namespace

Status LocalReplica::Start(const ReplicaSetUp& setUp) {
  End();
  const ServerOptions& options = server.options;
  const std::vector<std::string> words = {ProgramPath(server.host),
                                          std::to_string(setUp.port),
                                          "--memory",
                                          std::to_string(server.memoryPercent.load()),
                                          "--threads",
                                          std::to_string(options.threads),
                                          "--keys",
                                          ToSystemPath(FolderOfKeys(options))};
  const auto assign = [](const std::string& variable, int value) {
    return variable + '=' + std::to_string(value);
  };
  std::vector<std::string> environment = {assign("PMI_RANK", server.grid.World().Rank()),
                                          assign(kLevelLimit, options.levelLimits.levels),
                                          assign(kLevelBins, options.levelLimits.bins)};
  if (options.log.form == ActionLogOptions::Form::Standard) {
    environment.push_back(assign(kReportsLog, 1));
  }
  program = QJProgram::Start(words, environment);
  if (!program) return ZOLT_E_CONNECT_FAILED;
  const Status status = SendSetUp(setUp);
  if (status.Ok()) {
    replicas.replicaProcess = program->Process();
    watcher = server.host.CreateThread("childThread", [this] { return Watch(); });
  }
  if (watcher) return {};
  program.reset();
  return status.Failed() ? status : ZOLT_E_THREAD_START;
}

Status LocalReplica::SendSetUp(const ReplicaSetUp& setUp) {
  QJSocket& stream = program->Stream();
  const Text locale(server.locale.Name());
  ReplicaSetUp own = setUp;
  own.localeLength = static_cast<std::int32_t>(locale.size());
  // A machine may be unable to resolve its own name.
  if (FieldText(own.host) == FromAscii(server.grid.ProcessorName())) {
    std::ranges::fill(own.host, QJChar());
    FillField(own.host, U"127.0.0.1");
  }
  const bool isSaid = Write(stream, own) && stream.WriteAll(std::as_bytes(std::span(locale))).status.Ok();
  if (!isSaid || !Read(stream, port)) return ZOLT_E_CONNECT_FAILED;
  for (ProtectionEntry& right : rights) {
    if (!ReadRight(stream, right)) return ZOLT_E_CONNECT_FAILED;
  }
  return {};
}

// Requests that wait for a replica which hangs would wait forever. When it is killed their connections are
// closed at once, and the grid answers. A killed replica leaves files behind.
Status LocalReplica::Watch() {
  if (!IsResponsive(program->Stream())) kill(program->Process(), SIGKILL);
  std::unique_ptr<QJProgram> ending;
  {
    const std::lock_guard guard(lock);
    ending = std::move(program);
  }
  replicas.replicaProcess = 0;
  ending.reset();
  return Attempt([this] { return ClearLeftovers(FolderOfKeys(server.options)), Status(); });
}

void LocalReplica::End() {
  {
    const std::lock_guard guard(lock);
    if (program) {
      (void)Write(program->Stream(), std::byte{1});
      program->Stream().Shutdown();
    }
  }
  watcher.reset();
}

namespace {

// What a process tells the General about its replica.
struct ReplicaAddress {
  char host[128];
  std::uint64_t key;
  std::uint16_t port;
};

ReplicaSetUp DescribeGrid(const InstanceState& general) {
  ReplicaSetUp setUp{};
  setUp.sessionEncoding = setUp.defaultEncoding = general.options.encoding;
  std::memcpy(setUp.signingKey.data(), &general.options.signingKey, setUp.signingKey.size());
  setUp.port = general.port;
  FillField(setUp.host, FromAscii(general.grid.ProcessorName()));
  return setUp;
}

}  // namespace

Status StartReplicas(RequestContext& ccx) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  ReadReplicas& replicas = ccx.instance.Data<ReadReplicas>();
  const GridLock lock(replicas.starting, grid);
  bool hasReplicas = replicas.HasReplicas();
  grid.Broadcast(hasReplicas, general);
  if (hasReplicas) return {};

  ReplicaSetUp setUp{};
  if (ccx.instance.TalksToClients()) setUp = DescribeGrid(ccx.instance);
  grid.Broadcast(setUp, general);
  LocalReplica& own = ccx.instance.Data<LocalReplica>();
  const Status status = Agreed(grid, [&] { return own.Start(setUp); });
  if (status.Failed()) {
    own.End();
    return status;
  }
  ReplicaAddress mine{};
  FillField(mine.host, ccx.instance.grid.ProcessorName());
  mine.key = own.Rights()[InstanceState::kAdministration].key;
  mine.port = own.Port();
  std::vector<ReadReplicas::Replica> all;
  for (const ReplicaAddress& one : GatherOverGrid(grid, mine)) {
    const std::string_view host = FieldText(one.host);
    const bool isHere = host == FieldText(mine.host);  // a machine may be unable to resolve its own name
    all.push_back({.host = isHere ? "127.0.0.1" : std::string(host),
                   .port = one.port,
                   .right = {.name = {}, .key = one.key}});
  }
  replicas.SetReplicas(std::move(all));
  return {};
}

}  // namespace zolt
