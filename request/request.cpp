#include "request/request.h"

#include <algorithm>
#include <thread>

#include "host/api/interruption.h"
#include "request/action.h"
#include "request/flags_of.h"
#include "request/forced_failure.h"
#include "request/program_log.h"
#include "request/reply.h"
#include "request/request_state.h"
#include "request/scarce_memory.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "tables/active_requests.h"
#include "tables/table.h"
#include "threads/pool.h"

namespace zolt {
namespace {

constexpr std::int32_t kKeepAlive = 0x0F0F0F0F;

// Worker processes on the same machine share its processors, as each has a part of the work. A process with
// most of the rows gets most of the processors. The General needs few threads while the others work, and all
// for requests that it answers alone. Processes that bind their threads would choose the same processors.
std::size_t ThreadCount(const InstanceState& instance, const TableFile* file) {
  if (instance.options.threads > 0) return static_cast<std::size_t>(instance.options.threads);
  const std::size_t processors = std::max(std::thread::hardware_concurrency(), 1u);
  if (instance.role != Role::Captain || instance.options.pinThreads) return processors;
  const std::span workers = std::span(instance.hosts).first(instance.hosts.size() - 1);
  const std::string& own = workers[static_cast<std::size_t>(instance.grid.World().Rank())];
  const auto sharing = static_cast<std::size_t>(std::ranges::count(workers, own));
  const std::size_t share = (processors + sharing - 1) / sharing;
  if (!file || file->globalRows == 0) return share;
  return std::max(share, processors * static_cast<std::size_t>(file->LocalRows()) /
                             static_cast<std::size_t>(file->globalRows));
}

// Concurrent small queries divide the threads among them: more threads would wake up for only microseconds of
// work. A larger request gets all threads, as the small ones soon end.
std::size_t ThreadCount(RequestContext& ccx) {
  constexpr std::size_t kSmall = std::size_t{64} << 20;  // bytes of rows: some milliseconds of work
  const TableFile* const file = ccx.visible.file.get();
  const std::size_t all = ThreadCount(ccx.instance, file);
  const std::size_t others = activeRequests.requests;
  const bool isSmall = file && ccx.action->effort == Action::Effort::Little &&
                       static_cast<std::size_t>(file->LocalRows()) * file->RowLength() < kSmall;
  return isSmall ? std::max(all / (others + 1), std::size_t{1}) : all;
}

// Sends the error message from the process that failed, which alone knows the details, to the process that
// talks to the client. Collective.
void PassOnMessage(RequestContext& ccx, Status mine, Status agreed) {
  Communicator& grid = ccx.Grid();
  const std::vector<JournalLine> lines = mine == agreed ? ccx.journal->Lines() : std::vector<JournalLine>();
  const int general = grid.Size() - 1;
  const auto distance = static_cast<int>(grid.Minimum(lines.empty() ? grid.Size() : general - grid.Rank()));
  // Counted from the General. No process has a message, or the General has it already.
  if (distance == grid.Size() || distance == 0) return;
  Text message = lines.empty() ? Text() : lines.front().text;
  BroadcastWhole(grid, general - distance, message);
  if (grid.Rank() == general) ccx.journal->Message(StatusLevel::Error, message);
}

}  // namespace

void ZoltLogRecord::Begin(const QJPLIM_ACTION& asReceived) {
  header = std::make_shared<const QJPLIM_ACTION>(asReceived);
  start = std::chrono::steady_clock::now();
}

RequestContext::RequestContext(InstanceState& process, ClientLink& itsClient)
    : connection(process),
      state(std::make_unique<RequestState>()),
      instance(process),
      client(itsClient),
      id(connection.id),
      journal(process.host.CreateJournal("plimJnl")),
      action(state->action),
      header(state->header),
      body(state->body),
      visible(state->visible),
      grid(process.alone->World().Duplicate()) {}

// All processes release the table together, while they can still communicate.
RequestContext::~RequestContext() {
  changeLock.reset();
  if (threads) activeRequests.Remove(threads->Size());
}

ThreadPool& RequestContext::Threads() {
  client.StopReading();
  if (!threads) {
    threads = std::make_unique<ThreadPool>(
        instance.threads, ThreadCount(*this), [this] { return CheckForInterrupt(*this); },
        [memory = std::make_shared<ScarceMemory>(instance, TablesOf(*this).Limit())](std::size_t bytes) {
          return memory->Check(bytes);
        });
    activeRequests.Add(threads->Size());
  }
  return *threads;
}

void RequestContext::Join(std::shared_ptr<Communicator> members) {
  grid = std::move(members);
  ForceFailure(instance.host, *grid);
  client.Share(*grid);
}

bool IsByGroup(const RequestContext& ccx) {
  return ccx.header.groupLength != 0 || IsByPartition(ccx) ||
         (ccx.body.groups && !ccx.body.groups->tableName.empty());
}

bool IsByPartition(const RequestContext& ccx) {
  return ccx.header.flags & flag::byPartition || ccx.header.flags2 & flag2::partitionKey;
}

Status RefuseGroups(const RequestContext& ccx) {
  const bool namesTable = ccx.body.groups && !ccx.body.groups->tableName.empty();
  if (ccx.header.groupLength == 0 && !namesTable) return {};
  ccx.journal->Message(StatusLevel::Error, U"This action can't be applied by group.");
  return ZOLT_E_INVALID_OPTION;
}

bool KeepsMissing(const RequestContext& ccx) { return ccx.header.flags & flag::keepMissing; }

std::uint32_t Flags(const RequestContext& ccx) { return ccx.header.flags; }
std::uint32_t Flags2(const RequestContext& ccx) { return ccx.header.flags2; }

int ClientLevel(const RequestContext& ccx) { return ccx.header.Level(); }

bool IsOurClient(const RequestContext& ccx) { return ccx.header.flags2 & flag2::zoltClient; }

void MarkTablesUsed(const RequestContext& ccx) {
  const double now = SteadyTime();
  if (ccx.visible.table) ccx.visible.table->identity->lastUsed = now;
  for (const VisibleTable& further : ccx.furtherTables) further.table->identity->lastUsed = now;
}

Status CheckForInterrupt(const RequestContext& ccx) {
  MarkTablesUsed(ccx);
  const std::chrono::seconds limit(ccx.header.timeLimit);
  if (limit.count() > 0 && std::chrono::steady_clock::now() - ccx.started > limit) return ZOLT_E_TIMEOUT;
  return CheckClient(ccx);
}

Status CheckClient(const RequestContext& ccx) {
  const bool isWatched = !(ccx.header.flags2 & flag2::probeClient);
  if (isWatched) return ccx.client.HasGivenUp() ? ZOLT_E_CLIENT_IO : Status();
  return ccx.client.IsAbandoned() ? ZOLT_E_CLIENT_IO : Status();  // no request outlives the server
}

Status Supervise(RequestContext& ccx, const std::function<Status()>& step) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kEvery{1};  // checking the client takes longer than many steps
  const MemoryLimit limit = TablesOf(ccx).Limit();
  Clock::time_point next{};
  const Interruption interruption([&](std::size_t bytes) {
    if (const auto now = Clock::now(); now >= next) {
      next = now + kEvery;
      RETURN_IF_FAILED(CheckForInterrupt(ccx));
    }
    return limit.CheckTemporaryMemory(static_cast<double>(bytes));
  });
  return Attempt(step);
}

Status checkSocketConnection(RequestContext& ccx) {
  ccx.client.StopReading();
  Status mine = CheckClient(ccx);
  // Once the reply has begun the client would take the word for a result.
  const bool canProbe = ccx.instance.role == Role::General && !ccx.answered;
  if (canProbe && ccx.header.flags2 & flag2::probeClient) {
    ccx.client.Write(kKeepAlive);
    KeepFirst(mine, ccx.client.Flush());
  }
  return ReconcileStatus(ccx, mine);
}

Status ReconcileStatus(RequestContext& ccx, Status mine) {
  return ReportAgreed(ccx, mine, ReconcileStatus(ccx.Grid(), mine));
}

Status ReportAgreed(RequestContext& ccx, Status mine, Status agreed) {
  if (agreed.Ok() || agreed == QJ_E_OTHER_PROCESS_FAILED) return agreed;
  // The other processes don't know the details.
  if (mine == agreed && agreed == ZOLT_E_MEMORY_LIMIT) WriteErrorMessage(ccx, mine);
  if (ccx.Grid().Size() > 1) PassOnMessage(ccx, mine, agreed);
  const bool isRemote = agreed != mine && !ccx.journal->HasMessages();
  if (isRemote && !NeedsArguments(agreed) && ccx.instance.TalksToClients()) {
    return ccx.journal->Report(StatusLevel::Error, agreed);
  }
  return agreed;
}

}  // namespace zolt
