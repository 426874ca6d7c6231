#include "client/selection.h"

#include "client/column_field.h"
#include "host/api/missing.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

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

void DescribeGroups(const Grouping& by, const Text& names, const Text& formats, QJPLIM_ACTION& header) {
  header.groupCount = static_cast<std::int32_t>(by.columns.size());
  header.groupLength = static_cast<std::int32_t>(names.size());
  header.secondListLength = static_cast<std::int32_t>(formats.size());
  header.resultLimit = by.most;
  if (by.mergeLimit != 0) header.subAction = by.mergeLimit;
  header.mergeBins = by.bins;
  header.flags |= by.flags;
  header.flags2 |= by.flags2;
  if (by.withMissing) header.flags |= flag::keepMissing;
  if (!by.order.empty()) header.flags |= flag::orderBy;
}

void WriteOrder(Connection& connection, const std::vector<Grouping::Order>& order) {
  std::vector<Text> columns;
  for (const Grouping::Order& item : order) columns.push_back(item.column);
  const Text names = JoinNames(columns);
  connection.Write(static_cast<std::int32_t>(order.size()));
  connection.Write(static_cast<std::int32_t>(names.size()));
  connection.WriteText(names);
  for (const Grouping::Order& item : order) connection.Write(std::int8_t{item.isDescending});
  for (const Grouping::Order& item : order) connection.Write(item.aggregator);
}

void WriteTables(Connection& connection, const std::vector<std::string>& names, QJPLIM_MULTITABLE tables,
                 const Text& formats) {
  const std::string list = JoinTexts(names);
  if (!names.empty()) tables.namesLength = static_cast<std::int32_t>(list.size());
  connection.Write(tables);
  connection.WriteText(formats);
  connection.Write(std::as_bytes(std::span(list)));
}

void WriteChosen(Connection& connection, const Grouping::Chosen& chosen) {
  GroupBySpec specification{};
  specification.lowerScore = specification.upperScore = kMissing;
  specification.flags = chosen.isLargest ? GroupBySpec::kLargestScores : 0;
  specification.limit = chosen.most;
  connection.Write(specification);  // the table is the first one of the further tables
}

}  // namespace

void Ask(Connection& connection, std::int32_t action, const Selection& rows, std::int32_t actionCount) {
  QJPLIM_ACTION header = MakeHeader(action, rows.table);
  header.actionCount = actionCount;
  Ask(connection, header, rows);
}

void Ask(Connection& connection, QJPLIM_ACTION header, const Selection& rows,
         const QJPLIM_MULTITABLE* options, const Text& optionFormats) {
  connection.SetTable(rows.table);
  const Text groupNames = JoinNames(rows.by.columns), groupFormats = JoinNames(rows.by.formats);
  header.whereLength = static_cast<std::int32_t>(rows.where.size());
  if (rows.asOtherClient) header.flags2 &= ~flag2::zoltClient;
  if (!rows.columns.empty()) header.flags |= flag::computedColumns;
  std::vector<std::string> tables = rows.furtherTables;
  const Grouping::Chosen& chosen = rows.by.chosen;
  if (!chosen.table.empty()) {
    header.flags2 |= flag2::groupBySpecification;
    tables.insert(tables.begin(), chosen.table);
  }
  if (options || !tables.empty()) header.flags2 |= flag2::multiTable;
  DescribeGroups(rows.by, groupNames, groupFormats, header);
  FillColumn(header.firstColumn, rows.first);
  FillColumn(header.secondColumn, rows.second);
  connection.Write(header);
  connection.WriteText(rows.where);
  connection.WriteText(groupNames);
  connection.WriteText(groupFormats);
  if (!rows.by.order.empty()) WriteOrder(connection, rows.by.order);
  if (!rows.columns.empty()) WriteColumns(connection, rows);
  connection.AddRead(tables);
  if (options || !tables.empty()) {
    WriteTables(connection, tables, options ? *options : QJPLIM_MULTITABLE(), optionFormats);
  }
  if (!chosen.table.empty()) WriteChosen(connection, chosen);
  connection.Authenticate();
}

std::vector<Text> ReadGroupNames(Connection& connection) {
  if (connection.Read<std::int32_t>() == 0) return {};
  const auto list = connection.Read<Text>(connection.Read<std::int32_t>());
  std::vector<Text> names;
  for (TextView rest = list; !rest.empty();) names.emplace_back(TakeName(rest));
  return names;
}

Text JoinNames(std::span<const Text> names) {
  Text list;
  for (const Text& name : names) (list += name) += U'\0';
  return list;
}

void SplitKeys(std::string_view keys, std::vector<std::string>& texts) {
  std::size_t count = 0;
  for (; !keys.empty(); ++count) {
    if (count == texts.size()) texts.emplace_back();
    texts[count] = TakeText(keys);
  }
  texts.resize(count);
}

}  // namespace zolt
