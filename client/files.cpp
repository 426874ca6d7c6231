#include "client/files.h"

#include <algorithm>

#include "actions/files/wire.h"
#include "host/api/language.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

void SendPassword(Connection& connection, const Secret& password, std::int32_t kind = 0) {
  connection.Write(FileKeyHead{kind, static_cast<std::int32_t>(password.View().size())});
  connection.Write(password.View());
}

void Load(const ServerAddress& server, const std::string& path, const Secret& password,
          const LoadOptions& options, std::int32_t passwordKind, std::string_view name) {
  Connection connection(server);
  QJPLIM_ACTION header = MakeHeader(action::directZolt, path);
  AddNewName(header, name);
  header.flags2 |= flag2::handOverKeys;
  if (options.compress) header.subAction = upload::compress;
  WriteLoad(connection, header, options);
  connection.Authenticate();
  const Status keys = ReceiveKeys(connection, options.access);
  if (keys.Failed()) throw RequestFailed({.status = keys, .message = {}});
  const std::string label = ToUtf8(options.label);
  connection.Write(DirectZoltParameters{
      .labelEncoding = kUtf8, .labelLength = static_cast<std::int32_t>(label.size()), .label = {}});
  connection.Write(std::as_bytes(std::span(label)));
  SendPassword(connection, password, passwordKind);
  connection.Expect();
  if (options.mayReplace) DeleteKeyFiles(connection);
}

}  // namespace

SavedTableInfo AskSave(const ServerAddress& server, const Selection& rows, const SaveRequest& request) {
  QJPLIM_SAVE_PARMS parameters{};
  // The path of a table file ends before its first extension.
  const Text path = FromUtf8(request.csv ? request.path : WithoutExtension(request.path));
  if (path.size() > kLongestSavePath) {
    throw std::runtime_error("The path is longer than " + std::to_string(kLongestSavePath) + " characters.");
  }
  parameters.pathLength = FillField(parameters.path, path);
  parameters.replace = request.replace;
  parameters.fullPath = !path.empty() && !path.ends_with(U'/');

  Connection connection(server);
  QJPLIM_MULTITABLE options{};
  options.options = (request.compress ? save::compress : 0) |
                    (request.csv ? save::csv | save::loadableCsv : 0) |
                    (request.replace ? options.kMayReplace : 0);
  Ask(connection, MakeHeader(action::saveTable, rows.table), rows, &options);
  connection.Write(parameters);
  SendPassword(connection, request.password);
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of records
  const auto saved = connection.Read<QJPLIM_SAVE>();
  return {ToUtf8(FieldText(saved.path)), saved.rows};
}

std::string AskLoad(const ServerAddress& server, const std::string& path, const Secret& password,
                    const LoadOptions& options, std::int32_t passwordKind, const std::string& name) {
  LoadOptions asSaved = options;  // as the file may be private
  if (asSaved.access == 0) asSaved.access = DefaultAccess();
  for (;;) {
    try {
      Load(server, path, password, asSaved, passwordKind, name);
      return name.empty() ? TableNameOf(WithoutExtension(path), kUtf8) : name;
    } catch (const RequestFailed& failure) {
      if (!AdmitFewerUsers(failure, asSaved.access)) throw;
    }
  }
}

}  // namespace zolt
