// Replies of actions that create tables. Result tables are sent to the client; temporary tables remain in the
// server, and the client gets their names.
//
//   TableReply reply;
//   const Status status = Compute(ccx, query, reply);
//   return SendTableReply(ccx, status, reply, AfterFailure::Zero);
//
// An action with additional results, or in a different order, writes the reply itself:
//
//   return SendTableReply(ccx, status, reply.stored, AfterFailure::Zero, [&] {
//     ccx.client.Write(record);
//     SendTemporaryTables(ccx, reply.stored);
//   });
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

// The tables that an action replies with.
struct TableReply {
  std::vector<QJTable> tables{};         // in the coordinator
  std::vector<TemporaryTable> stored{};  // temporary tables, in all processes
};

// What the client expects after the status of a failed action.
enum class AfterFailure { Nothing, Zero };

// Sends the status and, after a success, the reply that `write` writes. The temporary tables are dropped
// unless all of this reaches the client. Collective.
Status SendTableReply(RequestContext& ccx, Status status, std::span<TemporaryTable> stored,
                      AfterFailure after, const std::function<void()>& write);
Status SendTableReply(RequestContext& ccx, Status status, TableReply& reply, AfterFailure after);

// Sends the tables, preceded by their number, in the format that clients expect within a reply.
void SendTables(RequestContext& ccx, std::span<const QJTable> tables);
// Sends the number of temporary tables and their names. A table that wasn't created has an empty name and
// isn't counted.
void SendTemporaryTables(RequestContext& ccx, std::span<const TemporaryTable> stored);

}  // namespace zolt
