// Result tables as a server sends them, and the actions that answer with them. Failures are thrown, as by a
// connection.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

struct RowQuestion;

// For what a reply says about its own parts: ends the request when that can't be.
void CheckReply(bool isPossible);

// What callers read of a result table by the places of its columns, counted from the first one or from the
// last: 't' stands for texts, 'n' for numbers and '.' for either.
struct Shape {
  std::string_view first{};
  std::string_view last{};
  std::size_t rows = 0;  // that there must be
};
// Ends the request when a table has another shape. Tables whose names tell their shapes are checked as they
// arrive; for others the question tells it.
void CheckShape(const QJTable& table, const Shape& shape);
// The rows of a table, for callers that read columns by their places.
QJTable AskRows(const ServerAddress& server, const RowQuestion& question, const Shape& shape);

// What callers read by name. These end the request when the reply lacks it, or has it with another type.
const QJTable& TableNamed(std::span<const QJTable> tables, TextView name);
const QJTabColumn& ColumnNamed(const QJTable& table, TextView name, CellType type);
inline std::span<const double> NumbersNamed(const QJTable& table, TextView name) {
  return ColumnNamed(table, name, CellType::Numeric).Numbers();
}

// Nothing when there is no table.
std::optional<QJTable> ReadQJTab(Connection& connection);
// So many tables; those that there aren't are left out.
std::vector<QJTable> ReadTables(Connection& connection, std::int32_t count);
// A set without names, its tables whole.
std::vector<QJTable> ReadQJTabs(Connection& connection);

// Behind their number, as many actions answer.
std::vector<QJTable> ReadTableSet(Connection& connection);
// The only table of a set, which has this name.
QJTable ReadSingleTable(Connection& connection, TextView name);

// The name of a temporary table that the server has made; empty when it has made none.
std::string ReadIdentity(Connection& connection);
// The same behind the number of such tables, of which there is one at most.
std::string ReadTableName(Connection& connection);
// The names of all that it has made, behind their number.
std::vector<std::string> ReadIdentities(Connection& connection);

// Copies rows into a temporary table that keeps them compressed or plain.
enum class Packing { Compress, Uncompress };

struct PackedTable {
  QJTable report;
  std::string copy;  // the name of a temporary table; none when the table was as wanted before
};

PackedTable AskPacking(const ServerAddress& server, const Selection& rows, Packing packing);

}  // namespace zolt
