#include "server/server.h"

#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <limits>
#include <utility>

#include "host/api/files.h"
#include "request/action.h"
#include "request/key_folder.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "runtime/process/memory_cache.h"
#include "runtime/text/literals.h"
#include "server/communicator_pool.h"
#include "server/fast_path/local_tables.h"
#include "server/leftovers.h"
#include "server/replicas/fetch_table.h"
#include "server/replicas/grid_of_replica.h"
#include "server/replicas/update.h"
#include "server/serve.h"

namespace zolt {
namespace {

// Interval of housekeeping. Resources that only a burst of clients has needed are released when they were
// idle for a whole interval: within 10 s.
constexpr Milliseconds kHousekeeping{2500};
// Maximum number of idle threads after a burst of clients, and in the long run.
constexpr int kMostIdle = 64;
constexpr int kFewestIdle = 4;

// How long replies in progress may take when the server ends.
constexpr Milliseconds kLastReplies{500};
// After this time the process ends even if requests are still running.
constexpr Milliseconds kLastResort{10'000};
constexpr Milliseconds kUrgentResort{2'000};

// Counts a request when it has ended.
struct CountedRequest {
  explicit CountedRequest(StatusBlock& shown) : figures(shown) {}
  ~CountedRequest() { figures.Count(&RuntimeStatusBlock::completed); }
  CountedRequest(const CountedRequest&) = delete;
  CountedRequest& operator=(const CountedRequest&) = delete;

  StatusBlock& figures;
};

// Each client needs a file descriptor, and its request some more for files, threads and other servers.
int MaxClients() {
  rlimit descriptors;
  if (getrlimit(RLIMIT_NOFILE, &descriptors) != 0) return std::numeric_limits<int>::max();
  const std::filesystem::directory_iterator taken("/proc/self/fd");
  const auto left = static_cast<std::int64_t>(std::min(descriptors.rlim_cur, rlim_t{1} << 20)) -
                    std::distance(begin(taken), end(taken));
  return static_cast<int>(std::max(left / 2, std::int64_t{1}));
}

// Why no file can be written to a folder, as the end of a sentence.
Text ReasonOf(const Text& folder) {
  std::error_code error;
  const std::filesystem::space_info disk = std::filesystem::space(ToSystemPath(folder), error);
  if (error == std::errc::no_such_file_or_directory) return U", which doesn't exist.";
  return !error && disk.available == 0 ? U": the disk is full." : U".";
}

// Whether all users can replace files in a folder, because it has no sticky bit as /tmp has.
bool CanAllReplaceFiles(const Text& folder) {
  struct stat found {};
  const bool isFound = stat(ToSystemPath(folder).c_str(), &found) == 0;
  return isFound && (found.st_mode & (S_IWOTH | S_ISVTX)) == S_IWOTH;
}

// Returns a client that is waiting already, or null.
std::shared_ptr<QJSocket> AcceptPending(const QJListener& listener) {
  const int client = accept4(listener.Descriptor(), nullptr, nullptr, SOCK_CLOEXEC);
  return client < 0 ? nullptr : std::make_shared<QJSocket>(client);
}

}  // namespace

Server::Server(QJHandle& host, QJGrid& grid, const ServerOptions& options)
    : instance(host, grid, grid.World().Size() > 1 ? Role::General : Role::Soloist, options),
      admission(instance.maxConcurrent, figures),
      mostClients(std::min(options.maxConnections, MaxClients())) {}

Server::~Server() {
  Stop();
  thread.reset();
}

Status Server::Start() {
  instance.request = [this](const QJPLIM_ACTION& header) { ServeInternal(instance, header); };
  instance.fetchFromReplica = FetchFromReplica;
  if (instance.role == Role::General) instance.localTables = &instance.Data<LocalTables>();
  if (instance.options.parent.port != 0) {
    instance.requestTemporaryName = [&parent = instance.Data<GridOfReplica>()](const RequestContext& ccx,
                                                                               std::string& name) {
      return parent.NameTable(ccx, name);
    };
  }
  const Status status = Open();
  if (status == ZOLT_E_KEY_FILES || status == ZOLT_E_DATA_SOURCE) {
    const Text& folder = instance.options.directory;
    instance.host.Journal().Message(
        StatusLevel::Error,
        U"The server can't write its access keys to the folder \"" + folder + U'"' + ReasonOf(folder));
  } else if (status.Failed()) {
    const std::int64_t port = instance.options.port;
    (void)instance.host.Journal().Report(status, {port, instance.grid.ProcessorName()});
  }
  RETURN_IF_FAILED(CompleteStart(instance, status));
  instance.Data<CommunicatorPool>();  // which ends the Captains, even if there is never a request
  announcement.emplace(instance.host, *this);
  thread = instance.host.CreateThread("SoloistThread", [this] { return SocketServer(); });
  if (instance.options.parent.port != 0) ServeForwardedClients();
  const std::lock_guard guard(threadLock);
  if (thread && AddThread(portClients)) return {};
  return instance.host.Journal().Report(ZOLT_E_THREAD_START);
}

Status Server::Open() {
  const ServerOptions& options = instance.options;
  const Status status = QJListener::Listen(options.port, QJListener::Reach::Everywhere, listener);
  if (status.Failed()) return status == QJ_E_PORT_IN_USE ? ZOLT_E_PORT_IN_USE : QJ_E_PORT_NOT_BOUND;
  // Detects clients whose machines have gone. Accepted sockets inherit this option.
  const bool keepsAlive = !instance.host.NamedValueExists(U"OSENV.QJMPI_NOKEEPALIVE");
  if (keepsAlive) QJSocket(dup(listener->Descriptor())).KeepAlive();
  (void)Attempt([&] { return ClearLeftovers(options.directory), Status(); });
  RETURN_IF_FAILED(keys.Create(instance.host, options.directory, "ZOLT"));
  if (keys.Publish(options.access, Port()).Failed()) return ZOLT_E_DATA_SOURCE;
  for (const ProtectionEntry& right : keys.Entries()) heldKeys.push_back(HoldKey(right.name));
  if (options.parent.port == 0 && CanAllReplaceFiles(options.directory)) {
    instance.host.Journal().Message(StatusLevel::Warning,
                                    U"All users can replace the access keys in " + options.directory +
                                        U", and so use the tables of others. Write: chmod +t " +
                                        FromUtf8(ForShell(ToUtf8(options.directory))));
  }
  instance.protection = keys.Entries();
  instance.port = Port();
  StartLog();
  if (options.parent.port != 0) figures.Set(&RuntimeStatusBlock::rank, options.parent.rank);
  figures.Set(&RuntimeStatusBlock::port, Port());
  figures.Set(&RuntimeStatusBlock::startTime, std::time(nullptr));
  return {};
}

std::vector<Server::Key> Server::Keys() const {
  std::vector<Key> all;
  for (const ProtectionEntry& right : keys.Entries()) all.push_back({right.name, right.key});
  return all;
}

void Server::StartLog() {
  if (instance.options.log.form == ActionLogOptions::Form::None) return;
  log = std::make_unique<ZoltSysLog>(instance, keys.Entries().front().name, Port());
  instance.log = [this](const RequestContext& ccx, Status status) {
    log->Write(ccx, status, ccx.action->name);
  };
}

Status Server::SocketServer() {
  const auto stopped = instance.host.CreateEvent("stopped");
  const std::stop_callback end(instance.end.reading.get_token(), [&] {
    listener->Shutdown();
    stopped->Post();
  });
  while (stopped->Wait(kHousekeeping) == QJ_E_WAIT_TIMEOUT) {
    if (IsExpired()) Stop();
    std::ranges::for_each(heldKeys, KeepYoung);
    RemoveEndedThreads();
    instance.Housekeep();
    MaintainReplicas(instance);
  }
  RemoveNames();
  EndThreads();
  instance.Data<KeyFolder>().Remove();
  return {};
}

// The first step when the server ends: a grid that has lost a process may be killed while requests still wait
// for it.
void Server::RemoveNames() {
  keys.Withdraw();
  instance.Data<LoadedTables>().WithdrawKeys();
  instance.Data<KeyFolder>().Remove();
  figures.Unlink();
  announcement.reset();
}

bool Server::IsExpired() const {
  const ServerOptions& options = instance.options;
  const double now = SteadyTime();
  return instance.role == Role::General && options.lifetime > 0 &&
         now - start > static_cast<double>(options.lifetime) &&
         now - lastClient > static_cast<double>(options.idleTime);
}

Status Server::ServeClients(ClientSource& source) {
  while (std::shared_ptr<QJSocket> client = WaitForClient(source)) {
    // If there is no memory for a client only its connection is closed.
    (void)Attempt([&] {
      const bool hasRoom = ++serving <= mostClients || instance.unauthenticated.DisconnectFirst(),
                 hasSuccessor = HasSuccessor(source);
      if (hasRoom && hasSuccessor) return source.serve(std::move(client)), Status();
      // Silent clients could otherwise take any number of threads.
      const bool mayWait = hasSuccessor && serving <= mostClients + kMostIdle;
      Refuse(instance, std::move(client), mayWait ? mostClients : 0);
      return Status();
    });
    --serving;
    if (++source.idle <= kMostIdle) continue;
    --source.idle;
    return {};
  }
  return {};
}

std::shared_ptr<QJSocket> Server::WaitForClient(ClientSource& source) {
  // Waking the thread whose turn it is takes longer than a small query, and this thread is awake.
  std::shared_ptr<QJSocket> client = &source == &portClients ? AcceptPending(*listener) : nullptr;
  std::unique_lock guard(source.turn, std::defer_lock);
  while (!client && !guard.try_lock_for(kLongWait)) {
    ReleaseMemoryOfThread();
    if (IsUnneeded(source)) return nullptr;
  }
  while (!client && !source.isClosed && !instance.end.reading.stop_requested()) {
    // Ignores all failures: this may be the last thread that waits for clients.
    (void)Attempt([&] {
      client = source.next();
      if (!client) ReleaseMemoryOfThread();
      return Status();
    });
  }
  if (client) {
    lastClient = SteadyTime();
    instance.lastConnection = qjzdttme();
    figures.Set(&RuntimeStatusBlock::lastConnection, std::time(nullptr));
  }
  return client;
}

// If file descriptors run out, disconnects an unauthenticated client. Otherwise silent clients could block
// the server.
std::shared_ptr<QJSocket> Server::AcceptClient() {
  std::shared_ptr<QJSocket> client = listener->Accept(kLongWait);
  if (!client) client = AcceptPending(*listener);
  if (!client && (errno == EMFILE || errno == ENFILE)) (void)instance.unauthenticated.DisconnectFirst();
  return client;
}

void Server::ServeOne(std::shared_ptr<QJSocket> client, bool isLocalClient) {
  const CountedRequest counted(figures);
  Serve(instance, admission, std::move(client), isLocalClient);
}

// Serves clients that the grid has forwarded to this replica.
void Server::ServeForwardedClients() {
  forwardedClients = std::make_unique<ForwardedClients>(instance);
  const auto serve = [this](std::vector<std::byte> received, const ForwardedClients::OnAccepted& onAccepted) {
    const CountedRequest counted(figures);
    return ServeForwarded(instance, admission, std::move(received), onAccepted);
  };
  if (!*forwardedClients) return;  // they connect through the port
  (void)AddClientSource(
      [this] { return forwardedClients->NextChannel(); },
      [this, serve](const std::shared_ptr<QJSocket>& way) { forwardedClients->ServeAll(*way, serve); });
}

bool Server::AddClientSource(NextClient next, ServeClient serve) {
  otherClients.next = std::move(next);
  otherClients.serve = std::move(serve);
  if (!otherClients.serve)
    otherClients.serve = [this](std::shared_ptr<QJSocket> client) { ServeOne(std::move(client), true); };
  const std::lock_guard guard(threadLock);
  return AddThread(otherClients);
}

// Whether a waiting thread may end.
bool Server::IsUnneeded(ClientSource& source) {
  int idle = source.idle;
  while (idle > kFewestIdle) {
    if (source.idle.compare_exchange_weak(idle, idle - 1)) return true;
  }
  return false;
}

// Called when a thread has got a client: makes sure that another thread waits for the next one. Returns false
// if there is none.
bool Server::HasSuccessor(ClientSource& source) {
  if (--source.idle > 0) return true;
  const std::lock_guard guard(threadLock);
  return AddThread(source);
}

bool Server::AddThread(ClientSource& source) {
  if (instance.end.reading.stop_requested()) return false;
  std::list<std::unique_ptr<QJThread>> added(1);  // memory can run out only before the thread runs
  added.front() =
      instance.host.CreateThread("socketThread", [this, &source] { return ServeClients(source); });
  if (!added.front()) return false;
  threads.splice(threads.end(), added);
  ++source.idle;
  return true;
}

void Server::RemoveEndedThreads() {
  const std::lock_guard guard(threadLock);
  threads.remove_if([](const auto& ended) { return ended->Exited().IsPosted(); });
}

void Server::EndThreads() {
  std::list<std::unique_ptr<QJThread>> ending;
  {
    const std::lock_guard guard(threadLock);
    ending.swap(threads);
  }
  const auto end = std::chrono::steady_clock::now() + kLastReplies;
  for (const auto& last : ending) {
    const auto left = std::chrono::ceil<Milliseconds>(end - std::chrono::steady_clock::now());
    if (left <= kNoLimit || last->Exited().Wait(left) == QJ_E_WAIT_TIMEOUT) break;
  }
  if (log) log->Withdraw();
  instance.end.writing.request_stop();
  const Milliseconds limit = instance.end.isUrgent ? kUrgentResort : kLastResort;
  for (const auto& last : ending) {
    if (last->Exited().Wait(limit) == QJ_E_WAIT_TIMEOUT) {
      instance.grid.World().Abort("The server has ended with a request that didn't stop.",
                                  Communicator::Outcome::Success);
    }
  }
}

}  // namespace zolt
