#include "client/statistics.h"

namespace zolt {
namespace {

Text JoinNames(std::span<const Text> names) {
  Text list;
  for (const Text& name : names) (list += name) += U'\0';
  return list;
}

void WriteColumns(Connection& connection, const Selection& rows) {
  QJPLIM_COMPUTEDCOL_PARMS parameters{};
  parameters.expressionLength = static_cast<std::int32_t>(rows.program.size());
  connection.Write(parameters);
  connection.WriteText(rows.program);
  const Text names = JoinNames(rows.columns);
  connection.Write(static_cast<std::int32_t>(rows.columns.size()));
  connection.Write(static_cast<std::int32_t>(names.size()));
  connection.WriteText(names);
}

void Ask(Connection& connection, std::int32_t action, const Selection& rows) {
  QJPLIM_ACTION header = MakeHeader(action, rows.table);
  header.whereLength = static_cast<std::int32_t>(rows.where.size());
  if (!rows.columns.empty()) header.flags |= flag::computedColumns;
  connection.Write(header);
  connection.WriteText(rows.where);
  if (!rows.columns.empty()) WriteColumns(connection, rows);
  connection.ProveRight();
}

template <typename Record>
std::vector<Record> Summarize(const ServerAddress& server, const Selection& rows,
                              std::span<const Text> columns, std::int32_t flags,
                              std::span<const double> from = {}, std::span<const double> to = {}) {
  const Text names = JoinNames(columns);
  QJPLIM_SUMMARY_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  parameters.summaryFlags = flags;
  parameters.min12binCount = static_cast<std::int32_t>(from.size());
  parameters.max12binCount = static_cast<std::int32_t>(to.size());

  Connection connection(server);
  Ask(connection, 8, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Write(std::as_bytes(from));
  connection.Write(std::as_bytes(to));
  connection.Expect();
  const auto count = connection.Read<std::int32_t>();
  return connection.Read<std::vector<Record>>(count);
}

}  // namespace

std::int64_t AskNumRows(const ServerAddress& server, const Selection& rows) {
  Connection connection(server);
  Ask(connection, 18, rows);
  connection.Expect();
  return connection.Read<std::int64_t>();
}

std::vector<ColumnInfo> AskColumnInfo(const ServerAddress& server, const std::string& table) {
  Connection connection(server);
  Ask(connection, 13, {table});
  connection.Expect();
  std::vector<ColumnInfo> columns(static_cast<std::size_t>(connection.Read<std::int32_t>()));
  for (auto& [record, label] : columns) {
    record = connection.Read<QJPLIM_COLINFO>();
    label = connection.Read<Text>(record.labelLength);
  }
  return columns;
}

std::vector<QJPLIM_VARINFO> AskSummary(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns) {
  return Summarize<QJPLIM_VARINFO>(server, rows, columns, 0);
}

std::vector<QJPLIM_VARINFO_12BIN> AskTwelveBins(const ServerAddress& server, const Selection& rows,
                                                std::span<const Text> columns, std::span<const double> from,
                                                std::span<const double> to) {
  return Summarize<QJPLIM_VARINFO_12BIN>(server, rows, columns, QJPLIM_SUMMARY_PARMS::kTwelveBins, from, to);
}

}  // namespace zolt
