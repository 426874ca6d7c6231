#include "client/frequencies.h"

#include <cstring>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

double NumberAt(const std::string& bytes, std::size_t place) {
  double value;
  std::memcpy(&value, bytes.data() + place * sizeof value, sizeof value);
  return value;
}

std::vector<std::vector<double>> ReadStatistics(Connection& connection, std::size_t codes,
                                                std::int32_t count) {
  std::vector<std::vector<double>> statistics(codes);
  for (auto& values : statistics) values = connection.Read<std::vector<double>>(count);
  return statistics;
}

CrossTabResult::Side ReadSide(Connection& connection, std::int32_t type, std::int32_t count,
                              std::int32_t valueWidth, std::int32_t labelWidth) {
  CrossTabResult::Side side;
  if (labelWidth == 0) {
    for (const std::int32_t length : connection.Read<std::vector<std::int32_t>>(count)) {
      side.labels.push_back(connection.InUtf8(connection.Read<std::string>(length)));
    }
    return side;
  }
  CheckReply(count == 0 || type != 1 || valueWidth == sizeof(double));
  const auto values = connection.Read<std::string>(std::int64_t{count} * valueWidth);
  const auto labels = connection.Read<std::string>(std::int64_t{count} * labelWidth);
  const auto width = static_cast<std::size_t>(labelWidth);
  for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i) {
    side.labels.push_back(connection.InUtf8(labels.substr(i * width, width)));
    if (type == 1) side.values.push_back(NumberAt(values, i));
  }
  return side;
}

// Each statistic has a value for each row and column, or for the cells that the table names.
void CheckCells(const CrossTabResult& table, const QJPLIM_CROSSTAB& record) {
  const std::int64_t height = std::max(record.rowCount, 1), width = std::max(record.colCount, 1);
  const bool isEmpty = record.cellCount == 0 && (record.rowCount == 0 || record.sparse);
  CheckReply(isEmpty || record.sparse || record.cellCount == height * width);
  CheckReply(!table.cells.empty() || (isEmpty && record.rowCount == 0));
  const auto isIn = [](std::int64_t size) {
    return [size](std::int32_t place) { return place >= 0 && place < size; };
  };
  CheckReply(std::ranges::all_of(table.cellRows, isIn(height)));
  CheckReply(std::ranges::all_of(table.cellColumns, isIn(width)));
}

CrossTabResult ReadTable(Connection& connection, std::int32_t margins) {
  const auto record = connection.Read<QJPLIM_CROSSTAB>();
  CrossTabResult table;
  table.codes = connection.Read<std::vector<std::int32_t>>(record.statCount);
  const std::size_t codes = table.codes.size();
  table.cells = ReadStatistics(connection, codes, record.cellCount);
  if (record.sparse) {
    table.cellRows = connection.Read<std::vector<std::int32_t>>(record.cellCount);
    table.cellColumns = connection.Read<std::vector<std::int32_t>>(record.cellCount);
  }
  table.rows =
      ReadSide(connection, record.rowType, record.rowCount, record.rowRawWidth, record.rowLabelWidth);
  table.columns =
      ReadSide(connection, record.colType, record.colCount, record.colRawWidth, record.colLabelWidth);
  CheckCells(table, record);
  table.key = SplitTexts(connection.InUtf8(connection.Read<std::string>(record.groupKeyLength)));
  using Parameters = QJPLIM_CROSSTAB_PARMS;
  if (margins & Parameters::kOfRows) {
    table.rows.statistics = ReadStatistics(connection, codes, record.rowCount);
  }
  if (margins & Parameters::kOfColumns) {
    table.columns.statistics = ReadStatistics(connection, codes, record.colCount);
  }
  if (margins & Parameters::kOfAll) table.totals = ReadStatistics(connection, codes, 1);
  table.measures = connection.Read<std::vector<AssociationRecord>>(record.measureCount);
  return table;
}

std::vector<ColumnLevels> ReadLevels(Connection& connection) {
  std::vector<ColumnLevels> all(connection.ReadCount());
  for (auto& [name, isNumeric, levels] : all) {
    const auto record = connection.Read<QJPLIM_CLASSINFO>();
    name = FieldText(record.name);
    isNumeric = record.type == 1;
    CheckReply(record.levels == 0 || !isNumeric || record.valueWidth == sizeof(double));
    const auto counts = connection.Read<std::vector<double>>(record.levels);
    const auto values = connection.Read<std::string>(std::int64_t{record.levels} * record.valueWidth);
    const auto texts = connection.Read<std::string>(std::int64_t{record.levels} * record.textWidth);
    const auto width = static_cast<std::size_t>(record.textWidth);
    for (std::size_t i = 0; i < counts.size(); ++i) {
      levels.push_back({connection.InUtf8(texts.substr(i * width, width)),
                        isNumeric ? NumberAt(values, i) : kMissing, counts[i]});
    }
  }
  return all;
}

}  // namespace

std::vector<ColumnLevels> AskFrequencies(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns, std::span<const Text> formats) {
  const Text formatNames = JoinNames(formats);
  QJPLIM_FREQ_PARMS parameters{};
  parameters.formatNameChars = static_cast<std::int32_t>(formatNames.size());
  Connection connection(server);
  Ask(connection, action::frequency, rows);
  WriteWithNames(connection, parameters, columns);
  connection.WriteText(formatNames);
  connection.Expect();
  return ReadLevels(connection);
}

std::vector<ColumnLevels> AskClassLevels(const ServerAddress& server, const std::string& table,
                                         const Text& column, const Text& where) {
  Connection connection(server);
  Ask(connection, action::classLevels, {.table = table, .where = where, .first = column});
  connection.Expect();
  return ReadLevels(connection);
}

namespace {

Connection AskForTables(const ServerAddress& server, const Selection& rows, const CrossTabRequest& query) {
  QJPLIM_CROSSTAB_PARMS parameters{};
  FillColumn(parameters.rowVar, query.rows.column);
  FillColumn(parameters.colVar, query.columns.column);
  FillColumn(parameters.weight, query.weight);
  FillField(parameters.rowFormatName, query.rows.format);
  FillField(parameters.colFormatName, query.columns.format);
  parameters.rowBins = query.rows.bins;
  parameters.colBins = query.columns.bins;
  parameters.rowMin = query.rows.lowest;
  parameters.rowMax = query.rows.highest;
  parameters.colMin = query.columns.lowest;
  parameters.colMax = query.columns.highest;
  parameters.aggregatorFlags = query.statistics;
  parameters.marginFlags = query.margins | parameters.kPackTexts;
  Connection connection(server);
  Ask(connection, action::crossTab, rows);
  connection.Write(parameters);
  connection.Expect();
  return connection;
}

}  // namespace

std::string AskCrossTabTable(const ServerAddress& server, const Selection& rows,
                             const CrossTabRequest& query) {
  Connection connection = AskForTables(server, AsTable(rows), query);
  return ReadTableName(connection);
}

std::vector<CrossTabResult> AskCrossTab(const ServerAddress& server, const Selection& rows,
                                        const CrossTabRequest& query) {
  Connection connection = AskForTables(server, rows, query);
  std::vector<CrossTabResult> tables(connection.ReadCount());
  for (CrossTabResult& table : tables) table = ReadTable(connection, query.margins);
  return tables;
}

}  // namespace zolt
