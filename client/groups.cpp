#include "client/groups.h"

#include <cstdlib>
#include <utility>

#include "actions/groups/wire.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Overwrites the values of the previous group.
void ReadDistinct(Connection& connection, std::int32_t count, std::vector<DistinctValues>& columns) {
  for (std::size_t i = 0; std::cmp_less(i, count); ++i) {
    const auto record = connection.Read<QJPLIM_DISTINCT_COUNT>();
    if (i == columns.size()) columns.push_back({Text(FieldText(record.name)), 0, 0, false});
    columns[i].distinct = std::abs(record.distinct);
    columns[i].missing = record.missing;
    columns[i].isLimited = record.distinct < 0;
  }
}

// Returns when the server has accepted the request.
Connection AskGroupBy(const ServerAddress& server, const Selection& rows, const GroupsRequest& query) {
  const Text formats = JoinNames(rows.by.formats);
  const Ranking& ranking = query.ranking;
  QJPLIM_GROUPBY_PARMS parameters{};
  parameters.weightVarChars = static_cast<std::int32_t>(ranking.weight.size());
  parameters.scoreVarChars = static_cast<std::int32_t>(ranking.score.size());
  parameters.aggregator = ranking.statistic;
  parameters.order = ranking.by;
  parameters.lowerScore = query.lowestScore;
  parameters.upperScore = query.highestScore;
  parameters.flags = GroupBySpec::kWithLowerScore | GroupBySpec::kWithUpperScore |
                     GroupBySpec::kWithLowerKey | GroupBySpec::kWithUpperKey |
                     (query.areLargest ? GroupBySpec::kLargestScores : 0);
  parameters.limit = query.most;

  Selection selection = rows;  // the names are sent with the parameters
  selection.by.columns.clear();
  selection.by.formats.clear();
  QJPLIM_MULTITABLE options{};
  options.formatNamesLength = static_cast<std::int32_t>(formats.size());
  Connection connection(server);
  Ask(connection, MakeHeader(action::groupBy, rows.table), selection, &options, formats);
  const std::string lowest = connection.FromUtf8(query.lowestKey),
                    highest = connection.FromUtf8(query.highestKey), keys = lowest + highest;
  parameters.lowerKeyLength = static_cast<std::int32_t>(lowest.size());
  parameters.upperKeyLength = static_cast<std::int32_t>(highest.size());
  WriteWithNames(connection, parameters, rows.by.columns);
  connection.WriteText(ranking.weight + ranking.score);
  connection.Write(std::as_bytes(std::span(keys)));
  connection.Expect();
  return connection;
}

}  // namespace

std::vector<DistinctInGroup> AskDistinct(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns, std::span<const Text> formats,
                                         std::int32_t most) {
  std::vector<DistinctInGroup> groups;
  AskDistinct(server, rows, columns, formats, most,
              [&](const DistinctInGroup& group) { groups.push_back(group); });
  return groups;
}

void AskDistinct(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                 std::span<const Text> formats, std::int32_t most, const TakeDistinct& take) {
  const Text formatNames = JoinNames(formats);
  QJPLIM_DISTINCT_COUNT_PARMS parameters{};
  parameters.formatNameChars = static_cast<std::int32_t>(formatNames.size());
  QJPLIM_ACTION header = MakeHeader(action::distinctCount, rows.table);
  header.subAction = most;

  Connection connection(server);
  Ask(connection, header, rows);
  WriteWithNames(connection, parameters, columns);
  connection.WriteText(formatNames);
  connection.Expect();
  const bool isChosen = !rows.by.chosen.table.empty();
  if (isChosen) (void)ReadGroupNames(connection);
  const auto count = connection.Read<std::int32_t>();
  DistinctInGroup group;
  const bool isByPartition = rows.by.flags & flag::byPartition || rows.by.flags2 & flag2::partitionKey;
  if (rows.by.columns.empty() && !isChosen && !isByPartition) {
    ReadDistinct(connection, count, group.columns);
    return take(group);
  }
  const auto columnCount = connection.Read<std::int32_t>();
  for (std::int32_t i = 0; i < count; ++i) {
    SplitKeys(connection.InUtf8(connection.Read<std::string>(connection.Read<std::int32_t>())), group.keys);
    ReadDistinct(connection, columnCount, group.columns);
    take(group);
  }
}

std::vector<TopValues> AskTop(const ServerAddress& server, const Selection& rows,
                              const TopValuesRequest& query) {
  const Text formats = JoinNames(query.formats);
  const Ranking& ranking = query.ranking;
  QJPLIM_TOPK_PARMS parameters{};
  parameters.formatNameChars = static_cast<std::int32_t>(formats.size());
  parameters.freqVarLength = FillField(parameters.freqVar, ranking.weight);
  parameters.weightVarLength = FillField(parameters.weightVar, ranking.score);
  parameters.k1 = query.largest;
  parameters.k2 = query.smallest;
  parameters.tieSlots = query.ties;
  parameters.aggregatorFlags = ranking.statistic;
  parameters.order = ranking.by;
  parameters.combined = query.areTogether;

  Connection connection(server);
  Ask(connection, action::topK, rows);
  WriteWithNames(connection, parameters, query.columns);
  connection.WriteText(formats);
  connection.Expect();
  std::vector<TopValues> lists(connection.ReadCount());
  for (auto& [name, tables] : lists) {
    name = connection.Read<Text>(connection.Read<std::int32_t>());
    tables = ReadTables(connection, connection.Read<std::int32_t>());
    for (const QJTable& table : tables) {
      const bool hasScores = ranking.by != Ranking::Value && table.Name() != U"MISC";
      if (hasScores) CheckShape(table, {.first = "tn.n"});
    }
  }
  return lists;
}

ListedGroups AskGroups(const ServerAddress& server, const Selection& rows, const GroupsRequest& query) {
  Connection connection = AskGroupBy(server, rows, query);
  (void)connection.Read<std::int32_t>();
  const auto record = connection.Read<QJPLIM_GROUPBY>();
  (void)connection.Read<Text>(record.varNameChars);
  std::vector<QJTable> tables = ReadQJTabs(connection);
  if (tables.empty()) throw std::runtime_error("The server sent no result table.");
  // Columns: rank, keys, and a score unless groups are ranked by key.
  const std::string shape = 'n' + std::string(rows.by.columns.size(), 't');
  CheckShape(tables.front(), {query.ranking.by == Ranking::Value ? shape : shape + 'n'});
  return {record.groups, std::move(tables.front())};
}

std::string AskGroupTable(const ServerAddress& server, const Selection& rows, const Ranking& ranking) {
  Connection connection = AskGroupBy(server, AsTable(rows), {.ranking = ranking});
  return ReadTableName(connection);
}

QJTable AskPartitionDistinct(const ServerAddress& server, const Selection& rows,
                             std::span<const Text> columns, std::int64_t most) {
  QJPLIM_PART_DISTINCT_PARMS parameters{};
  parameters.maxDistinct = most;
  Connection connection(server);
  Ask(connection, action::partDistinct, rows);
  WriteWithNames(connection, parameters, columns);
  connection.Expect();
  return ReadSingleTable(connection, U"PartDistinct");
}

}  // namespace zolt
