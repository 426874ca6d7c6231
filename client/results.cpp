#include "client/results.h"

#include <algorithm>
#include <memory>

#include "request/action_codes.h"
#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

constexpr std::pair<TextView, Shape> kShapes[] = {
    {U"ARMSummary", {.first = "tt", .last = "", .rows = 2}},
    {U"BTMK", {.first = "tn."}},
    {U"CodeGen", {.first = "t"}},
    {U"Dimensions", {.last = "tn"}},
    {U"Forecast", {.first = "tttnnnnnnn"}},
    {U"ForecastInfo", {.first = "tt", .last = "t"}},
    {U"ModelDetail", {.first = "ttt"}},
    {U"ModelList", {.first = "ttt"}},
    {U"OptIterHistory", {.first = "tnn", .last = "", .rows = 1}},
    {U"RecommenderDetail", {.first = "ttt"}},
    {U"RecommenderInfo", {.first = "t"}},
    {U"ScoreInfo", {.first = "ttt", .last = "", .rows = 1}},
    {U"TOPK", {.first = "tn."}},
};

QJTable ReadBlob(Connection& connection) {
  const auto length = connection.Read<std::int32_t>();
  if (length <= 0) throw std::runtime_error("A result table is too large for the server to send.");
  const auto bytes = static_cast<std::size_t>(length);
  const auto buffer = std::make_unique_for_overwrite<std::byte[]>(bytes);
  UseHugePages(buffer.get(), bytes);
  const std::span blob(buffer.get(), bytes);
  connection.Read(blob);
  std::optional<QJTable> table = ReadTableBlob(blob);
  if (!table) throw std::runtime_error("The server sent a damaged result table.");
  const auto known = std::ranges::find(kShapes, table->Name(), &std::pair<TextView, Shape>::first);
  if (known != std::end(kShapes)) CheckShape(*table, known->second);
  return std::move(*table);
}

[[noreturn]] void ThrowUnexpectedFormat(const QJTable& table) {
  throw std::runtime_error("The server sent a result table in an unexpected format: " + ToUtf8(table.Name()) +
                           ".");
}

}  // namespace

void CheckReply(bool isPossible) {
  if (!isPossible) throw std::runtime_error("The server sent a reply in an unexpected format.");
}

void CheckShape(const QJTable& table, const Shape& shape) {
  const std::span<const QJTabColumn> columns = table.Columns();
  const auto fits = [](const QJTabColumn& column, char type) {
    return type == '.' || column.IsNumeric() == (type == 'n');
  };
  const bool hasAll = columns.size() >= std::max(shape.first.size(), shape.last.size()) &&
                      table.Rows() >= shape.rows &&
                      std::equal(shape.first.begin(), shape.first.end(), columns.begin(),
                                 [&](char type, const QJTabColumn& column) { return fits(column, type); }) &&
                      std::equal(shape.last.rbegin(), shape.last.rend(), columns.rbegin(),
                                 [&](char type, const QJTabColumn& column) { return fits(column, type); });
  if (!hasAll) ThrowUnexpectedFormat(table);
}

const QJTable& TableNamed(std::span<const QJTable> tables, TextView name) {
  const auto found = std::ranges::find(tables, name, &QJTable::Name);
  if (found == tables.end()) {
    throw std::runtime_error("The server didn't send the result table " + ToUtf8(name) + ".");
  }
  return *found;
}

const QJTabColumn& ColumnNamed(const QJTable& table, TextView name, CellType type) {
  const auto found = std::ranges::find(table.Columns(), name, &QJTabColumn::Name);
  const bool isExpected = found != table.Columns().end() && found->IsNumeric() == (type == CellType::Numeric);
  if (!isExpected) ThrowUnexpectedFormat(table);
  return *found;
}

std::optional<QJTable> ReadQJTab(Connection& connection) {
  const auto nameLength = connection.Read<std::int32_t>();
  if (nameLength <= 0) return {};
  (void)connection.Read<Text>(nameLength);  // also contained in the table
  return ReadBlob(connection);
}

std::vector<QJTable> ReadTables(Connection& connection, std::int32_t count) {
  std::vector<QJTable> tables;
  for (; count > 0; --count) {
    if (std::optional<QJTable> table = ReadQJTab(connection)) tables.push_back(std::move(*table));
  }
  return tables;
}

std::vector<QJTable> ReadQJTabs(Connection& connection) {
  std::vector<QJTable> tables;
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) tables.push_back(ReadBlob(connection));
  return tables;
}

std::vector<QJTable> ReadTableSet(Connection& connection) {
  return ReadTables(connection, connection.Read<std::array<std::int32_t, 5>>()[1]);
}

QJTable ReadSingleTable(Connection& connection, TextView name) {
  (void)connection.Read<std::array<std::int32_t, 5>>();
  const std::vector<QJTable> tables = ReadTables(connection, 1);
  return TableNamed(tables, name);
}

std::string ReadIdentity(Connection& connection) {
  std::string name = connection.Read<std::string>(connection.Read<std::int32_t>());
  connection.AddTemporary(name);
  return name;
}

std::string ReadTableName(Connection& connection) {
  const bool hasTable = connection.Read<std::int32_t>() != 0;
  return hasTable ? ReadIdentity(connection) : "";
}

std::vector<std::string> ReadIdentities(Connection& connection) {
  std::vector<std::string> names;
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    names.push_back(ReadIdentity(connection));
  }
  return names;
}

CompressionResult AskCompression(const ServerAddress& server, const Selection& rows, CompressionMode mode) {
  Connection connection(server);
  Ask(connection, mode == CompressionMode::Compress ? action::compress : action::uncompress, rows);
  connection.Expect();
  return {ReadSingleTable(connection, U"Compress"), ReadTableName(connection)};
}

}  // namespace zolt
