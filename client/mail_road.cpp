#include "client/mail_road.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>

#include "client/conversation.h"
#include "host/api/descriptors.h"

namespace zolt {
namespace {

[[noreturn]] void Lose() { throw ConnectionLost("The server that this program has started is gone."); }

}  // namespace

MailRoad::~MailRoad() { channel->Shutdown(); }

void MailRoad::Begin() {
  if (party && !HasLeft(*party)) throw std::logic_error("The request before this one isn't over.");
  if (request.joinable()) request.join();
  party.reset();
}

void MailRoad::Write(std::span<const std::byte> words) {
  if (channel->WriteAll(words).status.Failed()) Lose();
}

void MailRoad::Read(std::span<std::byte> words) {
  if (channel->ReadExactly(words).status.Failed()) Lose();
}

std::unique_ptr<QJSocket> MailRoad::Connect() {
  Tell(launch::action);
  auto [mine, its] = MakeConnection();
  if (!mine) throw std::runtime_error("This program has too many files open.");
  party = std::move(its);
  request = std::jthread([this] {
    last = ZOLT_E_CLIENT_IO;
    std::uint32_t code;
    const bool isThere = Converse(*channel, *party);
    if (isThere && channel->ReadExactly(std::as_writable_bytes(std::span(&code, 1))).status.Ok()) {
      last = Status(code);
    }
  });
  return std::move(mine);
}

Status MailRoad::LastStatus() {
  Begin();
  return last;
}

std::vector<JournalLine> MailRoad::AskMessages() {
  std::vector<JournalLine> lines;
  for (auto length = Ask(launch::messages); length > 0; length = Read<std::int32_t>()) {
    const auto level = static_cast<StatusLevel>(Read<std::int32_t>());
    lines.push_back({level, Text(static_cast<std::size_t>(length), U'\0')});
    Read(std::as_writable_bytes(std::span(lines.back().text)));
  }
  return lines;
}

LaunchedServer::LaunchedServer(std::vector<std::string> words) {
  static std::atomic<int> count = 0;
  const std::string path = std::filesystem::temp_directory_path() /
                           ("zolt_launch_" + std::to_string(getpid()) + "_" + std::to_string(++count));
  const Descriptor listener = fd_server_setup(path);
  words.insert(words.end(), {"--launcher", path});
  program = QJProgram::Start(words);
  std::optional<Descriptor> server;
  // Others may know the path, too.
  while (program && (!server || (*server && UserBehind(*server) != geteuid()))) {
    server = fd_server_accept(listener);
  }
  unlink(path.c_str());
  if (!server || !*server) throw ConnectionLost(words.front() + " starts no server.");
  road = std::make_unique<MailRoad>(std::make_unique<QJSocket>(fcntl(server->Number(), F_DUPFD_CLOEXEC, 0)));
}

std::uint16_t LaunchedServer::LetServe() {
  road->Tell(launch::mode, std::int32_t{1});
  const std::int32_t port = road->AskList<std::int32_t>(launch::ports).back();
  const Status status(road->Ask<std::uint32_t>(launch::start));
  if (status.Failed()) throw RequestFailed({.status = status, .message = {}});
  (void)road->ReadList<KeyFileName>();
  (void)road->Ask(launch::serve);
  (void)program.release();  // nobody waits for its end any more
  return static_cast<std::uint16_t>(port);
}

}  // namespace zolt
