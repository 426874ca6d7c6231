// Reads result tables from replies. Errors are thrown as by Connection.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

// Throws if a reply contradicts itself.
void CheckReply(bool isPossible);

// Expected column types of a result table, counted from the first or the last column: 't' text, 'n' numeric,
// '.' either.
struct Shape {
  std::string_view first{};
  std::string_view last{};
  std::size_t rows = 0;  // minimum number of rows
};
// Throws if a table has another shape. Tables with well-known names are checked automatically.
void CheckShape(const QJTable& table, const Shape& shape);

// Find a table or a column by its name. Throw if the server hasn't sent it, or if the column has another
// type.
const QJTable& TableNamed(std::span<const QJTable> tables, TextView name);
const QJTabColumn& ColumnNamed(const QJTable& table, TextView name, CellType type);
inline std::span<const double> NumbersNamed(const QJTable& table, TextView name) {
  return ColumnNamed(table, name, CellType::Numeric).Numbers();
}

// Empty if there is no table.
std::optional<QJTable> ReadQJTab(Connection& connection);
// Reads up to `count` tables; missing ones are skipped.
std::vector<QJTable> ReadTables(Connection& connection, std::int32_t count);
// Reads a set of tables without separate names.
std::vector<QJTable> ReadQJTabs(Connection& connection);

// Reads tables after their number, the most common form of replies.
std::vector<QJTable> ReadTableSet(Connection& connection);
// Reads a set with a single table, which must have this name.
QJTable ReadSingleTable(Connection& connection, TextView name);

// Reads the name of a temporary table; empty if none was created.
std::string ReadIdentity(Connection& connection);
// The same after the number of tables, which is 0 or 1.
std::string ReadTableName(Connection& connection);
// Reads the names of all temporary tables, after their number.
std::vector<std::string> ReadIdentities(Connection& connection);

// Copies rows into a compressed or uncompressed temporary table.
enum class CompressionMode { Compress, Uncompress };

// The report on a compression, and the new table.
struct CompressionResult {
  QJTable report;
  std::string copy;  // name of a temporary table; empty if the table already had this form
};

CompressionResult AskCompression(const ServerAddress& server, const Selection& rows, CompressionMode mode);

}  // namespace zolt
