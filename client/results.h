// Result tables as a server sends them, and the actions that answer with them. Failures are thrown, as by a
// connection.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

// What callers read of a result table by the places of its columns, counted from the first one or from the
// last: 't' stands for texts, 'n' for numbers and '.' for either.
struct Shape {
  std::string_view first;
  std::string_view last{};
  std::size_t rows = 0;  // that there must be
};
// Ends the request when a table has another shape. Tables whose names tell their shapes are checked as they
// arrive; for others the question tells it.
void CheckShape(const QJTable& table, const Shape& shape);

// Nothing when there is no table.
std::optional<QJTable> ReadQJTab(Connection& connection);
// So many tables; those that there aren't are left out.
std::vector<QJTable> ReadTables(Connection& connection, std::int32_t count);
// A set without names, its tables whole.
std::vector<QJTable> ReadQJTabs(Connection& connection);

// Behind their number, as many actions answer.
std::vector<QJTable> ReadTableSet(Connection& connection);
// The only table of a set.
QJTable ReadSingleTable(Connection& connection);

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
