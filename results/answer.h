// Answers of actions that make tables. Result tables go to the client as they are; temporary ones stay with
// the server, and the client gets their names.
//
//   TableAnswer answer;
//   const Status status = Compute(ccx, question, answer);
//   return SendAnswer(ccx, status, answer, AfterFailure::Zero);
//
// An action with more to tell, or with another order, writes that itself:
//
//   return SendAnswer(ccx, status, answer.kept, AfterFailure::Zero, [&] {
//     ccx.client.Write(record);
//     SendKept(ccx, answer.kept);
//   });
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

struct TableAnswer {
  std::vector<QJTable> tables{};       // where the client is talked to
  std::vector<TemporaryTable> kept{};  // in all processes
};

// What the client of an action waits for behind the status of a failure.
enum class AfterFailure { Nothing, Zero };

// Answers with the status and, after a success, with what `write` sends. The tables that are kept stay if all
// of that reaches the client. Collective.
Status SendAnswer(RequestContext& ccx, Status status, std::span<TemporaryTable> kept, AfterFailure after,
                  const std::function<void()>& write);
Status SendAnswer(RequestContext& ccx, Status status, TableAnswer& answer, AfterFailure after);

// Behind their number, in the middle of what clients expect there.
void SendTables(RequestContext& ccx, std::span<const QJTable> tables);
// The number of tables, and the name of each. One that wasn't made doesn't count but has an empty name.
void SendKept(RequestContext& ccx, std::span<const TemporaryTable> kept);

}  // namespace zolt
