#include "client/derived.h"

#include <algorithm>
#include <span>

#include "actions/derived/wire.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {
namespace {

template <std::size_t capacity>
void FillBytes(char (&field)[capacity], const std::string& text) {
  if (text.size() >= capacity) throw std::runtime_error("The name \"" + text + "\" is too long.");
  std::ranges::copy(text, field);
}

}  // namespace

std::string AskPartition(const ServerAddress& server, const Selection& rows, const std::vector<Text>& columns,
                         bool compress) {
  const Text names = JoinNames(columns);
  Connection connection(server);
  Ask(connection, action::partitionTable, rows);
  connection.Write(QJPLIM_PARTITION_PARMS{compress ? QJPLIM_PARTITION_PARMS::kCompress : 0,
                                          static_cast<std::int32_t>(columns.size()),
                                          static_cast<std::int32_t>(names.size())});
  connection.WriteText(names);
  connection.Expect();
  return ReadTableName(connection);
}

std::string AskDerive(const ServerAddress& server, const Derivation& derivation) {
  const bool isProgram = !derivation.program.empty();
  const Text names = JoinNames(derivation.columns);
  QJPLIM_DERIVE_PARMS parameters{};
  if (isProgram) {
    parameters.columnChars = static_cast<std::int32_t>(names.size());
    parameters.programChars = static_cast<std::int32_t>(derivation.program.size());
  } else {
    parameters.nameCount = static_cast<std::int32_t>(derivation.columns.size());
    parameters.nameChars = static_cast<std::int32_t>(names.size());
    parameters.mode = parameters.AddTable;
  }
  if (!derivation.keepsPartitions) parameters.flags = parameters.kNotPartitioned;
  FillBytes(parameters.secondTable, derivation.secondTable);
  parameters.secondTableLength = static_cast<std::int32_t>(derivation.secondTable.size());

  Connection connection(server);
  QJPLIM_ACTION header = MakeHeader(action::deriveTable, derivation.rows.table);
  header.flags2 |= flag2::clearRows;
  Ask(connection, header, derivation.rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.WriteText(derivation.program);
  if (!derivation.secondTable.empty()) connection.AnswerChallenge();
  connection.Expect();  // the rows are being made
  connection.Expect();
  return ReadTableName(connection);
}

std::string AskJoin(const ServerAddress& server, Selection facts,
                    const std::vector<StarDimension>& dimensions, bool asView) {
  for (const StarDimension& dimension : dimensions) facts.furtherTables.push_back(dimension.table);
  Connection connection(server);
  Ask(connection, action::defineSchema, facts);
  QJPLIM_SCHEMA_PARMS schema{};
  if (asView) schema.flags = schema.kView;
  schema.dimensionCount = static_cast<std::int32_t>(dimensions.size());
  connection.Write(schema);
  for (const StarDimension& dimension : dimensions) {
    const Text names = JoinNames(dimension.columns);
    QJPLIM_DIMENSION record{};
    record.nameCount = static_cast<std::int32_t>(dimension.columns.size());
    record.nameChars = static_cast<std::int32_t>(names.size());
    record.prefixLength = static_cast<std::int32_t>(dimension.prefix.size());
    FillBytes(record.prefix, dimension.prefix);
    FillBytes(record.tableName, dimension.table);
    FillField(record.factKey, dimension.factKey);
    FillField(record.key, dimension.key);
    connection.Write(record);
    connection.WriteText(names);
  }
  connection.Expect();
  return ReadTableName(connection);
}

}  // namespace zolt
