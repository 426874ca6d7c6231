#include "server/replicas/answer.h"

#include <algorithm>
#include <cstring>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/replicas.h"
#include "request/request_state.h"
#include "request/snapshot.h"
#include "runtime/process/clock.h"
#include "server/replicas/forwarding.h"
#include "server/replicas/table_copy.h"
#include "server/replicas/table_size.h"

namespace zolt {
namespace {

bool IsForReplica(const RequestContext& ccx) {
  const Action& action = *ccx.action;
  const ServerTable* const table = ccx.visible.table.get();
  if (!table || (action.use != TableUse::Read && action.use != TableUse::Look)) return false;
  // The grid itself describes its own tables best.
  if (action.use == TableUse::Look) return table->isInReplica;
  constexpr std::uint32_t kOthers = flag2::multiTable | flag2::groupBySpecification;
  if (ccx.header.flags2 & kOthers || action.needsGrid || !CopyGivesSameResult(ccx)) return false;
  const bool isFetch = action.code == action::fetchRows || action.code == action::fetchRowsOBY;
  if (!isFetch) return true;
  // Clients that read the rows in several requests must find them in the same order each time. A replica has
  // partitions in another order, and no sort orders.
  return table->partitionBy.empty() && table->identity->orders.All().empty();
}

// Everything that the client has sent, with the key of the copy in place of the client's key.
class Message {
 public:
  Message(const RequestContext& ccx, QJPLIM_ACTION header, std::uint64_t key) {
    SetLastChange(header, 0);  // the key is that of the copy that the request must see
    Add(header);
    if (header.flags2 & flag2::representationFollows) Add(ccx.body.representation);
    if (header.flags2 & flag2::comment) AddCounted(ccx.body.comment);
    if (header.flags & flag::isSigned) AddCounted(ccx.body.signature);
    const std::span recorded = ccx.client.Recorded();
    AddBytes(recorded.first(recorded.size() - sizeof key));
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

// A replica's decision whether the request may continue.
struct Decision {
  std::int32_t status;
  std::int32_t length;  // characters of what follows
};

// Connection to a replica, up to its decision whether the request may continue.
class ReplicaConnection {
 public:
  bool Begin(const ReadReplicas::Replica& replica) {
    constexpr Milliseconds kPatience{5000};
    socket = ConnectToGridProcess(replica.host, replica.port, kPatience);
    return socket != nullptr;
  }

  // Returns the decision. The replica may have to finish other requests first; the wait ends when the client
  // has gone.
  bool ReadDecision(const ClientLink& client, const Message& message, Decision& decision) {
    struct {
      ServerHello hello;
      Decision query;
    } welcome;
    if (socket->WriteAll(message.Bytes()).status.Failed() || !Read(client, welcome)) return false;
    decision = welcome.query;
    if (decision.status != 0) return true;
    constexpr std::int32_t kLongestName = 1023;  // of a key file
    if (decision.length < 0 || decision.length > kLongestName) return false;
    QJChar name[kLongestName];  // ignored, as the key has been sent already
    const std::span target =
        std::as_writable_bytes(std::span(name, static_cast<std::size_t>(decision.length)));
    if (socket->ReadExactly(target).status.Failed() || !Read(client, decision.status)) return false;
    return decision.status == 0 || Read(client, decision.length);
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

// Each server greets new connections.
bool IsAlive(const ReadReplicas::Replica& replica) {
  return Attempt([&] { return Connection({.host = replica.host, .port = replica.port}), Status(); }).Ok();
}

// Returns nothing if the replica has ended before it replied.
std::optional<Status> Relay(RequestContext& ccx, const QJSocket& client, const ReadReplicas::Replica& replica,
                            QJSocket& socket, const Decision& decision, std::vector<std::byte>& readAhead) {
  ccx.answered = true;
  ccx.client.Write(decision.status);
  if (decision.status != 0) ccx.client.Write(decision.length);
  ClientLink::Relayed relayed = ccx.client.Relay(socket);
  if (decision.status != 0 || ccx.client.HasGivenUp()) return Status();
  if (relayed.sent == 0) {
    ccx.answered = false;
    if (!relayed.isWhole) return ReportLostReplica(ccx);
    MutableStateOf(ccx).mayContinue = true;
    readAhead = std::move(relayed.unanswered);
    return {};
  }
  if (!IsLocalClient(client) || IsAlive(replica)) return Status();
  ccx.client.GiveUp();  // otherwise the client would take the status after an incomplete reply for its end
  return ReportLostReplica(ccx);
}

// The client has its reply already.
void MeasureNewTables(const ReadReplicas::ReplicaUse& replicaUse) {
  const ServerAddress replica{.host = replicaUse.At().host, .port = replicaUse.At().port};
  for (const std::string& table : replicaUse.NotMeasured()) {
    (void)Attempt([&] { return replicaUse.Measure(table, AskTableSize(replica, table).bytes), Status(); });
  }
}

}  // namespace

std::optional<Status> AnswerByReplica(RequestContext& ccx, const QJPLIM_ACTION& header,
                                      ClientSocket& connection, std::vector<std::byte>& readAhead) {
  if (ccx.instance.role != Role::General || !IsForReplica(ccx)) return {};
  const ServerTable& table = *ccx.visible.table;
  while (const auto replicaUse = ccx.instance.Data<ReadReplicas>().Find(table)) {
    const Message message(ccx, header, replicaUse->keys[0]);
    // If only the replica has the table, the client must get the reason for a refusal.
    const bool isNear = replicaUse->At().host == ServerAddress().host && !table.isInReplica;
    Status status;
    ForwardingResult result = ForwardingResult::Nowhere;
    if (isNear) {
      result =
          ForwardToReplica(ccx, replicaUse->At().port, connection.socket, message.Bytes(), readAhead, status);
    }
    if (result == ForwardingResult::Refused || result == ForwardingResult::Lost) return {};
    if (result == ForwardingResult::Broken) return ReportLostReplica(ccx);
    connection.isOver = result == ForwardingResult::Ended;
    if (result == ForwardingResult::Answered || result == ForwardingResult::Ended) {
      table.identity->lastUsed = SteadyTime();
      ccx.answered = true;
      MeasureNewTables(*replicaUse);
      return status;
    }
    ReplicaConnection replica;
    Decision decision;
    if (!replica.Begin(replicaUse->At())) {
      replicaUse->MarkLost();
      continue;
    }
    if (!replica.ReadDecision(ccx.client, message, decision)) break;
    // The grid may be able to run what the replica refuses: the copy may have been dropped.
    if (decision.status != 0 && !table.isInReplica) return {};
    table.identity->lastUsed = SteadyTime();
    const std::optional<Status> relayed =
        Relay(ccx, connection.socket, replicaUse->At(), replica.Socket(), decision, readAhead);
    if (!relayed) break;
    MeasureNewTables(*replicaUse);
    return relayed;
  }
  return table.isInReplica ? std::optional(ReportLostReplica(ccx)) : std::nullopt;
}

}  // namespace zolt
