// Actions that return statistics and descriptions of columns.
#include "request/action.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {
// ActionFunction is a function type, so this declares functions and not variables. They belong to
// zolt and not to zolt::stats, and the table below can name them from there.
ActionFunction RequestRightToForecast, ClassLevels, ColumnInfo, Correlation, CrossTab, Dimensioninfo,
    ForecastSeries, Frequency, MDSummary, NumRows, ParallelCoord, RealScatterPlot, RegCorr, Regression,
    ScatterPlot, ScatterPlotMatrix, Summary;
}

namespace zolt::stats {
namespace {

// The client may send the series itself.
TableAccess AccessToForecast(const QJPLIM_ACTION& header) {
  // Without a table name there is nothing to open, so no access is requested; otherwise the table
  // is only read.
  return {header.TableName().empty() ? TableUse::None : TableUse::Read};
}

}  // namespace

// The result refers to the static array and remains valid after the call. A new action needs a
// declaration above and an entry here.
std::span<const Action> Actions() {
  using enum Action::Effort;
  // Members that an entry doesn't name keep the defaults of Action. Those that are named must be
  // in the order of their declaration there, as C++ requires. Forecast is the one entry that has
  // to ask for a right first, and the one whose table access depends on the request.
  static constexpr Action kActions[] = {
      {.code = action::summary,
       .name = "Summary",
       .run = Summary,
       .result = TableResult::OfGroups,
       .isPlain = true,
       .effort = Little},
      {.code = action::forecast,
       .name = "Forecast",
       .run = ForecastSeries,
       .ask = RequestRightToForecast,
       .accessFor = AccessToForecast},
      {.code = action::frequency, .name = "Frequency", .run = Frequency, .effort = Little},
      {.code = action::regression, .name = "Regression", .run = Regression},
      {.code = action::correlation, .name = "Correlation", .run = Correlation, .effort = Little},
      {.code = action::columnInfo,
       .name = "ColumnInfo",
       .run = ColumnInfo,
       .isPlain = true,
       .effort = Little},
      {.code = action::scatterPlot, .name = "ScatterPlot", .run = ScatterPlot},
      {.code = action::scatterPlotMatrix, .name = "ScatterPlotMatrix", .run = ScatterPlotMatrix},
      {.code = action::numRows, .name = "NumRows", .run = NumRows, .isPlain = true, .effort = Little},
      {.code = action::classLevels, .name = "ClassLevels", .run = ClassLevels},
      {.code = action::regCorr, .name = "RegCorr", .run = RegCorr},
      {.code = action::dimensionInfo, .name = "Dimensioninfo", .run = Dimensioninfo},
      {.code = action::mdSummary, .name = "MDSummary", .run = MDSummary, .result = TableResult::Always},
      {.code = action::crossTab,
       .name = "CrossTab",
       .run = CrossTab,
       .result = TableResult::OfGroups,
       .effort = Little},
      {.code = action::realScatterPlot, .name = "RealScatterPlot", .run = RealScatterPlot},
      {.code = action::parallelCoord, .name = "ParallelCoord", .run = ParallelCoord},
  };
  return kActions;
}

}  // namespace zolt::stats
