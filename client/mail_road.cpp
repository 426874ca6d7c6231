#include "client/mail_road.h"

#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "host/api/descriptors.h"

namespace zolt {
namespace {

[[noreturn]] void Lose() { throw ConnectionLost("The server that this program has started is gone."); }

}  // namespace

MailRoad::MailRoad(Descriptor toServer) : line(std::move(toServer)), channel(SpeakOver(line)) {}

void MailRoad::Write(std::span<const std::byte> words) {
  if (channel->WriteAll(words).status.Failed()) Lose();
}

void MailRoad::Read(std::span<std::byte> words) {
  if (channel->ReadExactly(words).status.Failed()) Lose();
}

std::unique_ptr<QJSocket> MailRoad::Connect() {
  const std::lock_guard guard(lock);
  SendMail(launch::action);
  const Descriptor connection = recv_fd(line);
  if (!connection) Lose();
  return SpeakOver(connection);
}

std::vector<JournalLine> MailRoad::AskMessages() {
  const std::lock_guard guard(lock);
  std::vector<JournalLine> lines;
  for (auto length = Ask(launch::messages); length > 0; length = Read<std::int32_t>()) {
    const auto level = static_cast<StatusLevel>(Read<std::int32_t>());
    lines.push_back({level, Text(static_cast<std::size_t>(length), U'\0')});
    Read(std::as_writable_bytes(std::span(lines.back().text)));
  }
  return lines;
}

void MailRoad::Start() {
  const std::lock_guard guard(lock);
  const Status status(Ask<std::uint32_t>(launch::start));
  if (status.Failed()) throw RequestFailed({.status = status, .message = {}});
  (void)ReadList<KeyFileName>();
}

LaunchedServer::LaunchedServer(std::vector<std::string> words) {
  static std::atomic<int> count = 0;
  const std::string path = std::filesystem::temp_directory_path() /
                           ("zolt_launch_" + std::to_string(getpid()) + "_" + std::to_string(++count));
  const Descriptor listener = fd_server_setup(path);
  words.insert(words.end(), {"--launcher", path});
  program = QJProgram::Start(words);
  Descriptor server;
  do {
    server = program ? fd_server_accept(listener) : Descriptor();
  } while (server && UserBehind(server) != geteuid());  // others may know the path, too
  unlink(path.c_str());
  if (!server) throw ConnectionLost(words.front() + " starts no server.");
  road = std::make_unique<MailRoad>(std::move(server));
}

std::uint16_t LaunchedServer::LetServe() {
  constexpr std::int32_t kTellPorts = 1;
  road->SendMail(launch::mode, kTellPorts);
  const std::int32_t port = road->AskList<std::int32_t>(launch::ports).back();
  road->Start();
  (void)road->Ask(launch::serve);
  (void)program.release();  // nobody waits for its end any more
  return static_cast<std::uint16_t>(port);
}

}  // namespace zolt
