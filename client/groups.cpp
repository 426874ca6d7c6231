#include "client/groups.h"

#include <cstdlib>

#include "actions/groups/wire.h"
#include "request/action_codes.h"

namespace zolt {
namespace {

std::vector<DistinctValues> ReadDistinct(Connection& connection, std::int32_t count) {
  std::vector<DistinctValues> columns;
  for (; count > 0; --count) {
    const auto record = connection.Read<QJPLIM_DISTINCT_COUNT>();
    columns.push_back(
        {Text(FieldText(record.name)), std::abs(record.distinct), record.missing, record.distinct < 0});
  }
  return columns;
}

}  // namespace

std::vector<DistinctInGroup> AskDistinct(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns, std::span<const Text> formats,
                                         std::int32_t most) {
  const Text names = JoinNames(columns), formatNames = JoinNames(formats);
  QJPLIM_DISTINCT_COUNT_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  parameters.formatNameChars = static_cast<std::int32_t>(formatNames.size());
  QJPLIM_ACTION header = MakeHeader(action::distinctCount, rows.table);
  header.subAction = most;

  Connection connection(server);
  Ask(connection, header, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.WriteText(formatNames);
  connection.Expect();
  const auto count = connection.Read<std::int32_t>();
  std::vector<DistinctInGroup> groups;
  if (rows.by.columns.empty()) {
    groups.push_back({{}, ReadDistinct(connection, count)});
    return groups;
  }
  const auto columnCount = connection.Read<std::int32_t>();
  for (std::int32_t i = 0; i < count; ++i) {
    const auto key = connection.Read<std::string>(connection.Read<std::int32_t>());
    groups.push_back({SplitKeys(key), ReadDistinct(connection, columnCount)});
  }
  return groups;
}

}  // namespace zolt
