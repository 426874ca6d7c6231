// What columns will be, as a server forecasts them. Failures are thrown, as by a connection.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "actions/stats/forecast_wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

struct FutureWanted {
  std::vector<Text> columns{};  // none: all numbers but the time
  Text time{};
  Text format{};           // such as MONYY7., whose texts are the periods; none: that of the time
  std::int32_t ahead = 0;  // periods; 0: 6
  std::int32_t tail = 0;   // only so many of the last periods count; 0: all
  double alpha = 0.05;     // the share of values beyond the limits
  std::vector<std::int32_t> aggregators{};  // of the values in one period; none: the mean
  std::vector<std::uint8_t> roles{};        // 1: the column helps to explain the others
  std::vector<XVarRecord> companions{};     // further columns of the rows that the client brings
  std::uint32_t flags = 0;                  // more of ForecastParms
};

// "Forecast" for each column, and before it "ForecastInfo" if the flags ask for it.
std::vector<QJTable> AskForecasts(const ServerAddress& server, const Selection& rows,
                                  const FutureWanted& wanted);

// The same for series that no table has: rows with a time, in ascending order, and a value for each column.
std::vector<QJTable> AskForecasts(const ServerAddress& server, FutureWanted wanted,
                                  std::span<const std::vector<double>> blocks);

// The same for each partition of a table, as temporary tables.
struct KeptForecasts {
  QJTable summary;
  std::vector<std::string> tables;  // the information if it is wanted, then the predictions
};
KeptForecasts AskForecastTables(const ServerAddress& server, const Selection& rows,
                                const FutureWanted& wanted);

}  // namespace zolt
