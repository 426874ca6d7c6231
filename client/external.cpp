#include "client/external.h"

#include "actions/external/wire.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {

ExternalResult AskExternal(const ServerAddress& server, const Selection& rows, const ExternalWish& wish) {
  QJPLIM_ACTION header = MakeHeader(action::executeExternal, rows.table);
  if (wish.limit > 0) header.timeLimit = wish.limit;
  if (wish.isBeside) {
    header.flags2 |= flag2::builtinExternalAction;
    header.actionCount = wish.process;
    header.importFlags = wish.patience;
  }
  const Text names = JoinNames(wish.columns);
  QJPLIM_EXTERNAL_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(wish.columns.size());
  parameters.nameChars = static_cast<std::int32_t>(names.size());
  parameters.moduleChars = static_cast<std::int32_t>(wish.module.size());
  parameters.optionChars = static_cast<std::int32_t>(wish.options.size());

  Connection connection(server);
  Ask(connection, header, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.WriteText(wish.module);
  connection.WriteText(wish.options);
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
