// Read replica of a grid: a server that a process of the grid starts, configures and ends.
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <CLI/CLI.hpp>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "programs/hosting.h"
#include "request/records.h"
#include "server/leftovers.h"
#include "server/replicas/set_up.h"

namespace {

using namespace zolt;

constexpr unsigned kForOwner = 0700;

// Pipes to the parent: the process of the grid that started this one.
class ParentPipes {
 public:
  // Redirects stdout, so that no other output gets into the replies.
  ParentPipes()
      : input(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3)), output(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3)) {
    const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    dup2(nothing, STDIN_FILENO);
    dup2(STDERR_FILENO, STDOUT_FILENO);
    close(nothing);
  }

  bool Read(std::span<std::byte> target) const {
    while (!target.empty()) {
      const ssize_t count = read(input, target.data(), target.size());
      if (count == 0 || (count < 0 && errno != EINTR)) return false;
      if (count > 0) target = target.subspan(static_cast<std::size_t>(count));
    }
    return true;
  }
  void Write(std::span<const std::byte> data) const {
    while (!data.empty()) {
      const ssize_t count = write(output, data.data(), data.size());
      if (count < 0 && errno != EINTR) return;  // the other process has ended, which the next read reports
      if (count > 0) data = data.subspan(static_cast<std::size_t>(count));
    }
  }
  template <typename Value>
  void Write(const Value& value) const {
    Write(std::as_bytes(std::span(&value, 1)));
  }

  // Waits until the parent sends a byte or dies, or until this server is to stop. Returns whether the parent
  // died. Sends a byte as a heartbeat every second.
  bool AwaitEnd(const std::stop_token& isOver) const {
    constexpr int kInterval = 250;  // milliseconds
    constexpr int kIntervalsPerHeartbeat = 4;
    pollfd message{input, POLLIN, 0};
    for (int intervals = 1; !isOver.stop_requested(); ++intervals) {
      if (intervals % kIntervalsPerHeartbeat == 0) Write(std::byte());
      if (poll(&message, 1, kInterval) <= 0) continue;
      std::byte end;
      return !Read({&end, 1});
    }
    return false;
  }

 private:
  const int input, output;
};

// The number in a variable of the environment, or 0.
int NumberOf(const char* variable) {
  const char* const text = std::getenv(variable);
  return text ? std::atoi(text) : 0;
}

bool ReadSetUp(const ParentPipes& parent, ServerOptions& options) {
  constexpr std::int32_t kLongestLocale = 64;
  ReplicaSetUp setUp;
  if (!parent.Read(std::as_writable_bytes(std::span(&setUp, 1)))) return false;
  if (setUp.localeLength < 0 || setUp.localeLength > kLongestLocale) return false;
  Text locale(static_cast<std::size_t>(setUp.localeLength), QJChar());
  if (!parent.Read(std::as_writable_bytes(std::span(locale)))) return false;
  if (!locale.empty()) options.locale = locale;
  options.encoding = setUp.sessionEncoding;
  std::memcpy(&options.signingKey, setUp.signingKey.data(), sizeof options.signingKey);
  options.parent.port = static_cast<std::uint16_t>(setUp.port);
  options.parent.host = ToUtf8(FieldText(setUp.host));
  options.parent.rank = NumberOf("PMI_RANK");
  options.levelLimits = {.levels = NumberOf(kLevelLimit), .bins = NumberOf(kLevelBins)};
  return true;
}

// Sends the port and the access keys of this server.
void SendAddress(const ParentPipes& parent, const ServerExtension& server) {
  parent.Write(server.Port());
  for (const ServerExtension::Key& key : server.Keys()) {
    parent.Write(static_cast<std::int32_t>(key.store.size()));
    parent.Write(std::as_bytes(std::span(key.store)));
    parent.Write(key.value);
  }
}

// Removes the files of a killed parent process.
void ClearAfter(pid_t parent, TextView folder) {
  constexpr int kLooks = 100;
  for (int i = 0; i < kLooks && !HasEnded(parent); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // a large process takes some time to end
  }
  ClearLeftovers(folder);
}

int Run(ServerOptions& options) {
  const pid_t parent = getppid();
  // If the process group of the grid is killed, this process survives and removes its files.
  (void)setpgid(0, 0);
  const EndSignals endings;
  umask(077);
  const ParentPipes parentPipes;
  if (!ReadSetUp(parentPipes, options)) return 1;
  PrepareProcess();
  const auto host = CreateHostHandle();
  ShowMessages(*host);
  const auto alone = CreateLocalGrid();
  bool isOrphan = false;
  {
    const HostedServer server(*host, *alone, options);
    if (!server || server->Start().Failed()) return 1;
    SendAddress(parentPipes, *server);
    const std::jthread watcher([&](const std::stop_token& isOver) {
      isOrphan = parentPipes.AwaitEnd(isOver);
      server->Stop();
    });
    endings.Await(*server);
  }
  if (isOrphan) ClearAfter(parent, options.directory);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  CLI::App app("Read replicas of the tables of a grid, which starts this program.", "smpzolt");
  ServerOptions options;
  options.access = kForOwner;
  app.add_option("port", options.parent.port, "Port of the grid")->required();
  app.add_option("--memory", options.memoryPercent,
                 "Refuse requests that would bring the memory in use above this percentage");
  app.add_option("--threads", options.threads, "Number of threads for each request");
  app.add_option_function<std::string>(
      "--keys", [&options](const std::string& folder) { options.directory = FromUtf8(folder); },
      "Folder for access keys, which clients read to authenticate");
  CLI11_PARSE(app, argc, argv);
  return Run(options);
}
