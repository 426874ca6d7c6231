#include "actions/stats/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::stats {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::summary, "Summary", Counted, Summary, TableUse::Read, FromGeneral, GivesTable::OfGroups},
      {action::forecast, "Forecast", Counted, ForecastSeries, TableUse::Read, FromGeneral, GivesTable::Never,
       AskToForecast},
      {action::frequency, "Frequency", Counted, Frequency, TableUse::Read, FromGeneral},
      {action::regression, "Regression", Counted, Regression, TableUse::Read, FromGeneral},
      {action::correlation, "Correlation", Counted, Correlation, TableUse::Read, FromGeneral},
      {action::columnInfo, "ColumnInfo", Counted, ColumnInfo, TableUse::Read, FromGeneral},
      {action::scatterPlot, "ScatterPlot", Counted, ScatterPlot, TableUse::Read, FromGeneral},
      {action::scatterPlotMatrix, "ScatterPlotMatrix", Counted, ScatterPlotMatrix, TableUse::Read,
       FromGeneral},
      {action::numRows, "NumRows", Counted, NumRows, TableUse::Read, FromGeneral},
      {action::classLevels, "ClassLevels", Counted, ClassLevels, TableUse::Read, FromGeneral},
      {action::regCorr, "RegCorr", Counted, RegCorr, TableUse::Read, FromGeneral},
      {action::dimensionInfo, "Dimensioninfo", Counted, Dimensioninfo, TableUse::Read, FromGeneral},
      {action::mdSummary, "MDSummary", Counted, MDSummary, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::crossTab, "CrossTab", Counted, CrossTab, TableUse::Read, FromGeneral, GivesTable::OfGroups},
      {action::realScatterPlot, "RealScatterPlot", Counted, RealScatterPlot, TableUse::Read, FromGeneral},
      {action::parallelCoord, "ParallelCoord", Counted, ParallelCoord, TableUse::Read, FromGeneral},
  };
  return kActions;
}

}  // namespace zolt::stats
