#include "threads/request.h"

namespace zolt {

RequestContext::RequestContext(InstanceState& process, ClientLink& itsClient)
    : instance(process),
      client(itsClient),
      journal(process.host.CreateJournal("plimJnl")),
      grid(process.alone->World().Duplicate()) {}

void RequestContext::Join(std::unique_ptr<Communicator> group) {
  grid = std::move(group);
  client.Share(*grid);
}

Status ReconcileStatus(RequestContext& ccx, Status mine) {
  const Status agreed = ReconcileStatus(ccx.Grid(), mine);
  const bool isOthers = agreed.Failed() && agreed != mine && agreed != QJ_E_QUIET_843FE804;
  // Only the process that failed knows the arguments of its message.
  const bool isWhole = GetMessageText(agreed).find('%') == std::string_view::npos;
  if (isOthers && isWhole && ccx.instance.TalksToClients()) {
    return ccx.journal->Report(StatusLevel::Error, agreed);
  }
  return agreed;
}

}  // namespace zolt
