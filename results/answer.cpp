/*
 * Sends the status of an action, then its tables, and reports the outcome to the checks of the
 * temporary tables. CheckTempTablePreSend() can still change the status before the client sees it,
 * and CheckTempTablePostSend() learns whether writing succeeded.
 */
#include "results/answer.h"

#include <algorithm>
#include <array>

#include "request/reply.h"
#include "results/send.h"

namespace zolt {

Status SendAnswer(RequestContext& ccx, Status status, std::span<TemporaryTable> kept, AfterFailure after,
                  const std::function<void()>& write) {
  if (!kept.empty()) status = CheckTempTablePreSend(ccx, status, kept);
  if (status.Failed() && after == AfterFailure::Nothing) return status;  // the server replies with it
  status = Answer(ccx, status);
  if (status.Failed()) {
    ccx.client.Write(std::int32_t{0});
    return status;
  }
  // The flush is part of the attempt, so that its failure also counts as an answer that didn't
  // arrive.
  status = Attempt([&] { return write(), ccx.client.Flush(); });
  return CheckTempTablePostSend(ccx, status, kept);
}

Status SendAnswer(RequestContext& ccx, Status status, TableAnswer& answer, AfterFailure after) {
  return SendAnswer(ccx, status, answer.kept, after, [&] {
    SendTables(ccx, answer.tables);
    SendKept(ccx, answer.kept);
  });
}

void SendTables(RequestContext& ccx, std::span<const QJTable> tables) {
  // The three elements without an initializer are sent as zeros.
  ccx.client.Write(std::array<std::int32_t, 5>{1, static_cast<std::int32_t>(tables.size())});
  for (const QJTable& table : tables) SendQJTabTable(ccx, &table);
}

void SendKept(RequestContext& ccx, std::span<const TemporaryTable> kept) {
  const auto count =
      std::ranges::count_if(kept, [](const TemporaryTable& each) { return each.table != nullptr; });
  ccx.client.Write(static_cast<std::int32_t>(count));
  // Goes through all entries, including those left out of the count, because their empty names are
  // sent too.
  for (const TemporaryTable& each : kept) SendOneTempTable(ccx, each);
}

}  // namespace zolt
