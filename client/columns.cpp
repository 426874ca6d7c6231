#include "client/columns.h"

#include <algorithm>

#include "client/statistics.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {

namespace {

// Whether what is known of a table can't change until the end of the command, unlike that of temporary ones.
bool IsFixed(const ServerAddress& server, const std::string& table) {
  const TableSnapshot* const snapshot = server.snapshot;
  return snapshot && !snapshot->isOver &&
         std::ranges::find(snapshot->temporaries, table) == snapshot->temporaries.end();
}

}  // namespace

std::vector<ColumnInfo> AskColumnInfo(const ServerAddress& server, const std::string& table) {
  TableSnapshot* const snapshot = server.snapshot;
  if (snapshot && !snapshot->isOver) {
    const auto known = snapshot->columns.find(table);
    if (known != snapshot->columns.end()) return *known->second;
  }
  Connection connection(server);
  Ask(connection, action::columnInfo, {table});
  connection.Expect();
  std::vector<ColumnInfo> columns(connection.ReadCount());
  for (auto& [record, label] : columns) {
    record = connection.Read<QJPLIM_COLINFO>();
    label = connection.Read<Text>(record.labelLength);
  }
  if (IsFixed(server, table))
    snapshot->columns[table] = std::make_shared<const std::vector<ColumnInfo>>(columns);
  return columns;
}

const ColumnInfo* FindColumn(const std::vector<ColumnInfo>& columns, TextView name) {
  const auto found = std::ranges::find_if(
      columns, [&](const ColumnInfo& column) { return IsSameName(FieldText(column.record.name), name); });
  return found == columns.end() ? nullptr : &*found;
}

std::int64_t AskNumRows(const ServerAddress& server, const Selection& rows) {
  const bool isKept = IsFixed(server, rows.table) && rows.columns.empty();
  const std::pair key{rows.table, rows.where};
  if (isKept && server.snapshot->counts.contains(key)) return server.snapshot->counts.at(key);
  Connection connection(server);
  Ask(connection, action::numRows, rows);
  connection.Expect();
  const auto count = connection.Read<std::int64_t>();
  if (isKept) server.snapshot->counts[key] = count;
  return count;
}

std::int64_t AskNumMissing(const ServerAddress& server, Selection rows, const std::vector<Text>& columns) {
  Text clause;
  for (const Text& column : columns) {
    clause += (clause.empty() ? U"missing(" : U" or missing(") + GenerateNLiteral(column) + U")";
  }
  rows.where = rows.where.empty() ? clause : U"(" + clause + U") and (" + rows.where + U")";
  return AskNumRows(server, rows);
}

double AskLargest(const ServerAddress& server, const std::string& table, const Text& column) {
  const QJPLIM_VARINFO found = AskSummary(server, {table}, std::span(&column, 1)).at(0);
  return IsMissing(found.max) ? 0 : std::max(-found.min, found.max);
}

double LargestShare(double percentage) { return std::max(1.0, 10 * percentage); }

bool AreMostlyShares(const ServerAddress& server, const std::string& table, const Text& column,
                     double percentage) {
  const Text value = GenerateNLiteral(column);
  const auto countAbove = [&](double limit) {
    return AskNumRows(server, {table, U"abs(" + value + U") > " + FromAscii(std::to_string(limit))});
  };
  const std::int64_t all = AskNumRows(server, {table, U"not missing(" + value + U")"});
  return 2 * countAbove(1) <= all && 10 * countAbove(LargestShare(percentage)) <= all;
}

}  // namespace zolt
