#include "server/children/answer.h"

#include <algorithm>
#include <cstring>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/body.h"
#include "request/children.h"
#include "request/flags.h"
#include "request/terms.h"
#include "runtime/process/clock.h"
#include "server/children/copy.h"
#include "server/children/passing.h"
#include "server/children/table_size.h"

namespace zolt {
namespace {

bool IsForChild(const RequestContext& ccx) {
  const Action& action = *ccx.action;
  const ServerTable* const table = ccx.work.table.get();
  if (!table || (action.use != TableUse::Read && action.use != TableUse::Look)) return false;
  if (action.use == TableUse::Look) return table->isElsewhere;  // the grid knows its own tables best
  constexpr std::uint32_t kOthers = flag2::multiTable | flag2::groupBySpecification;
  if (ccx.header.flags2 & kOthers || action.needsGrid || !CopyAnswersAlike(ccx)) return false;
  const bool isFetch = action.code == action::fetchRows || action.code == action::fetchRowsOBY;
  if (!isFetch) return true;
  // A client that pages through the rows must find them in one order, whoever answers: a child has partitions
  // in another one, and no sort orders, which the client may ask for.
  return table->partitionBy.empty() && table->life->orders.All().empty();
}

// All that the client has said, with the grid's own proof in the place of the client's.
class Message {
 public:
  Message(const RequestContext& ccx, const QJPLIM_ACTION& header, std::uint64_t key) {
    Add(header);
    if (header.flags2 & flag2::representationFollows) Add(ccx.body.representation);
    if (header.flags2 & flag2::comment) AddCounted(ccx.body.comment);
    if (header.flags & flag::isSigned) AddCounted(ccx.body.signature);
    const std::span heard = ccx.client.Heard();
    AddBytes(heard.first(heard.size() - sizeof key));
    Add(key);
  }

  std::span<const std::byte> Bytes() const { return bytes; }

 private:
  template <typename Record>
  void Add(const Record& record) {
    AddBytes(std::as_bytes(std::span(&record, 1)));
  }
  void AddCounted(const std::string& text) {
    Add(static_cast<std::int32_t>(text.size()));
    AddBytes(std::as_bytes(std::span(text)));
  }
  void AddBytes(std::span<const std::byte> some) { bytes.insert(bytes.end(), some.begin(), some.end()); }

  std::vector<std::byte> bytes;
};

struct Verdict {
  std::int32_t status;
  std::int32_t length;  // characters of what follows
};

// Up to the child's word that the request may go on, or a refusal.
class Conversation {
 public:
  bool Begin(const Children::Child& child) {
    constexpr Milliseconds kPatience{5000};
    socket = ConnectToFamily(child.host, child.port, kPatience);
    return socket != nullptr;
  }

  // The child may have to finish other requests first. Nobody waits for it when the client has gone.
  bool HearVerdict(const ClientLink& client, const Message& message, Verdict& verdict) {
    struct {
      ServerHello hello;
      Verdict question;
    } welcome;
    if (socket->WriteAll(message.Bytes()).status.Failed() || !Read(client, welcome)) return false;
    verdict = welcome.question;
    if (verdict.status != 0) return true;
    constexpr std::int32_t kLongestName = 1023;  // of an item store
    if (verdict.length < 0 || verdict.length > kLongestName) return false;
    QJChar name[kLongestName];  // the answer has gone already
    const std::span room = std::as_writable_bytes(std::span(name, static_cast<std::size_t>(verdict.length)));
    if (socket->ReadExactly(room).status.Failed() || !Read(client, verdict.status)) return false;
    return verdict.status == 0 || Read(client, verdict.length);
  }

  QJSocket& Socket() { return *socket; }

 private:
  template <typename Record>
  bool Read(const ClientLink& client, Record& record) {
    constexpr Milliseconds kLook{250};
    while (!socket->WaitReadable(kLook)) {
      if (client.HasGivenUp()) return false;
    }
    return socket->ReadExactly(std::as_writable_bytes(std::span(&record, 1))).status.Ok();
  }

  std::unique_ptr<QJSocket> socket;
};

// It greets whoever comes.
bool IsAlive(const Children::Child& child) {
  return Attempt([&] { return Connection({.host = child.host, .port = child.port}), Status(); }).Ok();
}

// Nothing is returned when the child has ended before it could say anything.
std::optional<Status> Relay(RequestContext& ccx, const QJSocket& client, const Children::Child& child,
                            QJSocket& socket, const Verdict& verdict, std::vector<std::byte>& readAhead) {
  ccx.answered = true;
  ccx.client.Write(verdict.status);
  if (verdict.status != 0) ccx.client.Write(verdict.length);
  ClientLink::Relayed relayed = ccx.client.Relay(socket);
  if (verdict.status != 0 || ccx.client.HasGivenUp()) return Status();
  if (relayed.told == 0) {
    ccx.answered = false;
    if (!relayed.isWhole) return ReportLost(ccx);
    TermsOf(ccx).isWelcome = true;
    readAhead = std::move(relayed.unanswered);
    return {};
  }
  if (!IsGuest(client) || IsAlive(child)) return Status();
  ccx.client.GiveUp();  // or he would take the status behind half an answer for its end
  return ReportLost(ccx);
}

// The client has its answer already.
void MeasureNewTables(const Children::Visit& visit) {
  const ServerAddress child{.host = visit.At().host, .port = visit.At().port};
  for (const std::string& table : visit.NotMeasured()) {
    (void)Attempt([&] { return visit.Measure(table, AskTableSize(child, table).bytes), Status(); });
  }
}

}  // namespace

std::optional<Status> AnswerByChild(RequestContext& ccx, const QJPLIM_ACTION& header,
                                    OwnConnection& connection, std::vector<std::byte>& readAhead) {
  if (ccx.instance.role != Role::General || !IsForChild(ccx)) return {};
  const ServerTable& table = *ccx.work.table;
  while (const auto visit = ccx.instance.Kept<Children>().Find(table)) {
    const Message message(ccx, header, visit->keys[0]);
    // About a table that only the child has, the client must hear why it refuses.
    const bool isNear = visit->At().host == ServerAddress().host && !table.isElsewhere;
    Status status;
    Passed passed = Passed::Nowhere;
    if (isNear)
      passed = PassToChild(ccx, visit->At().port, connection.socket, message.Bytes(), readAhead, status);
    if (passed == Passed::Refused || passed == Passed::Lost) return {};
    if (passed == Passed::Broken) return ReportLost(ccx);
    connection.isOver = passed == Passed::Ended;
    if (passed == Passed::Answered || passed == Passed::Ended) {
      table.life->lastUsed = SteadyTime();
      ccx.answered = true;
      MeasureNewTables(*visit);
      return status;
    }
    Conversation conversation;
    Verdict verdict;
    if (!conversation.Begin(visit->At())) {
      visit->Lose();
      continue;
    }
    if (!conversation.HearVerdict(ccx.client, message, verdict)) break;
    // What it refuses the grid may still do: the copy may just have gone.
    if (verdict.status != 0 && !table.isElsewhere) return {};
    table.life->lastUsed = SteadyTime();
    const std::optional<Status> relayed =
        Relay(ccx, connection.socket, visit->At(), conversation.Socket(), verdict, readAhead);
    if (!relayed) break;
    MeasureNewTables(*visit);
    return relayed;
  }
  return table.isElsewhere ? std::optional(ReportLost(ccx)) : std::nullopt;
}

}  // namespace zolt
