#include "actionlog/log.h"

#include <string>
#include <utility>

#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {

ZoltSysLog::ZoltSysLog(const InstanceState& server, TextView serverName, std::uint16_t port)
    : instance(server), lines(server, serverName, port), file(server.host, server.options.log, serverName) {
  const Text missing = file.MissingFolder();
  if (missing.empty()) return;
  const Text folder = file.Folder();
  server.host.Journal().Message(
      StatusLevel::Warning,
      U"There is no folder " + missing + U" for the request log, so " +
          (folder.empty() ? U"none is written." : U"it is written to " + folder + U'.'));
}

void ZoltSysLog::Write(const RequestContext& ccx, Status status, std::string_view actionName) {
  // Clients check the right to write very often.
  if (!ccx.logRecord.header || ccx.header.action == action::checkWritePerm) return;
  std::string line;
  const Status made = Attempt([&] {
    line = lines.Make(ccx, status, actionName);
    return Status();
  });
  const std::lock_guard guard(lock);
  if (ccx.header.flags & flag::keepLogFiles) file.Keep();
  const Status written = made.Ok() ? Attempt([&] { return file.Append(std::move(line)); }) : made;
  if (std::exchange(isFailing, written.Failed()) || written.Ok()) return;
  (void)instance.host.Journal().Report(ZOLT_E_LOG_FOLDER);  // the only message about it
}

void ZoltSysLog::Withdraw() {
  const std::lock_guard guard(lock);
  file.Withdraw();
}

}  // namespace zolt
