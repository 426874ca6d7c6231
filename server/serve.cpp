#include "server/serve.h"

#include <chrono>

#include "host/api/interruption.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/log_table.h"
#include "request/reply.h"
#include "request/signature.h"
#include "request/tables.h"
#include "request/terms.h"
#include "server/at_hand.h"
#include "server/call.h"
#include "server/children/answer.h"
#include "server/children/share.h"
#include "server/direct_connections.h"
#include "server/errands.h"
#include "server/lines.h"
#include "server/receive.h"

namespace zolt {
namespace {

// How long a client may take to read its reply and close. The accepting thread can't wait for anybody.
constexpr Milliseconds kClientPatience{29'000};
constexpr Milliseconds kNoPatience{50};

using Welcome = std::function<void(ClientLink& client)>;

thread_local RequestContext* served = nullptr;  // by this thread

// Requests that bring nothing to work on and only ask about the server needn't wait for the others.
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
  SettleTableName(std::span(TermsOf(ccx).header.tableName, length), ccx.instance.transcoder.Id());
}

// Some clients feed every worker of a grid themselves: they say what they want when all processes are there.
bool FeedsWorkers(const RequestContext& ccx) {
  return ccx.instance.role != Role::Soloist && !(ccx.header.flags & flag::readByGeneral);
}

// Whether nobody comes so far who hasn't proved a right.
bool IsProtected(const RequestContext& ccx) { return ccx.action->ask || !IsForAll(ccx, ccx.action->use); }

// What a stranger says keeps only this process busy: the others hear of it when it has proved its right.
Status HearOut(RequestContext& ccx) {
  const Action& action = *ccx.action;
  RETURN_IF_FAILED(ReceiveWhereAndStuff(ccx));
  RETURN_IF_FAILED(ProveRight(ccx, action.use));
  if (action.prove) RETURN_IF_FAILED(action.prove(ccx));
  return action.ask ? action.ask(ccx) : Status();
}

Status Gather(RequestContext& ccx, const Call& call) {
  const std::vector<std::byte> heard = ccx.client.TakeRecord();
  std::shared_ptr<Communicator> members;
  if (ccx.instance.role == Role::Soloist) {
    members = ccx.instance.alone->World().Duplicate();
  } else {
    RETURN_IF_FAILED(ccx.instance.Kept<Lines>().Open(
        call, heard, [&ccx] { return ccx.answered || CheckClient(ccx).Ok(); }, members));
  }
  ccx.Join(std::move(members));
  ShareGrant(ccx, TermsOf(ccx).work.grant);
  return {};
}

// What takes much on the request's own thread asks for it, as workers do in their passes, and ends when its
// client has gone. Where others wait for this process it goes on, and they hear of it when they agree on the
// next step.
Status RunWithinLimit(RequestContext& ccx) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kEvery{10};  // a look at the client takes longer than many steps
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
      RETURN_IF_FAILED(CheckPatience(ccx));
    }
    if (bytes == 0) return Status();
    const Status status = limit.CheckForWork(static_cast<double>(bytes));
    if (grid.Size() == 1) return status;
    *refusal = status;
    return Status();
  });
  const Status status = ccx.action->run(ccx);
  *refusal = {};  // all have agreed by now
  return status;
}

// The same in all processes of the request.
Status RunAction(RequestContext& ccx, const Welcome& welcome = {}) {
  const Action& action = *ccx.action;
  Status heard;
  if (ccx.isHeard) {
    const ClientLink::Alone alone(ccx.client);
    if (!ccx.instance.TalksToClients()) heard = Attempt([&] { return ReceiveWhereAndStuff(ccx); });
  } else {
    RETURN_IF_FAILED(ConnectWorkers(ccx));
    RETURN_IF_FAILED(ReceiveWhereAndStuff(ccx));
  }
  ccx.started = std::chrono::steady_clock::now();
  RETURN_IF_FAILED(CheckAccess(ccx, action.use, action.result, heard));
  if (welcome) {
    welcome(ccx.client);
    ccx.client.Write(std::int32_t{0});
  }
  if (!ccx.isHeard && action.ask) RETURN_IF_FAILED(Agreed(ccx, [&] { return action.ask(ccx); }));
  ccx.hasServerRight = action.ask;
  if (IsProtected(ccx)) ccx.client.Trust(TablesOf(ccx).Limit());
  if (action.reply == Action::Reply::FromGeneral && !ccx.instance.TalksToClients()) ccx.client.BeSilent();
  const Status status = RunWithinLimit(ccx);
  ShareTables(ccx);
  return status;
}

Status Run(RequestContext& ccx, Admission& admission, Admission::Place& place, OwnConnection* connection,
           const Welcome& welcome = {}) {
  RETURN_IF_FAILED(ReceiveHeader(ccx));
  const bool isCounted = IsCounted(ccx);
  const bool isForProcesses = IsForProcesses(ccx);
  if (ccx.header.flags & flag::isSigned) {
    RETURN_IF_FAILED(VerifySignature(ccx, ccx.body.signature, ccx.header.action, ccx.header.TableName(),
                                     TermsOf(ccx).work.grant));
  }
  NormalizeTableName(ccx);
  if (!IsProtected(ccx)) ccx.client.ExpectLittle();
  const Call call{.order = Call::kServe, .header = ccx.header};
  ccx.isHeard = !isForProcesses || !FeedsWorkers(ccx);
  SharedTable atHand;
  bool wantsCopy = false;
  std::vector<std::byte> readAhead;
  if (ccx.isHeard) {
    if (ccx.instance.role == Role::General) ccx.client.Record();
    RETURN_IF_FAILED(HearOut(ccx));
    if (IsProtected(ccx)) ccx.client.Trust(TablesOf(ccx).Limit());
    if (!welcome) atHand = FindAtHand(ccx, wantsCopy);  // a visitor isn't here yet
    if (connection && !atHand && !wantsCopy) {          // a visitor is with a child already
      if (const auto answered = AnswerByChild(ccx, call.header, *connection, readAhead)) return *answered;
    }
  }
  if (isCounted) {
    place = admission.Enter(ccx);
    if (!place) return ZOLT_E_CLIENT_IO;
    ccx.client.OnSilence([&admission](bool isSilent) { isSilent ? admission.Lend() : admission.TakeBack(); });
  }
  if (wantsCopy) atHand = BringToHand(ccx);
  if (atHand) {
    if (const auto answered = AnswerAlone(ccx, atHand, readAhead)) return *answered;
  }
  if (ccx.instance.role == Role::General) {
    RETURN_IF_FAILED(HandOverNamedTables(ccx));
    if (isForProcesses) HandOverTables(ccx);
  }
  if (isForProcesses) {
    if (ccx.instance.role == Role::General) RETURN_IF_FAILED(ccx.client.WaitForVisit());
    // Who has nothing more to say may still want the answer, but not feed anybody.
    if (!ccx.isHeard && ccx.client.HasGivenUp()) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(Gather(ccx, call));
    if (!readAhead.empty()) ccx.client.Repeat(std::move(readAhead));
  }
  return RunAction(ccx, welcome);
}

ServerHello HelloOf(const InstanceState& instance) {
  ServerHello hello{.representation = instance.representation};
  if (instance.options.log.form != ActionLogOptions::Form::None) hello.serverFlags |= hello.kLogs;
  if (instance.options.log.keep) hello.serverFlags |= hello.kKeepsLog;
  if (instance.options.pinThreads) hello.serverFlags |= hello.kPinsThreads;
  return hello;
}

}  // namespace

Status Perform(RequestContext& ccx, const std::function<Status()>& request) {
  Status status;
  served = &ccx;
  try {
    ccx.instance.host.Trap([&] { status = request(); });
  } catch (...) {
    LeaveOthersBehind(ccx.Grid());
    status = CaughtStatus();
  }
  served = nullptr;
  if (ccx.answered) KeepFirst(status, ccx.programLog ? ccx.client.Flush() : ccx.client.Conclude());
  ccx.Grid().Barrier();  // what the others held is free as well when the client hears of a failure
  if (!ccx.answered) status = Attempt([&] { return Answer(ccx, status); });
  KeepFirst(status, Attempt([&] { return FinishDebugTempTable(ccx); }));
  KeepFirst(status, ccx.client.Conclude());
  return status;
}

std::uint32_t checkSocketCallback() { return served && !served->answered ? CheckClient(*served).Code() : 0; }

void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket, bool isGuest) {
  ClientLink client(socket, instance.end);
  client.JoinStrangers(instance.strangers);
  client.KeepOpen();  // its end tells that no process of the grid holds anything of the request
  ServerHello hello = HelloOf(instance);
  hello.serverFlags |= hello.kServed;
  client.Write(hello);
  OwnConnection connection{*socket};
  {
    Admission::Place place;
    RequestContext ccx(instance, client);
    client.ObserveLimit(TablesOf(ccx).Limit());
    const Status status = Perform(ccx, [&] { return Run(ccx, admission, place, &connection); });
    if (isGuest) client.Write(status.Code());
    if (instance.log) instance.log(ccx, status);
  }
  if (connection.isOver) return;
  // What the request held is free again: a client that takes its time keeps nobody else waiting.
  client.JoinStrangers(instance.strangers);
  client.Finish(kClientPatience);
}

Status ServeVisitor(InstanceState& instance, Admission& admission, std::vector<std::byte> said,
                    const Welcome& welcome) {
  ClientLink client(nullptr, instance.end);
  client.Repeat(std::move(said));
  Admission::Place place;
  RequestContext ccx(instance, client);
  client.ObserveLimit(TablesOf(ccx).Limit());
  const Status status = Perform(ccx, [&] { return Run(ccx, admission, place, nullptr, welcome); });
  if (instance.log) instance.log(ccx, status);
  return status;
}

void Follow(InstanceState& instance, ClientLink& client, const Call& call,
            std::shared_ptr<Communicator> members) {
  RequestContext ccx(instance, client);
  TakeHeader(ccx, call.header);
  ccx.isHeard = !FeedsWorkers(ccx);
  client.ObserveLimit(TablesOf(ccx).Limit());
  client.KeepOpen();
  if (!ccx.isHeard) client.JoinStrangers(instance.strangers);
  if (!IsProtected(ccx)) client.ExpectLittle();  // all processes refuse the same
  (void)Perform(ccx, [&] {
    ccx.Join(std::move(members));
    ShareGrant(ccx, TermsOf(ccx).work.grant);
    return RunAction(ccx);
  });
  client.Finish(kNoPatience);
}

void ServeItself(InstanceState& instance, const QJPLIM_ACTION& header) {
  ClientLink nobody(nullptr, instance.end);
  RequestContext ccx(instance, nobody);
  (void)Perform(ccx, [&] {
    TakeHeader(ccx, header);
    ccx.isHeard = true;
    const Call call{.order = Call::kServe, .header = header};
    RETURN_IF_FAILED(Gather(ccx, call));
    return RunAction(ccx);
  });
}

void Refuse(InstanceState& instance, std::shared_ptr<QJSocket> socket) {
  ClientLink client(std::move(socket), instance.end);
  client.Write(HelloOf(instance));
  RequestContext ccx(instance, client);
  WriteErrorMessage(ccx, ZOLT_E_THREAD_START);
  SendRCAndMessages(ccx, ZOLT_E_THREAD_START);
  client.Finish(kNoPatience);
}

}  // namespace zolt
