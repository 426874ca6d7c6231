#include "actions/external/processes.h"

#include <algorithm>
#include <csignal>
#include <functional>
#include <set>
#include <string_view>
#include <utility>

#include "actions/external/module_code.h"
#include "actions/external/wire.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

// Maximum time for a response. Responses need no computation, so this suffices even on a busy machine.
constexpr Milliseconds kForReply{30'000};
constexpr Milliseconds kForStop{1'000};

// The program next to the server's executable, unless the settings name another one.
std::string ProgramPath(const QJHandle& host) {
  const Text own = Option(host, U"OSENV.ZOLT_EXTERNAL");
  return own.empty() ? QJProgram::Beside("zoltexternal") : ToUtf8(own);
}

template <typename Record>
std::span<const std::byte> BytesOf(const Record& record) {
  return std::as_bytes(std::span(&record, 1));
}

}  // namespace

std::unique_ptr<ModuleProcess> ModuleProcess::Start(QJHandle& host, const Text& moduleFolder) {
  auto program = QJProgram::Start({ProgramPath(host), ToUtf8(moduleFolder)});
  if (!program) return nullptr;
  std::unique_ptr<ModuleProcess> made(new ModuleProcess(std::move(program), host.NewSalt()));
  QJSocket& stream = made->program->Stream();
  const bool isReady =
      stream.WriteAll(BytesOf(StartMessage()), kForReply).status.Ok() &&
      stream.WriteAll(made->secret, kForReply).status.Ok() &&
      stream.ReadExactly(std::as_writable_bytes(std::span(&made->port, 1)), kForReply).status.Ok();
  return isReady ? std::move(made) : nullptr;
}

std::unique_ptr<ModuleProcess> ModuleProcess::StartProgram(QJHandle& host, const std::string& path) {
  auto program = QJProgram::Start({path});
  if (!program) return nullptr;
  std::unique_ptr<ModuleProcess> made(new ModuleProcess(std::move(program), host.NewSalt()));
  made->isProgram = true;
  return made;
}

ModuleProcess::~ModuleProcess() {
  if (!isProgram) (void)SendOrder(ProcessOrder::Stop);
}

bool ModuleProcess::Invite(std::uint16_t serverPort) {
  ProgramStartMessage invitation;
  invitation.port = serverPort;
  QJSocket& stream = program->Stream();
  return stream.WriteAll(BytesOf(invitation), kForReply).status.Ok() &&
         stream.WriteAll(secret, kForReply).status.Ok();
}

void ModuleProcess::Kill() { kill(program->Process(), SIGKILL); }

bool ModuleProcess::SendOrder(ProcessOrder order) {
  const Milliseconds limit = order == ProcessOrder::Stop ? kForStop : kForReply;
  const std::lock_guard guard(streamMutex);
  std::int64_t result;
  return program->Stream().WriteAll(BytesOf(order), limit).status.Ok() &&
         program->Stream().ReadExactly(std::as_writable_bytes(std::span(&result, 1)), limit).status.Ok();
}

std::unique_ptr<QJSocket> ModuleProcess::Connect() const {
  if (port <= 0 || port > 0xFFFF) return nullptr;
  return QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(port), kForReply);
}

Status TryToLoad(QJHandle& host, const Text& folder, const Text& module, std::span<const std::byte> code) {
  constexpr Milliseconds kCheckInterval{100};
  static std::mutex lock;
  static std::set<std::size_t> known;  // hashes of modules that can be loaded
  const std::string_view text(reinterpret_cast<const char*>(code.data()), code.size());
  const std::size_t version = std::hash<std::string_view>()(text);
  const bool isAlone = text.find("ORIGIN") == text.npos;  // otherwise it loads libraries that may change
  {
    const std::lock_guard guard(lock);
    if (known.contains(version)) return {};
  }
  const auto program = QJProgram::Start({ProgramPath(host), ToUtf8(folder), ToUtf8(module)});
  if (!program) return ZOLT_E_EXTENSION_LOAD;
  QJSocket& stream = program->Stream();
  std::byte answer;
  const Status status = Attempt([&] {
    (void)stream.WriteLast(code);
    while (!stream.WaitReadable(kCheckInterval)) CheckInterruption();
    return stream.ReadExactly(std::span(&answer, 1)).status;
  });
  kill(program->Process(), SIGKILL);  // it may never end by itself
  if (status.Ok() && isAlone) {
    const std::lock_guard guard(lock);
    known.insert(version);
  }
  return status;
}

std::vector<ModuleProcesses::Group>::iterator ModuleProcesses::Find(std::int32_t number) {
  return std::ranges::find(groups, number, &Group::number);
}

// Returns the number of the processes that the request can reuse, or 0.
std::int32_t ModuleProcesses::Reuse(const RequestContext& ccx) {
  const std::lock_guard guard(lock);
  const auto found = Find(ccx.header.actionCount);
  if (found == groups.end() || found->owner != ccx.client.PeerAddress()) return 0;
  if (found->IsOver(Clock::now())) return 0;  // though Housekeep may not have noticed it yet
  ++found->users;
  return found->number;
}

std::shared_ptr<ModuleProcess> ModuleProcesses::Take(std::int32_t number) {
  const std::lock_guard guard(lock);
  const auto found = Find(number);
  return found == groups.end() ? nullptr : found->process;
}

void ModuleProcesses::Remove(std::int32_t number) {
  // Outlives the lock; ends the process unless a request still uses it.
  std::shared_ptr<ModuleProcess> removed;
  const std::lock_guard guard(lock);
  const auto found = Find(number);
  if (found == groups.end()) return;
  removed = std::move(found->process);
  groups.erase(found);
}

Status ModuleProcesses::Join(RequestContext& ccx, std::int32_t& number,
                             std::shared_ptr<ModuleProcess>& process) {
  const int general = ccx.Grid().Size() - 1;
  number = ccx.instance.TalksToClients() ? Reuse(ccx) : 0;
  ccx.Grid().Broadcast(number, general);
  if (number != 0) {
    process = Take(number);
    if (ccx.Grid().Minimum(process && process->IsAlive()) == 1) return {};
    process = nullptr;
    Remove(number);
  }
  // Random, so that clients can't guess it.
  number = static_cast<std::int32_t>(NewKey(ccx.instance.host) >> 33 | 1);
  ccx.Grid().Broadcast(number, general);
  const Status status = Agreed(ccx, [&]() -> Status {
    process = ModuleProcess::Start(ccx.instance.host, ModuleFolder(ccx));
    if (!process) return ZOLT_E_EXTENSION_LOAD;
    const std::lock_guard guard(lock);
    const std::chrono::seconds maxIdle(std::max(ccx.header.importFlags, 0));
    groups.push_back({number, process, ccx.client.PeerAddress(), maxIdle});
    return {};
  });
  if (status.Failed()) Remove(number);
  return status;
}

void ModuleProcesses::Leave(RequestContext& ccx, std::int32_t number, bool isSound) {
  bool isOver = ccx.Grid().Minimum(isSound) == 0;
  if (ccx.instance.TalksToClients()) {
    const std::lock_guard guard(lock);
    const auto found = Find(number);
    if (found != groups.end()) {
      --found->users;
      found->idleSince = Clock::now();
      isOver |= found->IsOver(found->idleSince);
    }
  }
  ccx.Grid().Broadcast(isOver, ccx.Grid().Size() - 1);
  if (isOver) Remove(number);
}

void ModuleProcesses::End(RequestContext& ccx, std::int32_t number) {
  bool isOver = false;
  if (ccx.instance.TalksToClients()) {
    const std::lock_guard guard(lock);
    const auto found = Find(number);
    const std::string client = ccx.client.PeerAddress();  // empty: the server itself
    if (found != groups.end() && (client.empty() || found->owner == client)) {
      if (!client.empty()) found->maxIdle = {};
      isOver = found->IsOver(Clock::now());
    }
  }
  ccx.Grid().Broadcast(isOver, ccx.Grid().Size() - 1);
  if (isOver) Remove(number);
}

void ModuleProcesses::Housekeep() {
  std::vector<std::int32_t> expired;
  {
    const std::lock_guard guard(lock);
    for (const Group& group : groups) {
      if (group.IsOver(Clock::now())) expired.push_back(group.number);
    }
  }
  for (const std::int32_t number : expired) {
    QJPLIM_ACTION header{};
    header.action = action::executeExternal;
    header.flags = flag::readByGeneral;
    header.actionCount = number;
    header.subAction = kEndProcesses;
    server.request(header);
  }
}

}  // namespace zolt
