#include "client/derived.h"

#include <algorithm>
#include <span>
#include <utility>

#include "actions/derived/wire.h"
#include "client/column_field.h"
#include "client/columns.h"
#include "client/groups.h"
#include "client/results.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

template <std::size_t capacity>
void FillBytes(char (&field)[capacity], const std::string& text) {
  if (text.size() >= capacity) {
    throw std::runtime_error("The name \"" + text + "\" is longer than " + std::to_string(capacity - 1) +
                             " bytes.");
  }
  std::ranges::copy(text, field);
}

// Adapts dimension tables whose text keys have another length than those of the fact table, which the server
// can't join. Replaces them by temporary copies with keys of the same length; longer keys have no match.
class FittedDimensions {
 public:
  FittedDimensions(const ServerAddress& address, const std::string& facts, std::vector<StarDimension> all)
      : server(address), dimensions(std::move(all)) {
    const std::vector<ColumnInfo> columns = AskColumnInfo(server, facts);
    for (StarDimension& dimension : dimensions) {
      repeated.push_back(0);
      Fit(FindText(columns, dimension.factKey), dimension);
    }
  }
  ~FittedDimensions() {
    for (const std::string& copy : copies) {
      try {
        AskDrop(server, copy);
      } catch (const std::exception&) {  // the copies are lost with the server
      }
    }
  }
  FittedDimensions(const FittedDimensions&) = delete;
  FittedDimensions& operator=(const FittedDimensions&) = delete;

  const std::vector<StarDimension>& All() const { return dimensions; }
  // Adds the rows that the copies lack because their keys are too long, if earlier rows have the same keys.
  void AddIgnored(std::vector<JoinedDimension>& joined) const {
    for (std::size_t i = 0; i < repeated.size(); ++i) joined.at(i).ignored += repeated[i];
  }

 private:
  static const QJPLIM_COLINFO* FindText(const std::vector<ColumnInfo>& columns, TextView name) {
    for (const auto& [column, label] : columns) {
      if (column.type != QJPLIM_COLINFO::kNumeric && IsSameName(FieldText(column.name), name)) return &column;
    }
    return nullptr;
  }

  void Fit(const QJPLIM_COLINFO* factKey, StarDimension& dimension) {
    const std::vector<ColumnInfo> columns = AskColumnInfo(server, dimension.table);
    const Text old = dimension.key.empty() ? dimension.factKey : dimension.key;
    const QJPLIM_COLINFO* const key = FindText(columns, old);
    if (!factKey || !key || key->length == factKey->length) return;
    if (dimension.columns.empty()) {
      for (const auto& [column, label] : columns) {
        if (column.offset >= 0) dimension.columns.emplace_back(FieldText(column.name));
      }
    }
    std::erase_if(dimension.columns, [&](const Text& name) { return IsSameName(name, old); });
    const Text fitted =
        UniqueName(U"key", [&](TextView name) { return FindColumn(columns, name) != nullptr; });
    const Text width = FromAscii(std::to_string(factKey->length)), name = GenerateNLiteral(old);
    const Text program = U"length " + fitted + U" $" + width + U"; " + fitted + U" = " + name + U";",
               isTooLong = fitted + U" ~= " + name;
    const Selection others{dimension.table, isTooLong, {fitted}, program};
    const std::int64_t count = key->length > factKey->length ? AskNumRows(server, others) : 0;
    if (count > 0) {
      repeated.back() = count - AskDistinct(server, others, std::vector{old}).at(0).columns.at(0).distinct;
    }
    dimension.table =
        copies.emplace_back(AskDerive(server, {.rows = {dimension.table},
                                               .columns = dimension.columns,
                                               .program = program + U" if " + isTooLong + U" then delete;"}));
    dimension.key = fitted;
  }

  const ServerAddress& server;
  std::vector<StarDimension> dimensions;
  std::vector<std::string> copies;
  std::vector<std::int64_t> repeated;  // by dimension
};

}  // namespace

std::string AskPartition(const ServerAddress& server, const Selection& rows, const std::vector<Text>& columns,
                         std::optional<bool> compress) {
  using Parameters = QJPLIM_PARTITION_PARMS;
  const std::uint64_t options = !compress ? 0 : *compress ? Parameters::kCompress : Parameters::kDecompress;
  const Text names = JoinNames(columns);
  Connection connection(server);
  Ask(connection, action::partitionTable, rows);
  connection.Write(Parameters{options, static_cast<std::int32_t>(columns.size()),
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
  connection.Expect();  // the server has started to create the rows
  connection.Expect();
  return ReadTableName(connection);
}

namespace {

std::string Join(const ServerAddress& server, Selection facts, const std::vector<StarDimension>& dimensions,
                 bool asView, std::vector<JoinedDimension>* joined) {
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
    FillBytes(record.tableName, dimension.table);
    const std::size_t end = dimension.table.size() + 1;
    if (dimension.prefix.size() < sizeof record.prefix) {
      record.prefixLength = static_cast<std::int32_t>(dimension.prefix.size());
      FillBytes(record.prefix, dimension.prefix);
    } else if (end + dimension.prefix.size() < sizeof record.tableName) {  // previous servers use Dim1
      record.flags = record.kLongPrefix;
      std::ranges::copy(dimension.prefix, record.tableName + end);
    }
    FillColumn(record.factKey, dimension.factKey);
    FillColumn(record.key, dimension.key);
    connection.Write(record);
    connection.WriteText(names);
  }
  connection.Expect();
  std::string made = ReadTableName(connection);
  std::vector<JoinedDimension> found(dimensions.size());
  // Previous servers don't send all counts.
  const auto read = [&](auto use) {
    if (connection.HasEnded()) return;
    for (JoinedDimension& dimension : found) use(dimension, connection.Read<std::int64_t>());
  };
  read([](JoinedDimension& dimension, std::int64_t count) { dimension.ignored = count; });
  read([](JoinedDimension& dimension, std::int64_t count) { dimension.isMatched = count > 0; });
  if (joined) *joined = std::move(found);
  return made;
}

}  // namespace

std::string AskJoin(const ServerAddress& server, const Selection& facts,
                    const std::vector<StarDimension>& dimensions, bool asView,
                    std::vector<JoinedDimension>* joined) {
  try {
    return Join(server, facts, dimensions, asView, joined);
  } catch (const RequestFailed& refusal) {
    if (refusal.reply.status != ZOLT_E_KEY_VARS_DIFFER) throw;
  }
  const FittedDimensions fitted(server, facts.table, dimensions);
  std::string made = Join(server, facts, fitted.All(), asView, joined);
  if (joined) fitted.AddIgnored(*joined);
  return made;
}

}  // namespace zolt
