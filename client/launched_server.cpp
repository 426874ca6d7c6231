#include "client/launched_server.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>

#include "host/api/descriptors.h"

namespace zolt {
namespace {

[[noreturn]] void ThrowConnectionLost() {
  throw ConnectionLost("The server launched by this program has ended.");
}

// Waits until the server connects. Returns false if its process has ended, or after a timeout.
bool WaitForConnection(const Descriptor& listener, QJSocket& program) {
  constexpr Milliseconds kTimeout{60'000};
  QJSelector selector;
  if (selector.Add(listener.Number()).Failed() || selector.Add(program.Descriptor()).Failed()) return false;
  for (;;) {
    const std::vector<int> ready = selector.Wait(kTimeout);
    if (ready.empty()) return false;
    if (std::ranges::count(ready, listener.Number()) > 0) return true;
    std::array<std::byte, 1024> bytes;  // discards output of the process
    if (program.Read(bytes).moved == 0) return false;
  }
}

}  // namespace

LaunchChannel::LaunchChannel(Descriptor toServer) : socket(std::move(toServer)), channel(SocketOf(socket)) {}

void LaunchChannel::Write(std::span<const std::byte> bytes) {
  if (channel->WriteAll(bytes).status.Failed()) ThrowConnectionLost();
}

void LaunchChannel::Read(std::span<std::byte> bytes) {
  if (channel->ReadExactly(bytes).status.Failed()) ThrowConnectionLost();
}

std::unique_ptr<QJSocket> LaunchChannel::Connect() {
  const std::lock_guard guard(lock);
  SendCommand(launch::action);
  const Descriptor connection = recv_fd(socket);
  if (!connection)
    throw ConnectionLost("The server launched by this program doesn't accept further requests.");
  return SocketOf(connection);
}

std::vector<JournalLine> LaunchChannel::AskMessages() {
  const std::lock_guard guard(lock);
  std::vector<JournalLine> lines;
  for (auto length = Ask(launch::messages); length > 0; length = Read<std::int32_t>()) {
    const auto level = static_cast<StatusLevel>(Read<std::int32_t>());
    lines.push_back({level, Text(static_cast<std::size_t>(length), U'\0')});
    Read(std::as_writable_bytes(std::span(lines.back().text)));
  }
  return lines;
}

void LaunchChannel::Start() {
  const std::lock_guard guard(lock);
  const Status status(Ask<std::uint32_t>(launch::start));
  if (status.Failed()) throw RequestFailed({.status = status, .message = {}});
  (void)ReadList<KeyFileName>();
}

LaunchedServer::LaunchedServer(std::vector<std::string> commandLine) {
  static std::atomic<int> count = 0;
  const std::string path = std::filesystem::temp_directory_path() /
                           ("zolt_launch_" + std::to_string(getpid()) + "_" + std::to_string(++count));
  const Descriptor listener = fd_server_setup(path);
  commandLine.insert(commandLine.end(), {"--launcher", path});
  program = QJProgram::Start(commandLine);
  Descriptor server;
  while (program && !server && WaitForConnection(listener, program->Stream())) {
    server = fd_server_accept(listener);
    if (PeerUser(server) != geteuid()) server = Descriptor();  // refuses connections of other users
  }
  unlink(path.c_str());
  if (!server) throw ConnectionLost(commandLine.front() + " doesn't start a server.");
  channel = std::make_unique<LaunchChannel>(std::move(server));
}

std::uint16_t LaunchedServer::LetServe() {
  constexpr std::int32_t kReturnPorts = 1;
  channel->SendCommand(launch::mode, kReturnPorts);
  const std::int32_t port = channel->AskList<std::int32_t>(launch::ports).back();
  channel->Start();
  (void)channel->Ask(launch::serve);
  program->Detach();
  return static_cast<std::uint16_t>(port);
}

}  // namespace zolt
