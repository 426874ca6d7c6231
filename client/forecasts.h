// Forecasts of time series. Errors are thrown as by Connection.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "actions/stats/forecast_wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

struct ForecastRequest {
  std::vector<Text> columns{};  // empty: all numeric columns but the time
  Text time{};
  Text format{};           // defines the periods, such as MONYY7.; empty: that of the time column
  std::int32_t ahead = 0;  // number of periods to forecast; 0: 6
  std::int32_t tail = 0;   // number of past periods to use; 0: all
  double alpha = 0.05;     // 1 - confidence level of the limits
  std::vector<std::int32_t> aggregators{};  // statistic for the values of a period; empty: the mean
  std::vector<std::uint8_t> roles{};        // 1: the column is a covariate
  std::vector<XVarRecord> companions{};     // further columns of series that the client sends
  std::uint32_t flags = 0;                  // further flags of ForecastParms
};

// Returns a table "Forecast" for each column, preceded by "ForecastInfo" if the flags request it.
std::vector<QJTable> AskForecasts(const ServerAddress& server, const Selection& rows,
                                  const ForecastRequest& wanted);

// Forecasts series that the client sends: rows with an ascending time and a value for each column.
std::vector<QJTable> AskForecasts(const ServerAddress& server, ForecastRequest wanted,
                                  std::span<const std::vector<double>> blocks);

// Forecasts each partition of a table, and saves the results as temporary tables.
struct SavedForecasts {
  QJTable summary;
  std::vector<std::string> tables;  // information, if requested, and forecasts
};
SavedForecasts AskForecastTables(const ServerAddress& server, const Selection& rows,
                                 const ForecastRequest& wanted);

}  // namespace zolt
