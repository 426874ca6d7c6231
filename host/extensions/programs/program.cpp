#include "host/api/programs.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <filesystem>

#include "host/api/folder.h"
#include "host/extensions/sockets/deadline.h"

namespace zolt {
namespace {

// Resets the signal mask and signal handlers, so that the program doesn't inherit the settings of a server
// thread.
class DefaultSignals {
 public:
  DefaultSignals() {
    sigset_t none, usual;
    sigemptyset(&none);
    sigfillset(&usual);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &usual);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  ~DefaultSignals() { posix_spawnattr_destroy(&attributes); }
  DefaultSignals(const DefaultSignals&) = delete;
  DefaultSignals& operator=(const DefaultSignals&) = delete;

  posix_spawnattr_t attributes;
};

// Redirects the standard input and output of a new process to a stream.
class Streams {
 public:
  explicit Streams(int stream) {
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, stream, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, stream, STDOUT_FILENO);
  }
  ~Streams() { posix_spawn_file_actions_destroy(&actions); }
  Streams(const Streams&) = delete;
  Streams& operator=(const Streams&) = delete;

  posix_spawn_file_actions_t actions;
};

void Wait(pid_t process) {
  constexpr Milliseconds kPatience{10'000};
  const Descriptor watch(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
  if (!watch || !WaitFor(watch.Number(), POLLIN, Deadline(kPatience))) kill(process, SIGKILL);
  while (waitpid(process, nullptr, 0) < 0 && errno == EINTR) {
  }
}

}  // namespace

std::unique_ptr<QJProgram> QJProgram::Start(const std::vector<std::string>& words,
                                            const std::vector<std::string>& variables) {
  std::vector<char*> arguments, environment;
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view present(*variable);
    const std::string_view name = present.substr(0, present.find('=') + 1);
    const auto isNew = [name](const std::string& other) { return other.starts_with(name); };
    if (std::ranges::none_of(variables, isNew)) environment.push_back(*variable);
  }
  for (const std::string& variable : variables) environment.push_back(const_cast<char*>(variable.c_str()));
  environment.push_back(nullptr);
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return nullptr;
  const Streams streams(ends[1]);
  const DefaultSignals signals;
  pid_t process;
  const bool isStarted = posix_spawn(&process, arguments[0], &streams.actions, &signals.attributes,
                                     arguments.data(), environment.data()) == 0;
  close(ends[1]);
  if (isStarted) return std::make_unique<QJProgram>(process, ends[0]);
  close(ends[0]);
  return nullptr;
}

std::string QJProgram::Beside(std::string_view name) {
  return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}

QJProgram::~QJProgram() {
  socket.Shutdown();
  if (isOurs) Wait(process);
}

}  // namespace zolt
