// One request, from its header to its answer. Every function that takes part in it gets it as `ccx`.
//
// Only the reading of an action looks at the header and the body. Engines get parameters and a Work, the
// table that they work on, and so they run on tables that no request names as well:
//
//   const Work ratings = WholeTable(made.table);  // or BindNamedTable, for one that the client has a right
//   to GroupBy users; RETURN_IF_FAILED(Agreed(ccx, [&] { return users.AddTexts(ccx, ratings, user); }));
//   Groups<PartPerGroup<RowCount>> found;
//   RETURN_IF_FAILED(ScanGroups(ccx, ratings, users, PartPerGroup<RowCount>(), found, GroupsAt::General));
//
// The short forms without a Work are for actions: they mean the table of the request.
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
#include "host/api/where.h"
#include "request/client_link.h"
#include "request/instance.h"
#include "request/log_record.h"
#include "runtime/process/agree.h"
#include "runtime/text/strings.h"

namespace zolt {

class ProgramLog;
class TableFile;
class WorkerPool;
struct Action;
struct ComputedColumns;
struct HeldTable;
struct RequestBody;
struct RequestTerms;
struct ServerTable;

// What a signed request may use of a table. Without names of columns all of them.
struct Grant {
  Text rowFilter;
  NameSet columns;
};

// A table to work on, with what the request may and wants to see of it. Engines get one, so that they run on
// any table: that of the header, a further one, or one that the request has made (see WholeTable).
struct Work {
  Text where;  // as the client wrote it
  // Which rows the request may and wants to see; null: all.
  std::shared_ptr<const WhereClause> clause;
  std::shared_ptr<const ServerTable> table;
  std::shared_ptr<TableFile> file;                  // of the table, or the rows of one of its partitions
  std::string partitionKey{};                       // of that one
  std::shared_ptr<const Grant> grant;               // none: the whole table
  std::shared_ptr<const ComputedColumns> computed;  // none: the request sees the columns of its table
  // Whether the request has asked about a column that the table works out: nobody else needs its values.
  // Null: it may need them at any time.
  std::shared_ptr<std::atomic<bool>> wantsComputed{};
};

class RequestContext {
  const std::unique_ptr<RequestTerms> terms;  // before those who show them

 public:
  RequestContext(InstanceState& instance, ClientLink& client);
  ~RequestContext();

  // The processes that take part; the request is alone until it has told the others.
  Communicator& Grid() { return *grid; }
  void Join(std::shared_ptr<Communicator> members);

  // The threads of the request. Their passes end when the client gives up or the request's time is over.
  WorkerPool& Workers();

  InstanceState& instance;
  ClientLink& client;
  const std::int64_t id;                     // counts the connections of the server
  const std::unique_ptr<QJJournal> journal;  // its first message is the one that the client sees
  bool answered = false;                     // the client has its status, or an answer that has none
  bool explainsFailure = true;               // or the client reads no more than its status
  // The client has said what it wants and proved its right before the other processes came.
  bool isHeard = false;
  bool hasServerRight = false;  // and that was a right to the server

  // They stay as they are from the moment when the action begins: see request/terms.h.
  const Action* const& action;  // of request/action.h
  const QJPLIM_ACTION& header;  // of request/wire.h
  const RequestBody& body;      // of request/body.h
  const Work& work;
  std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();  // its time limit counts
  std::vector<Work> furtherTables;         // in the order in which the client names them
  std::vector<SharedRights> sources;       // to what the request has read; see request/table_keys.h
  std::unique_ptr<ProgramLog> programLog;  // when the client wants to read it
  std::unique_ptr<HeldTable> changing;     // when the request changes its table
  ZoltLogRecord logRecord;

 private:
  friend RequestTerms& TermsOf(RequestContext& ccx);

  std::shared_ptr<Communicator> grid;
  std::unique_ptr<WorkerPool> workers;
};

// What many actions want to know of the header, so that they needn't read it themselves.
// Whether the client asks about groups of rows: by columns, by partitions, or those that a table lists.
bool IsByGroup(const RequestContext& ccx);
// Whether these are partitions, or a single one.
bool IsByPartition(const RequestContext& ccx);
// Whether missing values form groups and levels.
bool KeepsMissing(const RequestContext& ccx);
// Older clients have lower levels and know older records.
int ClientLevel(const RequestContext& ccx);

// The tables of the request aren't idle now.
void NoteUse(const RequestContext& ccx);

// Why the request should end before it is done, if it should.
Status CheckPatience(const RequestContext& ccx);
// Whether the client still waits, without a look at the time. Some clients don't want to be watched.
Status CheckClient(const RequestContext& ccx);
// The same between two steps of an action, with one outcome for all processes. On a grid the clients that
// don't want to be watched get a word instead. Collective.
Status checkSocketConnection(RequestContext& ccx);

// Runs a step that may take long, such as a compiler. It ends before the time when the request should end or
// there is no memory for it.
Status Supervise(RequestContext& ccx, const std::function<Status()>& step);

// As for a communicator. A failure that came from another process is journaled where the client is answered.
Status ReconcileStatus(RequestContext& ccx, Status mine);
// The second half of it, for whoever has found out by himself what all agree on.
Status TellAgreed(RequestContext& ccx, Status mine, Status agreed);

template <typename Step>
Status Agreed(RequestContext& ccx, Step&& step) {
  return ReconcileStatus(ccx, AttemptTogether(ccx.Grid(), std::forward<Step>(step)));
}

// Runs a step where the client is talked to, for what only that process has. It goes on at once, and the
// others get its outcome.
template <typename Step>
Status AtGeneral(RequestContext& ccx, Step&& step) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  Status mine;
  if (grid.Rank() == general) mine = AttemptTogether(grid, std::forward<Step>(step));
  return TellAgreed(ccx, mine, PassOn(grid, general, mine, {}));
}

}  // namespace zolt
