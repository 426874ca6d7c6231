#include "programs/hosting.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "host/api/launch.h"

namespace zolt {
namespace {

Text ModulePath() {
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  return (program.parent_path().parent_path() / "lib" / "zolt" / "zolt.so").u32string();
}

template <typename Entry>
Entry* Find(const QJLibrary& module, const char* name) {
  return reinterpret_cast<Entry*>(module.FindEntry(name));
}

// Every client takes one. The usual limit is meant for programs that use select, and a few strangers would
// reach it.
void AllowManyDescriptors() {
  rlimit descriptors;
  if (getrlimit(RLIMIT_NOFILE, &descriptors) != 0) return;
  descriptors.rlim_cur = descriptors.rlim_max;
  (void)setrlimit(RLIMIT_NOFILE, &descriptors);
}

// Limits of memory count addresses, and usually a thread gets 8 MB of them for its stack and more for what it
// allocates: a few hundred idle clients would leave no room for rows.
void UseFewAddresses() {
  mallopt(M_ARENA_MAX, static_cast<int>(2 * std::max(std::thread::hardware_concurrency(), 1u)));
#ifndef __SANITIZE_ADDRESS__  // which makes frames several times larger
  constexpr std::size_t kStack = std::size_t{1} << 20;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
#endif
}

// While this lives signals end the process at once.
class OpenToSignals {
 public:
  OpenToSignals() {
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, &before);
  }
  ~OpenToSignals() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
  OpenToSignals(const OpenToSignals&) = delete;
  OpenToSignals& operator=(const OpenToSignals&) = delete;

 private:
  sigset_t before;
};

}  // namespace

Endings::Endings() {
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGHUP);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void Endings::Await(ServerExtension& server) const {
  // A client may stop the server too.
  const std::jthread watcher([&server] {
    (void)server.Ended().Wait();
    kill(getpid(), SIGTERM);
  });
  int signal;
  sigwait(&signals, &signal);
  server.Stop();
}

void PrepareProcess() {
  std::signal(SIGPIPE, SIG_IGN);  // nobody has to read our messages
  std::signal(SIGXFSZ, SIG_IGN);  // a log that may not grow is no reason to end
  AllowManyDescriptors();
  UseFewAddresses();
}

void ShowMessages(QJHandle& host) {
  host.Journal().Attach(
      [](const JournalLine& line) { std::fprintf(stderr, "%s\n", ToUtf8(line.text).c_str()); });
}

HostedServer::HostedServer(QJHandle& host, QJGrid& grid, const ServerOptions& options,
                           const std::string& launcher) {
  setenv("OPENBLAS_NUM_THREADS", "1", 1);  // else the module's library starts threads that never get work
  module = host.LoadLibrary(ModulePath(), &host.Journal());
  if (!module) {
    std::fprintf(stderr, "%s can't be loaded.\n", ToUtf8(ModulePath()).c_str());
    return;
  }
  Find<HostEntry>(*module, "qjextent")(&host);
  Find<QJGrid**(QJGrid*)>(*module, "gridsetup")(&grid);
  if (launcher.empty()) {
    server.reset(Find<ServerEntry>(*module, "zolt")(&grid, &options));
    return;
  }
  // The launcher may take its time, and before it needs the server there is nothing to leave behind.
  const OpenToSignals waiting;
  server.reset(Find<LaunchEntry>(*module, "gridinit")(&grid, &options, launcher.c_str()));
}

}  // namespace zolt
