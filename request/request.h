// State of one request, from its header to its reply: the parameter `ccx` of all functions that take part in
// it.
//
// Engines don't look at the header and the body. They get parameters and a VisibleTable, the table that they
// read, so they also run on tables that no request names:
//
//   const VisibleTable ratings = WholeTable(made.table);  // or BindNamedTable, which checks the right
//   GroupBy users;
//   RETURN_IF_FAILED(Agreed(ccx, [&] { return users.AddTexts(ccx, ratings, user); }));
//   Groups<StatePerGroup<RowCount>> found;
//   RETURN_IF_FAILED(ScanGroups(ccx, ratings, users, StatePerGroup<RowCount>(), found, GroupsAt::General));
//
// Overloads without a VisibleTable are for actions and use the table of the request.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/api/grid.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "request/client_link.h"
#include "request/instance.h"
#include "request/log_record.h"
#include "row_language/where.h"
#include "runtime/process/agree.h"
#include "runtime/text/strings.h"

namespace zolt {

class ProgramLog;
class TableFile;
class ThreadPool;
struct Action;
struct ComputedColumns;
struct TableChangeLock;
struct RequestBody;
struct RequestState;
struct ServerTable;

// The part of a table that a signed request may use. An empty set of columns means all columns.
struct Grant {
  Text rowFilter;
  NameSet columns;
};

// A table with the rows and columns that a request may and wants to see. Engines get it as a parameter, so
// they run on any table: that of the header, a further one, or one that the request has made (see
// WholeTable).
struct VisibleTable {
  Text where;  // the WHERE clause as the client wrote it
  // Selects the rows that the request may and wants to see; null: all.
  std::shared_ptr<const WhereClause> clause;
  std::shared_ptr<const ServerTable> table;
  std::shared_ptr<TableFile> file;                  // rows of the table, or of one of its partitions
  std::string partitionKey{};                       // of that partition
  std::shared_ptr<const Grant> grant;               // null: the whole table
  std::shared_ptr<const ComputedColumns> computed;  // null: only the table's own columns
  // Set once the request refers to a computed column of the table; otherwise the values of these columns
  // aren't needed. Null: the request may need them at any time.
  std::shared_ptr<std::atomic<bool>> needsComputedColumns{};
};

// One request as its action sees it.
class RequestContext {
  // Counts the connection until the request has freed its memory.
  struct Connection {
    explicit Connection(InstanceState& process) : instance(process), id(++instance.connections) {}
    ~Connection() { instance.EndConnection(); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    InstanceState& instance;
    const std::int64_t id;
  };
  const Connection connection;                // declared first
  const std::unique_ptr<RequestState> state;  // declared before the references to it

 public:
  RequestContext(InstanceState& instance, ClientLink& client);
  ~RequestContext();

  // The processes that take part: only this one until Join has been called.
  Communicator& Grid() { return *grid; }
  void Join(std::shared_ptr<Communicator> members);

  // The threads of the request. Their scans stop when the client gives up or the time limit of the request is
  // over.
  ThreadPool& Threads();

  InstanceState& instance;
  ClientLink& client;
  const std::int64_t id;                     // number of the connection, counted by the server
  const std::unique_ptr<QJJournal> journal;  // its first message is sent to the client
  bool answered = false;                     // the client has its status, or a result that has none
  bool explainsFailure = true;               // false if the client reads only the status
  // The client has sent its parameters and proved its right before the other processes joined.
  bool isPreauthenticated = false;
  bool hasServerRight = false;  // the right was one to the server, not to a table

  // Constant from the moment when the action begins: see request/request_state.h.
  const Action* const& action;  // of request/action.h
  const QJPLIM_ACTION& header;  // of request/wire.h
  const RequestBody& body;      // of request/body.h
  const VisibleTable& visible;
  std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();  // for the time limit
  std::vector<VisibleTable> furtherTables;  // in the order in which the client names them
  // Keys to everything that the request has read; see request/source_keys.h.
  std::vector<SharedPublishedKeys> sources;
  std::unique_ptr<ProgramLog> programLog;       // null unless the client wants to read it
  std::unique_ptr<TableChangeLock> changeLock;  // exclusive access, while the request changes its table
  ZoltLogRecord logRecord;

 private:
  friend RequestState& MutableStateOf(RequestContext& ccx);

  std::shared_ptr<Communicator> grid;
  std::unique_ptr<ThreadPool> threads;
};

// Properties of the header, for actions that don't read it themselves.
// Whether the client asks for groups of rows: by columns, by partitions, or as listed in a table.
bool IsByGroup(const RequestContext& ccx);
// Whether the request works on partitions, or on a single one.
bool IsByPartition(const RequestContext& ccx);
// Whether missing values form groups and levels.
bool KeepsMissing(const RequestContext& ccx);
// Protocol level of the client. Older clients have lower levels and know older records.
int ClientLevel(const RequestContext& ccx);
// Whether the client uses client/: it gets replies that other clients don't expect.
bool IsOurClient(const RequestContext& ccx);

// Records that the tables of the request are in use, not idle.
void MarkTablesUsed(const RequestContext& ccx);

// Fails when the request should end early: the client has given up, or the time limit is over.
Status CheckForInterrupt(const RequestContext& ccx);
// Fails when the client has given up. With flag2::probeClient only the end of the server counts.
Status CheckClient(const RequestContext& ccx);
// Checks the client between two steps of an action, with the same outcome in all processes. On a grid,
// clients that set flag2::probeClient are sent a keep-alive word instead. Collective.
Status checkSocketConnection(RequestContext& ccx);

// Runs a step that may take long, such as a compiler. The step is interrupted when the request should end or
// the memory limit is reached.
Status Supervise(RequestContext& ccx, const std::function<Status()>& step);

// Like ReconcileStatus for a communicator. If another process has failed, its message is also journaled in
// the process that replies to the client.
Status ReconcileStatus(RequestContext& ccx, Status mine);
// The second half of ReconcileStatus, for callers that have found the common status themselves.
Status ReportAgreed(RequestContext& ccx, Status mine, Status agreed);

template <typename Step>
Status Agreed(RequestContext& ccx, Step&& step) {
  return ReconcileStatus(ccx, AttemptCollective(ccx.Grid(), std::forward<Step>(step)));
}

// Runs a step only in the General, which continues at once. The other processes receive its status.
template <typename Step>
Status AtGeneral(RequestContext& ccx, Step&& step) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  Status mine;
  if (grid.Rank() == general) mine = AttemptCollective(grid, std::forward<Step>(step));
  return ReportAgreed(ccx, mine, BroadcastResult(grid, general, mine, {}));
}

}  // namespace zolt
