#include "client/statistics.h"

namespace zolt {
namespace {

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
  Ask(connection, action::summary, rows);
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
  Ask(connection, action::numRows, rows);
  connection.Expect();
  return connection.Read<std::int64_t>();
}

std::vector<ColumnInfo> AskColumnInfo(const ServerAddress& server, const std::string& table) {
  Connection connection(server);
  Ask(connection, action::columnInfo, {table});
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
