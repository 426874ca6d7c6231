/*
 * Sends a reply in a fixed order: status, content, flush. Temporary tables are checked before the
 * status is sent and again after the flush. The second SendTableReply supplies the usual content,
 * result tables first, then temporary ones.
 */
#include "results/table_reply.h"

#include <algorithm>
#include <array>

#include "request/reply.h"
#include "results/send.h"

namespace zolt {

Status SendTableReply(RequestContext& ccx, Status status, std::span<TemporaryTable> stored,
                      AfterFailure after, const std::function<void()>& write) {
  if (!stored.empty()) status = CheckTempTablePreSend(ccx, status, stored);
  if (status.Failed() && after == AfterFailure::Nothing) return status;  // the server replies with it
  status = SendStatus(ccx, status);
  if (status.Failed()) {
    ccx.client.Write(std::int32_t{0});
    return status;
  }
  // Errors of writing are reported by the flush, so its status has to be the one that is checked
  // below.
  status = Attempt([&] { return write(), ccx.client.Flush(); });
  return CheckTempTablePostSend(ccx, status, stored);
}

Status SendTableReply(RequestContext& ccx, Status status, TableReply& reply, AfterFailure after) {
  return SendTableReply(ccx, status, reply.stored, after, [&] {
    SendTables(ccx, reply.tables);
    SendTemporaryTables(ccx, reply.stored);
  });
}

void SendTables(RequestContext& ccx, std::span<const QJTable> tables) {
  // Five numbers are sent, the last three of them 0: for two tables 1, 2, 0, 0, 0.
  ccx.client.Write(std::array<std::int32_t, 5>{1, static_cast<std::int32_t>(tables.size())});
  for (const QJTable& table : tables) SendQJTabTable(ccx, &table);
}

void SendTemporaryTables(RequestContext& ccx, std::span<const TemporaryTable> stored) {
  // If one of two tables wasn't created, the count is 1, but two entries follow.
  const auto count =
      std::ranges::count_if(stored, [](const TemporaryTable& each) { return each.table != nullptr; });
  ccx.client.Write(static_cast<std::int32_t>(count));
  for (const TemporaryTable& each : stored) SendOneTempTable(ccx, each);
}

}  // namespace zolt
