// The server process as its requests know it: what it is, how it is set, and what actions keep in it between
// requests. It outlives every request.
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
#include "workers/thread_cache.h"

namespace zolt {

enum class Role {
  Soloist = 1,  // a server of one process
  Captain = 2,  // works on its share of the rows
  General = 3,  // talks to the clients of a grid
};

class InstanceState;
class RequestContext;

// What an action family keeps between requests, such as the loaded tables.
class KeptState {
 public:
  virtual ~KeptState() = default;
  virtual void Housekeep() {}  // every few seconds, beside the requests
};

class InstanceState {
 public:
  // Indexes of `protection`.
  enum Right { kForecastWithoutTable, kAddTables, kAdministration };

  InstanceState(QJHandle& host, QJGrid& grid, Role role, const ServerOptions& options);
  ~InstanceState();

  bool TalksToClients() const { return role != Role::Captain; }

  // Made at its first use with the instance as its argument. What it uses itself outlives it.
  template <typename State>
  State& Kept();
  void Housekeep();
  void GiveBack();  // threads and memory that a burst of requests has needed

  QJHandle& host;
  QJGrid& grid;
  const Role role;
  const ServerOptions options;
  const Transcoder& transcoder;    // of the names of tables and other 8-bit texts
  const Locale locale;             // of requests that bring none
  std::vector<std::string> hosts;  // names of the machines of all processes, set before the server starts
  std::uint16_t port = 0;          // that clients know, set before the server starts
  const std::unique_ptr<QJGrid> alone;  // for what this process does without the others
  const RepresentationDescriptor representation;
  ThreadCache threads;                        // for the workers of all requests
  std::array<ProtectionEntry, 3> protection;  // set before the server starts, like the log
  EndOfService end;
  Strangers strangers;
  // Runs a request of the server's own, in all processes. Set before the server starts.
  std::function<void(const QJPLIM_ACTION& header)> request;
  // In a grid: brings the rows of a table back that only a small server beside it has. Collective.
  std::function<Status(RequestContext& ccx, std::string_view name)> bringBack;
  // In such a server: asks the grid for the name of a new temporary table, made of the rows of the request's,
  // so that clients find it there. Set before the server starts, like the one above.
  std::function<Status(const RequestContext& ccx, std::string& name)> nameTemporary;
  // Told of every request once it has been answered; empty when there is no action log.
  std::function<void(const RequestContext& ccx, Status status)> log;

  // What clients may set while the server runs.
  std::atomic<int> maxConcurrent;
  std::atomic<bool> showTemporaryNames = false;
  std::atomic<double> memoryPercent;
  std::atomic<double> streamPercent;  // while clients take rows from every process
  std::atomic<double> virtualBytes;

  std::atomic<std::int64_t> connections = 0;
  std::atomic<std::int64_t> ended = 0;  // of these
  const double startTime;
  const std::string startText;  // the same for people
  std::atomic<double> lastTableChange;
  std::atomic<double> lastConnection;

 private:
  std::int64_t comingsAndGoings = 0;  // of clients, at the last look
  bool wasQuiet = true;
  std::recursive_mutex keptLock;
  std::vector<std::pair<std::type_index, std::unique_ptr<KeptState>>> kept;
};

template <typename State>
State& InstanceState::Kept() {
  const std::lock_guard guard(keptLock);
  for (const auto& [type, state] : kept) {
    if (type == typeid(State)) return static_cast<State&>(*state);
  }
  auto made = std::make_unique<State>(*this);
  State& state = *made;
  kept.emplace_back(typeid(State), std::move(made));
  return state;
}

}  // namespace zolt
