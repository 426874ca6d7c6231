#include "actionlog/log.h"

namespace zolt {

ZoltSysLog::ZoltSysLog(const InstanceState& server, TextView serverName, std::uint16_t port)
    : instance(server), lines(server, serverName, port), file(server.host, server.options.log, serverName) {}

void ZoltSysLog::Write(const RequestContext& ccx, Status status, std::string_view actionName) {
  // Clients ask for the right to write all the time.
  if (!ccx.logRecord.header || ccx.header.action == action::checkWritePerm) return;
  if (ccx.header.flags & flag::keepLogFiles) file.Keep();
  const Status written = Attempt([&] { return file.Append(lines.Make(ccx, status, actionName)); });
  if (isFailing.exchange(written.Failed()) || written.Ok()) return;
  (void)instance.host.Journal().Report(ZOLT_E_LOG_851);  // nobody else would tell
}

}  // namespace zolt
