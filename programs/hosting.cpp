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

// Raises the limit of open files, as each client needs one.
void AllowManyDescriptors() {
  rlimit descriptors;
  if (getrlimit(RLIMIT_NOFILE, &descriptors) != 0) return;
  descriptors.rlim_cur = descriptors.rlim_max;
  (void)setrlimit(RLIMIT_NOFILE, &descriptors);
}

// Limits the address space that threads use. By default each thread reserves 8 MB for its stack and more for
// its heap arena, so that a few hundred idle clients would leave no addresses for rows.
void UseFewAddresses() {
  mallopt(M_ARENA_MAX, static_cast<int>(2 * std::max(std::thread::hardware_concurrency(), 1u)));
#ifndef __SANITIZE_ADDRESS__  // which makes stack frames several times larger
  constexpr std::size_t kStack = std::size_t{1} << 20;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
#endif
}

}  // namespace

EndSignals::EndSignals() {
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGHUP);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void EndSignals::Await(ServerExtension& server) const {
  // A client can stop the server, too.
  const std::jthread watcher([&server] {
    (void)server.Ended().Wait();
    kill(getpid(), SIGTERM);
  });
  int signal;
  sigwait(&signals, &signal);
  server.Stop();
}

void PrepareProcess() {
  std::signal(SIGPIPE, SIG_IGN);  // a closed stderr must not end the server
  std::signal(SIGXFSZ, SIG_IGN);  // nor a log that has reached the file size limit
  AllowManyDescriptors();
  UseFewAddresses();
}

void ShowMessages(QJHandle& host) {
  host.Journal().Attach(
      [](const JournalLine& line) { std::fprintf(stderr, "%s\n", ToUtf8(line.text).c_str()); });
}

HostedServer::HostedServer(QJHandle& host, QJGrid& grid, const ServerOptions& options,
                           const std::string& launcher) {
  setenv("OPENBLAS_NUM_THREADS", "1", 1);  // otherwise the module's BLAS starts threads that are never used
  module = host.LoadLibrary(ModulePath(), &host.Journal());
  if (!module) {
    std::fprintf(stderr, "Can't load %s.\n", ToUtf8(ModulePath()).c_str());
    return;
  }
  Find<HostEntry>(*module, "qjextent")(&host);
  Find<QJGrid**(QJGrid*)>(*module, "gridsetup")(&grid);
  if (launcher.empty()) {
    server.reset(Find<ServerEntry>(*module, "zolt")(&grid, &options));
    return;
  }
  server.reset(Find<LaunchEntry>(*module, "gridinit")(&grid, &options, launcher.c_str()));
}

}  // namespace zolt
