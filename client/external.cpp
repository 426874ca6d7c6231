#include "client/external.h"

#include "actions/external/wire.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {

ExternalResult AskExternal(const ServerAddress& server, const Selection& rows,
                           const ExternalRequest& request) {
  QJPLIM_ACTION header = MakeHeader(action::executeExternal, rows.table);
  if (request.limit > 0) header.timeLimit = request.limit;
  if (request.inSeparateProcess) {
    header.flags2 |= flag2::builtinExternalAction;
    header.actionCount = request.process;
    header.importFlags = request.idleTimeout;
  }
  const Text names = JoinNames(request.columns);
  QJPLIM_EXTERNAL_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(request.columns.size());
  parameters.nameChars = static_cast<std::int32_t>(names.size());
  parameters.moduleChars = static_cast<std::int32_t>(request.module.size());
  parameters.optionChars = static_cast<std::int32_t>(request.options.size());

  Connection connection(server);
  Ask(connection, header, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.WriteText(request.module);
  connection.WriteText(request.options);
  connection.Expect();
  ExternalResult result{ReadTableName(connection), 0};
  result.process = connection.Read<std::int32_t>();
  return result;
}

void EndExternal(const ServerAddress& server, std::int32_t process) {
  QJPLIM_ACTION header = MakeHeader(action::executeExternal);
  header.actionCount = process;
  header.subAction = kEndProcesses;
  Connection connection(server);
  connection.Write(header);
  connection.EndWriting();
  try {
    (void)connection.Read<std::int32_t>();
  } catch (const ConnectionLost&) {  // the server closes the connection without a reply
  }
}

}  // namespace zolt
