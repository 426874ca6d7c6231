#include "client/aggregates.h"

#include <algorithm>
#include <array>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"

namespace zolt {
namespace {

void WriteItem(Connection& connection, const RequestedAggregate& wanted) {
  const Text* const texts[] = {&wanted.lowestText, &wanted.highestText, &wanted.thresholdText};
  AggItemParms item{};
  FillColumn(item.varName, wanted.column);
  FillField(item.formatName, wanted.format);
  item.aggregator = wanted.aggregator;
  item.percentileCount = static_cast<std::int32_t>(wanted.percentiles.size());
  item.rangeLow = wanted.lowest;
  item.rangeHigh = wanted.highest;
  item.threshold = wanted.threshold;
  if (wanted.missingNumber || !wanted.missingText.empty()) {
    item.missingType = AggItemParms::kGivenMissing;
    item.doubleMissingValue = wanted.missingNumber.value_or(kMissing);
    item.stringMissingLength = static_cast<std::int32_t>(wanted.missingText.size());
  }
  for (std::size_t i = 0; i < std::size(texts); ++i) {
    item.textLengths[i] = static_cast<std::int32_t>(texts[i]->size());
  }
  connection.Write(item);
  connection.Write(std::as_bytes(std::span(wanted.percentiles)));
  connection.WriteText(wanted.missingText);
  for (const Text* const text : texts) connection.WriteText(*text);
}

Connection SendQuery(const ServerAddress& server, const Selection& rows, const AggregateRequest& query) {
  const Text smallest = JoinNames(query.smallest), names = JoinNames(query.names);
  AggregateParms parameters = query.steps;
  parameters.itemCount = static_cast<std::int32_t>(query.items.size());
  parameters.edgeIdLength = static_cast<std::int32_t>(query.edge.size());
  parameters.textLengths[0] = static_cast<std::int32_t>(smallest.size());
  parameters.textLengths[1] = static_cast<std::int32_t>(names.size());
  Connection connection(server);
  Ask(connection, action::aggregate, rows);
  connection.Write(parameters);
  for (const RequestedAggregate& each : query.items) WriteItem(connection, each);
  connection.WriteText(query.edge + smallest + names);
  connection.Expect();
  return connection;
}

}  // namespace

AggregateParms AggregateRequest::WithoutSteps() {
  AggregateParms steps{};
  steps.alignType = 1;
  for (double* const each :
       {&steps.binStart, &steps.binEnd, &steps.subBinOffset, &steps.subBinWidth, &steps.idStart, &steps.idEnd,
        &steps.windowBeforeBin, &steps.windowAfterBin, &steps.windowBinStart, &steps.windowBinEnd,
        &steps.windowSubBinOffset, &steps.windowSubBinWidth, &steps.idOffsetBinStart, &steps.idOffsetBinEnd,
        &steps.dateReference, &steps.dateReference2}) {
    *each = kMissing;
  }
  return steps;
}

AggregateRequest& AggregateRequest::Every(const Text& time, const Text& interval, const Text& window) {
  const auto put = [](auto& field, const Text& name) {
    std::ranges::fill(field, 0);
    FillField(field, name);
  };
  std::ranges::fill(steps.idVarName, 0);
  FillColumn(steps.idVarName, time);
  put(steps.intervalName, interval);
  put(steps.windowIntervalName, window);
  return *this;
}

std::vector<QJTable> AskAggregates(const ServerAddress& server, const Selection& rows,
                                   const AggregateRequest& query) {
  Connection connection = SendQuery(server, rows, query);
  return ReadTableSet(connection);
}

std::string AskAggregateTable(const ServerAddress& server, const Selection& rows,
                              const AggregateRequest& query) {
  Connection connection = SendQuery(server, AsTable(rows), query);
  (void)ReadTableSet(connection);  // present only if there are no groups
  return ReadTableName(connection);
}

}  // namespace zolt
