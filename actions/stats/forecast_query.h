// Parameters and results of forecasts.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "actions/stats/forecast_wire.h"
#include "actions/stats/wire.h"
#include "engines/forecast/calendar.h"
#include "engines/forecast/forecast.h"
#include "host/api/missing.h"
#include "request/parameters.h"

namespace zolt {

struct ForecastQuery : ForecastParms {
  int clientLevel = 0;
  bool hasTable = true;
  bool hasRepresentation = false;
  std::vector<const qjVar*> columns;
  std::vector<std::int32_t> aggregators;  // one for each column, when defaults have been filled in
  std::vector<std::uint8_t> roles;        // like `aggregators`
  std::vector<XVarRecord> companions;
  std::int32_t roleCount = 0;
  double alpha = 0;
  RepresentationDescriptor representation{};  // of the client, if it sends series
  const qjVar* time = nullptr;
  FormatRecord timeShown;  // defines the periods

  void Describe(ParameterList& list);
  // Checks the parameters and fills in defaults.
  Status CheckAndComplete(RequestContext& ccx);

  // Whether the values of a column are numbers of rows, which are 0 for periods without rows. Other clients
  // treat them as missing.
  bool IsCount(std::size_t column) const { return countsGaps && aggregators[column] == statistic::n; }
  bool HasCounts() const { return countsGaps && std::ranges::count(aggregators, statistic::n) > 0; }
  bool Has(std::uint32_t flag) const { return forecastFlags & flag; }
  std::vector<std::size_t> Series() const { return FindColumns(false); }  // indexes of columns
  std::vector<std::size_t> Covariates() const { return FindColumns(true); }
  // Returns whether the client expects a table of covariates.
  bool ShowsCovariates() const { return Has(kCovariates) || (Has(kClientSeries) && Has(kCompanions)); }

 private:
  Status FindNames(RequestContext& ccx);
  Status FindClientNames();
  Status AddCompanions();
  std::vector<std::size_t> FindColumns(bool wantsCovariates) const;

  bool countsGaps = false;
  std::vector<Text> names;           // of the series that the client sends
  std::vector<qjVar> clientColumns;  // the series, followed by the time column
};

// Names of the statistic that gives a period its value.
struct AggregatorName {
  std::int32_t code;
  TextView text;    // padded as old clients expect it
  TextView inName;  // part of column names
};
const AggregatorName& NameOfAggregator(std::int32_t code);

// A time series with its forecast. The vectors have one element for each period.
struct SeriesForecast {
  std::vector<double> actual;  // missing for future periods
  Forecast forecast;
  std::size_t stamps = 0, known = 0;  // numbers of periods with rows, and with values
  std::size_t begin = 0, end = 0;     // range of periods that the client wants
  std::string_view interval;          // such as HOUR
  double unusualTime = kMissing;      // where the period of the last value begins, if that is unusual
  double strayTime = kMissing;        // was left out, since it is far from all others
  double incompleteTime = kMissing;   // where the first period began that was left out as incomplete
  double earlyTime = kMissing;        // where the last period with rows began, if the table ends later
};
// Forecasts of one group.
struct GroupForecasts {
  std::vector<double> times;
  std::vector<Covariate> covariates;
  std::vector<SeriesForecast> series;
};

}  // namespace zolt
