// What a client wants to know of the future, and what is found for it.
#pragma once

#include <string_view>
#include <vector>

#include "actions/stats/forecast_wire.h"
#include "engines/forecast/calendar.h"
#include "engines/forecast/forecast.h"
#include "request/parameters.h"

namespace zolt {

struct ForecastQuestion : ForecastParms {
  int clientLevel = 0;
  bool hasTable = true;
  bool saysHowItWrites = false;
  std::vector<const qjVar*> columns;
  std::vector<std::int32_t> aggregators;  // one for each column, after Settle
  std::vector<std::uint8_t> roles;        // the same
  std::vector<XVarRecord> companions;
  std::int32_t roleCount = 0;
  double alpha = 0;
  RepresentationDescriptor representation{};  // of the client, if its series come with the request
  const qjVar* time = nullptr;
  FormatRecord timeShown;  // the texts are the periods

  void Describe(ParameterList& list);
  // Checks all that was read and puts in what it leaves out.
  Status Settle(RequestContext& ccx);

  bool Has(std::uint32_t flag) const { return forecastFlags & flag; }
  std::vector<std::size_t> Series() const { return ColumnsThatHelp(false); }  // places among the columns
  std::vector<std::size_t> Helpers() const { return ColumnsThatHelp(true); }
  // Whether the client waits for a table of what helps.
  bool ShowsHelpers() const { return Has(kHelpers) || (Has(kClientSeries) && Has(kCompanions)); }

 private:
  Status SettleNames(RequestContext& ccx);
  Status SettleOwnNames();
  Status SettleCompanions();
  std::vector<std::size_t> ColumnsThatHelp(bool doHelp) const;

  std::vector<Text> names;      // of the series that the client brings
  std::vector<qjVar> ownNamed;  // the same, and the time behind them
};

// How clients know the statistic that makes the value of a period.
struct AggregatorName {
  std::int32_t code;
  TextView text;    // as wide as old clients expect some of them
  TextView inName;  // of a column
};
const AggregatorName& NameOfAggregator(std::int32_t code);

// One series with its future, period by period.
struct SeriesFuture {
  std::vector<double> actual;  // missing for those ahead
  Forecast forecast;
  std::size_t stamps = 0, known = 0;  // periods that have rows, and a value
  std::size_t begin = 0, end = 0;     // which periods the client wants
};
// Those of one group.
struct GroupFuture {
  std::vector<double> times;
  std::vector<Helper> helpers;
  std::vector<SeriesFuture> series;
};

}  // namespace zolt
