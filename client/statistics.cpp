#include "client/statistics.h"

#include <algorithm>

#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Returns when the server has accepted the request. The number of records follows.
Connection AskForSummary(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                         std::int32_t flags, std::span<const double> from = {},
                         std::span<const double> to = {}, const QJPLIM_MULTITABLE* options = nullptr) {
  QJPLIM_SUMMARY_PARMS parameters{};
  parameters.summaryFlags = flags;
  parameters.min12binCount = static_cast<std::int32_t>(from.size());
  parameters.max12binCount = static_cast<std::int32_t>(to.size());

  Connection connection(server);
  Ask(connection, MakeHeader(action::summary, rows.table), rows, options);
  WriteWithNames(connection, parameters, columns);
  connection.Write(std::as_bytes(from));
  connection.Write(std::as_bytes(to));
  connection.Expect();
  return connection;
}

void ReadGroups(Connection& connection, std::span<const Text> columns, const TakeGroup& take) {
  GroupStatistics group;
  const auto isWhole = [&](const QJPLIM_VARINFO& next) {
    const auto& begun = group.columns;  // groups may have identical formatted keys
    if (begun.empty()) return false;
    return columns.empty() ? FieldText(next.name) == FieldText(begun.front().name)
                           : begun.size() == columns.size();
  };
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    const auto record = connection.Read<QJPLIM_VARINFO>();
    const auto key = connection.Read<std::string>(record.keyLength);
    if (isWhole(record)) {
      take(group);
      group.columns.clear();
    }
    if (group.columns.empty()) SplitKeys(connection.InUtf8(key), group.keys);
    group.columns.push_back(record);
  }
  if (!group.columns.empty()) take(group);
}

Connection AskForMDSummary(const ServerAddress& server, const Selection& rows,
                           std::span<const GroupingSet> sets, std::span<const Text> columns) {
  QJPLIM_MDSUMMARY_PARMS parameters{};
  parameters.setCount = static_cast<std::int32_t>(sets.size());
  Connection connection(server);
  Ask(connection, action::mdSummary, rows);
  WriteWithNames(connection, parameters, columns);
  for (const GroupingSet& set : sets) {
    const Text keys = JoinNames(set.columns), formats = JoinNames(set.formats);
    QJPLIM_GROUPBY_SET record{};
    record.varNameChars = static_cast<std::int32_t>(keys.size());
    record.formatNameChars = static_cast<std::int32_t>(formats.size());
    record.whereChars = static_cast<std::int32_t>(set.where.size());
    connection.Write(record);
    connection.WriteText(keys + formats + set.where);
  }
  connection.Expect();
  return connection;
}

}  // namespace

std::vector<QJPLIM_VARINFO> AskSummary(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns) {
  Connection connection = AskForSummary(server, rows, columns, 0);
  return connection.Read<std::vector<QJPLIM_VARINFO>>(connection.Read<std::int32_t>());
}

std::vector<GroupStatistics> AskGroupSummary(const ServerAddress& server, const Selection& rows,
                                             std::span<const Text> columns) {
  std::vector<GroupStatistics> groups;
  AskGroupSummary(server, rows, columns, [&](const GroupStatistics& group) { groups.push_back(group); });
  return groups;
}

void AskGroupSummary(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                     const TakeGroup& take) {
  Connection connection = AskForSummary(server, rows, columns, 0);
  if (!rows.by.chosen.table.empty()) (void)ReadGroupNames(connection);
  ReadGroups(connection, columns, take);
}

std::vector<std::vector<GroupStatistics>> AskMDSummary(const ServerAddress& server, const Selection& rows,
                                                       std::span<const GroupingSet> sets,
                                                       std::span<const Text> columns) {
  Connection connection = AskForMDSummary(server, rows, sets, columns);
  std::vector<std::vector<GroupStatistics>> found(connection.ReadCount());
  for (auto& groups : found) {
    ReadGroups(connection, columns, [&](const GroupStatistics& group) { groups.push_back(group); });
  }
  return found;
}

std::string AskMDSummaryTable(const ServerAddress& server, const Selection& rows,
                              std::span<const GroupingSet> sets, std::span<const Text> columns) {
  Connection connection = AskForMDSummary(server, AsTable(rows), sets, columns);
  return ReadTableName(connection);
}

std::string AskSummaryTable(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                            SummaryRows form) {
  QJPLIM_MULTITABLE options{};
  if (form == SummaryRows::OfGroups) options.options = QJPLIM_MULTITABLE::kWideResult;
  Connection connection = AskForSummary(server, AsTable(rows), columns, 0, {}, {}, &options);
  return ReadTableName(connection);
}

std::vector<QJPLIM_VARINFO_12BIN> AskTwelveBins(const ServerAddress& server, const Selection& rows,
                                                std::span<const Text> columns, std::span<const double> from,
                                                std::span<const double> to) {
  Connection connection = AskForSummary(server, rows, columns, QJPLIM_SUMMARY_PARMS::kTwelveBins, from, to);
  return connection.Read<std::vector<QJPLIM_VARINFO_12BIN>>(connection.Read<std::int32_t>());
}

}  // namespace zolt
