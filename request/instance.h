// State of the server process, which outlives all requests: its role, options and limits, and the data that
// actions store between requests.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <typeindex>
#include <utility>
#include <vector>

#include "host/api/grid.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/api/server.h"
#include "request/client_link.h"
#include "request/records.h"
#include "runtime/process/keys.h"
#include "threads/thread_cache.h"

namespace zolt {

enum class Role {
  Soloist = 1,  // a server with a single process
  Captain = 2,  // a worker process of a grid
  General = 3,  // the coordinator of a grid, which talks to the clients
};

class InstanceState;
class LocalTableStore;
class RequestContext;

// Base class of data that actions store in the process between requests, such as the loaded tables.
class InstanceData {
 public:
  virtual ~InstanceData() = default;
  virtual void Housekeep() {}  // called every few seconds, concurrently with requests
};

class InstanceState {
 public:
  // Rights to the server as a whole.
  enum Right { kForecastWithoutTable, kAddTables, kAdministration };

  InstanceState(QJHandle& host, QJGrid& grid, Role role, const ServerOptions& options);
  ~InstanceState();

  bool TalksToClients() const { return role != Role::Captain; }

  // Returns the only object of a InstanceData class. It is created by the first call, with the instance as
  // argument, and destroyed before all objects that it has used in its constructor.
  template <typename State>
  State& Data();
  void Housekeep();
  void EndConnection();  // after the request has freed its memory
  void ReleaseUnused();  // releases threads and memory that only a burst of requests has needed

  QJHandle& host;
  QJGrid& grid;
  const Role role;
  const ServerOptions options;
  const Transcoder& transcoder;         // for names of tables and other 8-bit texts
  const Locale locale;                  // for requests without a locale
  std::vector<std::string> hosts;       // host names of all processes, set before the server starts
  std::uint16_t port = 0;               // the public port, set before the server starts
  const std::unique_ptr<QJGrid> alone;  // a grid of this process only
  const RepresentationDescriptor representation;
  ThreadCache threads;                        // for all requests
  std::array<ProtectionEntry, 3> protection;  // the keys of these rights; set before the server starts
  ShutdownSignals end;
  UnauthenticatedClients unauthenticated;
  // Runs an internal request of the server in all processes. Set before the server starts.
  std::function<void(const QJPLIM_ACTION& header)> request;
  // On a grid: fetches the rows of a table that only a read replica has. Collective.
  std::function<Status(RequestContext& ccx, std::string_view name)> fetchFromReplica;
  LocalTableStore* localTables = nullptr;  // of the General of a grid; set before the server starts
  // In a read replica: asks the grid for the name of a new temporary table, which is derived from the
  // request's table, so that clients find it through the grid. Set before the server starts, like
  // `fetchFromReplica`.
  std::function<Status(const RequestContext& ccx, std::string& name)> requestTemporaryName;
  // Called after the reply to each request; empty if there is no request log.
  std::function<void(const RequestContext& ccx, Status status)> log;

  // Settings that clients can change while the server runs.
  std::atomic<int> maxConcurrent;
  std::atomic<bool> showTemporaryNames = false;
  std::atomic<double> memoryPercent;
  std::atomic<double> streamPercent;  // while clients receive rows from every process
  std::atomic<double> virtualBytes;

  std::atomic<std::int64_t> connections = 0;
  std::atomic<std::int64_t> ended = 0;  // number of connections that have ended
  const double startTime;
  const std::string startText;  // the same as text
  std::atomic<double> lastTableChange;
  std::atomic<double> lastConnection;

 private:
  std::int64_t connectionChanges = 0;  // connections + ended at the last Housekeep
  bool wasQuiet = true;
  std::recursive_mutex storedDataLock;
  std::vector<std::pair<std::type_index, std::unique_ptr<InstanceData>>> storedData;
};

template <typename State>
State& InstanceState::Data() {
  const std::lock_guard guard(storedDataLock);
  for (const auto& [type, state] : storedData) {
    if (type == typeid(State)) return static_cast<State&>(*state);
  }
  auto made = std::make_unique<State>(*this);
  State& state = *made;
  storedData.emplace_back(typeid(State), std::move(made));
  return state;
}

}  // namespace zolt
