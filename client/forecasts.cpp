#include "client/forecasts.h"

#include <array>
#include <optional>
#include <stdexcept>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"

namespace zolt {
namespace {

Connection SendQuery(const ServerAddress& server, const Selection& rows, const ForecastRequest& wanted) {
  ForecastParms parameters{};
  parameters.forecastFlags = wanted.flags | ForecastParms::kAlpha;
  if (!wanted.roles.empty()) parameters.forecastFlags |= ForecastParms::kCovariates;
  if (!wanted.companions.empty()) parameters.forecastFlags |= ForecastParms::kCompanions;
  parameters.lead = wanted.ahead;
  parameters.tail = wanted.tail;
  parameters.aggregatorCount = static_cast<std::int32_t>(wanted.aggregators.size());
  FillColumn(parameters.timeVar, wanted.time);
  FillField(parameters.timeFormat, wanted.format);
  Connection connection(server);
  Ask(connection, action::forecast, rows);
  WriteWithNames(connection, parameters, wanted.columns);
  connection.Write(std::as_bytes(std::span(wanted.aggregators)));
  if (parameters.forecastFlags & (ForecastParms::kCovariates | ForecastParms::kCompanions)) {
    connection.Write(static_cast<std::int32_t>(wanted.roles.size()));
    connection.Write(std::as_bytes(std::span(wanted.roles)));
  }
  connection.Write(wanted.alpha);
  if (parameters.forecastFlags & ForecastParms::kCompanions) {
    connection.Write(static_cast<std::int32_t>(wanted.companions.size()));
    connection.Write(std::as_bytes(std::span(wanted.companions)));
  }
  return connection;
}

}  // namespace

std::vector<QJTable> AskForecasts(const ServerAddress& server, const Selection& rows,
                                  const ForecastRequest& wanted) {
  Connection connection = SendQuery(server, rows, wanted);
  connection.Expect();
  return ReadTables(connection, connection.Read<std::array<std::int32_t, 5>>()[3]);
}

std::vector<QJTable> AskForecasts(const ServerAddress& server, ForecastRequest wanted,
                                  std::span<const std::vector<double>> blocks) {
  wanted.flags |= ForecastParms::kClientSeries;
  Connection connection = SendQuery(server, {}, wanted);
  connection.Expect();
  const std::size_t width = 1 + wanted.columns.size() + wanted.companions.size();
  for (const std::vector<double>& block : blocks) {
    connection.Write(static_cast<std::int32_t>(block.size() / width));
    connection.Expect();
    connection.Write(std::as_bytes(std::span(block)));
  }
  connection.Write(std::int32_t{0});
  connection.Expect();
  return ReadTables(connection, connection.Read<std::array<std::int32_t, 5>>()[3]);
}

SavedForecasts AskForecastTables(const ServerAddress& server, const Selection& rows,
                                 const ForecastRequest& wanted) {
  Selection byPartition = rows;
  byPartition.by.flags |= flag::byPartition;
  Connection connection = SendQuery(server, byPartition, wanted);
  connection.Expect();
  return {ReadSingleTable(connection, U"ForecastSummary"), ReadIdentities(connection)};
}

}  // namespace zolt
