#include "server/serve.h"

#include <chrono>

#include "host/api/interruption.h"
#include "host/api/small_amounts.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/log_table.h"
#include "request/reply.h"
#include "request/request_state.h"
#include "request/signature.h"
#include "request/tables.h"
#include "runtime/text/format.h"
#include "server/captain_command.h"
#include "server/communicator_pool.h"
#include "server/direct_connections.h"
#include "server/fast_path/fast_path.h"
#include "server/fast_path/worker_tasks.h"
#include "server/receive.h"
#include "server/replicas/answer.h"
#include "server/replicas/update.h"

namespace zolt {
namespace {

// How long a client may take to read its reply and close the connection. kNoPatience is for threads that have
// to continue with other requests.
constexpr Milliseconds kClientPatience{29'000};
constexpr Milliseconds kNoPatience{50};

using OnAccepted = std::function<void(ClientLink& client)>;

thread_local RequestContext* served = nullptr;  // the request that this thread is running

// Whether the request counts towards the limit on concurrent requests. Requests that read no table and only
// ask about the server don't.
bool IsCounted(const RequestContext& ccx) {
  const QJPLIM_ACTION& header = ccx.header;
  const Action& action = *ccx.action;
  const bool hasBody = header.whereLength != 0 ||
                       (action.use != TableUse::None && !header.TableName().empty()) ||
                       header.flags & (flag::whereLengthFollows | flag::computedColumns | flag::orderBy);
  return action.admission == Action::Admission::Counted ||
         (action.admission == Action::Admission::FreeWithoutBody && hasBody);
}

// Whether all processes of the server take part.
bool IsForProcesses(const RequestContext& ccx) {
  return ccx.action->admission == Action::Admission::Prompt || IsCounted(ccx);
}

// The names of tables are known in upper case; DirectZolt gives the path of a file instead.
void NormalizeTableName(RequestContext& ccx) {
  if (ccx.header.action == action::directZolt) return;
  const std::size_t length = ccx.header.TableName().size();
  CanonicalizeTableName(std::span(MutableStateOf(ccx).header.tableName, length),
                        ccx.instance.transcoder.Id());
}

// Whether the client itself sends data to every process of a grid. Such a client sends its parameters after
// all processes have joined.
bool SendsToAllProcesses(const RequestContext& ccx) {
  return ccx.instance.role != Role::Soloist && !(ccx.header.flags & flag::readByGeneral);
}

// Whether the request requires a right.
bool IsProtected(const RequestContext& ccx) { return ccx.action->ask || !NeedsNoRight(ccx, ccx.action->use); }

// Reads the parameters and checks the right in this process only. The other processes join when the client is
// authenticated.
Status ReadAndAuthenticate(RequestContext& ccx) {
  const Action& action = *ccx.action;
  RETURN_IF_FAILED(ReceiveWhereAndStuff(ccx));
  RETURN_IF_FAILED(ProveRight(ccx, action.use));
  if (action.prove) RETURN_IF_FAILED(action.prove(ccx));
  return action.ask ? action.ask(ccx) : Status();
}

// Starts the request in the other processes.
Status StartInAllProcesses(RequestContext& ccx, const CaptainCommand& call) {
  const std::vector<std::byte> clientData = ccx.client.TakeRecord();
  std::shared_ptr<Communicator> members;
  if (ccx.instance.role == Role::Soloist) {
    members = ccx.instance.alone->World().Duplicate();
  } else {
    RETURN_IF_FAILED(ccx.instance.Data<CommunicatorPool>().Open(
        call, clientData, [&ccx] { return ccx.answered || CheckClient(ccx).Ok(); }, members));
  }
  ccx.Join(std::move(members));
  ShareGrant(ccx, MutableStateOf(ccx).visible.grant);
  return {};
}

// Applies the memory limit to large allocations of the request's own thread, as the thread pool does during
// scans, and ends the action when its client has gone. If other processes wait for this one the action
// continues, and the failure takes effect when they next agree on a status.
Status RunWithinLimit(RequestContext& ccx) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kEvery{10};  // checking the client takes longer than many steps
  Communicator& grid = ccx.Grid();
  const auto refusal = std::make_shared<Status>();
  grid.onAgreement = [refusal, next = grid.onAgreement](Status mine) {
    KeepFirst(mine, std::exchange(*refusal, Status()));
    return next ? next(mine) : mine;
  };
  Clock::time_point next{};
  const Interruption asked([&, limit = TablesOf(ccx).Limit()](std::size_t bytes) {
    if (ccx.answered || refusal->Failed()) return Status();
    if (const auto now = Clock::now(); grid.Size() == 1 && now >= next) {
      next = now + kEvery;
      RETURN_IF_FAILED(CheckForInterrupt(ccx));
    }
    if (bytes == 0) return Status();
    const Status status = limit.CheckTemporaryMemory(static_cast<double>(bytes));
    if (grid.Size() == 1) return status;
    *refusal = status;
    return Status();
  });
  const Status status = ccx.action->run(ccx);
  *refusal = {};  // the processes have agreed by now
  return status;
}

// Runs in all processes of the request.
Status RunAction(RequestContext& ccx, const OnAccepted& onAccepted = {}) {
  const Action& action = *ccx.action;
  Status readStatus;
  if (ccx.isPreauthenticated) {
    const ClientLink::LocalReads alone(ccx.client);
    if (!ccx.instance.TalksToClients()) readStatus = Attempt([&] { return ReceiveWhereAndStuff(ccx); });
  } else {
    RETURN_IF_FAILED(ConnectCaptains(ccx));
    const ClientLink::DirectExchange parameters(ccx.client);
    RETURN_IF_FAILED(ReceiveWhereAndStuff(ccx));
  }
  ccx.started = std::chrono::steady_clock::now();
  RETURN_IF_FAILED(CheckAccess(ccx, action.use, action.result, readStatus));
  if (onAccepted) {
    onAccepted(ccx.client);
    ccx.client.Write(std::int32_t{0});
  }
  if (!ccx.isPreauthenticated && action.ask) RETURN_IF_FAILED(Agreed(ccx, [&] { return action.ask(ccx); }));
  ccx.hasServerRight = action.ask;
  if (IsProtected(ccx)) ccx.client.SetAuthenticated(TablesOf(ccx).Limit());
  if (action.reply == Action::Reply::FromGeneral && !ccx.instance.TalksToClients())
    ccx.client.SuppressWrites();
  const Status status = RunWithinLimit(ccx);
  UpdateReplicas(ccx);
  return status;
}

Status Run(RequestContext& ccx, Admission& admission, Admission::Place& place, ClientSocket* connection,
           const OnAccepted& onAccepted = {}) {
  RETURN_IF_FAILED(ReceiveHeader(ccx));
  const bool isCounted = IsCounted(ccx);
  const bool isForProcesses = IsForProcesses(ccx);
  if (ccx.header.flags & flag::isSigned) {
    RETURN_IF_FAILED(VerifySignature(ccx, ccx.body.signature, ccx.header.action, ccx.header.TableName(),
                                     MutableStateOf(ccx).visible.grant));
  }
  NormalizeTableName(ccx);
  if (!IsProtected(ccx)) ccx.client.LimitInput();
  const CaptainCommand call{.order = CaptainCommand::kServe, .header = ccx.header};
  ccx.isPreauthenticated = !isForProcesses || !SendsToAllProcesses(ccx);
  SharedTable localTable;
  bool wantsCopy = false;
  std::vector<std::byte> readAhead;
  if (ccx.isPreauthenticated) {
    if (ccx.instance.role == Role::General) ccx.client.Record();
    RETURN_IF_FAILED(ReadAndAuthenticate(ccx));
    if (IsProtected(ccx)) ccx.client.SetAuthenticated(TablesOf(ccx).Limit());
    // In a replica the client isn't connected yet, so `onAccepted` is set and `connection` is null.
    if (!onAccepted) localTable = FindLocalTable(ccx, wantsCopy);
    if (connection && !localTable && !wantsCopy) {
      if (const auto answered = AnswerByReplica(ccx, call.header, *connection, readAhead)) return *answered;
    }
  }
  if (isCounted) {
    place = admission.Enter(ccx);
    if (!place) return ZOLT_E_CLIENT_IO;
    ccx.client.OnClientWait(
        [&admission](bool isSilent) { isSilent ? admission.Suspend() : admission.Resume(); });
  }
  if (wantsCopy) localTable = CopySmallTable(ccx);
  if (localTable) {
    if (const auto answered = AnswerLocally(ccx, localTable, readAhead)) return *answered;
  }
  if (ccx.instance.role == Role::General) {
    RETURN_IF_FAILED(PublishNamedTables(ccx));
    if (isForProcesses) PublishLocalTables(ccx);
  }
  if (isForProcesses) {
    if (ccx.instance.role == Role::General) RETURN_IF_FAILED(ccx.client.AwaitAdmission());
    // A client that has closed its sending side may still wait for a reply, but it can't send data to the
    // processes.
    if (!ccx.isPreauthenticated && ccx.client.HasGivenUp()) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(StartInAllProcesses(ccx, call));
    if (!readAhead.empty()) ccx.client.Replay(std::move(readAhead));
  }
  return RunAction(ccx, onAccepted);
}

ServerHello HelloOf(const InstanceState& instance) {
  ServerHello hello{.representation = instance.representation};
  if (instance.options.log.form != ActionLogOptions::Form::None) hello.serverFlags |= hello.kLogs;
  if (instance.options.log.keep) hello.serverFlags |= hello.kKeepsLog;
  if (instance.options.pinThreads) hello.serverFlags |= hello.kPinsThreads;
  return hello;
}

}  // namespace

Status RunAndReply(RequestContext& ccx, const std::function<Status()>& request) {
  Status status;
  SmallAmounts small;
  const SharedSmallAmounts counted(small);
  served = &ccx;
  try {
    ccx.instance.host.Trap([&] { status = request(); });
  } catch (...) {
    EndGridIfDiverged(ccx.Grid());
    status = CaughtStatus();
  }
  served = nullptr;
  if (ccx.answered) KeepFirst(status, ccx.programLog ? ccx.client.Flush() : ccx.client.Conclude());
  ccx.Grid().Barrier();  // all processes have released their memory before the client reads of a failure
  if (!ccx.answered) status = Attempt([&] { return SendStatus(ccx, status); });
  KeepFirst(status, Attempt([&] { return FinishDebugTempTable(ccx); }));
  KeepFirst(status, ccx.client.Conclude());
  return status;
}

std::uint32_t checkSocketCallback() { return served && !served->answered ? CheckClient(*served).Code() : 0; }

void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket,
           bool isLocalClient) {
  ClientLink client(socket, instance.end);
  client.CountAsUnauthenticated(instance.unauthenticated);
  client.KeepOpen();  // closing it tells the client that all processes have released the request
  ServerHello hello = HelloOf(instance);
  hello.serverFlags |= hello.kServed;
  client.Write(hello);
  ClientSocket connection{*socket};
  {
    Admission::Place place;
    RequestContext ccx(instance, client);
    client.ObserveLimit(TablesOf(ccx).Limit());
    const Status status = RunAndReply(ccx, [&] { return Run(ccx, admission, place, &connection); });
    if (isLocalClient) client.Write(status.Code());
    if (instance.log) instance.log(ccx, status);
  }
  if (connection.isOver) return;
  // The memory of the request is free again, so a slow client doesn't affect other clients.
  client.CountAsUnauthenticated(instance.unauthenticated);
  client.Finish(kClientPatience);
}

Status ServeForwarded(InstanceState& instance, Admission& admission, std::vector<std::byte> received,
                      const OnAccepted& onAccepted) {
  ClientLink client(nullptr, instance.end);
  client.Replay(std::move(received));
  Admission::Place place;
  RequestContext ccx(instance, client);
  client.ObserveLimit(TablesOf(ccx).Limit());
  const Status status = RunAndReply(ccx, [&] { return Run(ccx, admission, place, nullptr, onAccepted); });
  if (instance.log) instance.log(ccx, status);
  return status;
}

void ServeInCaptain(InstanceState& instance, ClientLink& client, const CaptainCommand& call,
                    std::shared_ptr<Communicator> members) {
  RequestContext ccx(instance, client);
  TakeHeader(ccx, call.header);
  ccx.isPreauthenticated = !SendsToAllProcesses(ccx);
  client.ObserveLimit(TablesOf(ccx).Limit());
  client.KeepOpen();
  if (!ccx.isPreauthenticated) client.CountAsUnauthenticated(instance.unauthenticated);
  if (!IsProtected(ccx)) client.LimitInput();  // all processes apply the same limit
  (void)RunAndReply(ccx, [&] {
    ccx.Join(std::move(members));
    ShareGrant(ccx, MutableStateOf(ccx).visible.grant);
    return RunAction(ccx);
  });
  client.Finish(kNoPatience);
}

void ServeInternal(InstanceState& instance, const QJPLIM_ACTION& header) {
  ClientLink noClient(nullptr, instance.end);
  RequestContext ccx(instance, noClient);
  (void)RunAndReply(ccx, [&] {
    TakeHeader(ccx, header);
    ccx.isPreauthenticated = true;
    const CaptainCommand call{.order = CaptainCommand::kServe, .header = header};
    RETURN_IF_FAILED(StartInAllProcesses(ccx, call));
    return RunAction(ccx);
  });
}

void Refuse(InstanceState& instance, std::shared_ptr<QJSocket> socket, int mostClients) {
  constexpr Milliseconds kForHeader{500};
  ClientLink client(std::move(socket), instance.end);
  client.Write(HelloOf(instance));
  RequestContext ccx(instance, client);
  QJPLIM_ACTION header{};
  std::size_t size = 0;
  if (mostClients > 0 && client.WaitForInput(kForHeader))
    (void)client.ReadSome(std::as_writable_bytes(std::span(&header, 1)), size);
  if (size == sizeof header && header.flags2 & flag2::zoltClient) {  // others expect the usual message
    TakeHeader(ccx, header);
    ccx.journal->Message(StatusLevel::Error,
                         qjzFormat("All %lld connections of the server are in use. Try again later, or start "
                                   "zoltserver with more --connections and a higher limit of open files "
                                   "(ulimit -n).",
                                   {mostClients}));
  }
  WriteErrorMessage(ccx, ZOLT_E_THREAD_START);
  SendRCAndMessages(ccx, ZOLT_E_THREAD_START);
  client.Finish(kNoPatience);
}

}  // namespace zolt
