// Actions that describe columns and what is in them.
#pragma once

#include "request/request.h"

namespace zolt {

Status ClassLevels(RequestContext& ccx);
Status ColumnInfo(RequestContext& ccx);
Status Correlation(RequestContext& ccx);
Status CrossTab(RequestContext& ccx);
Status Dimensioninfo(RequestContext& ccx);
Status ForecastSeries(RequestContext& ccx);
Status AskToForecast(RequestContext& ccx);  // series that no table has
Status Frequency(RequestContext& ccx);
Status MDSummary(RequestContext& ccx);
Status NumRows(RequestContext& ccx);
Status ParallelCoord(RequestContext& ccx);
Status RealScatterPlot(RequestContext& ccx);
Status RegCorr(RequestContext& ccx);
Status Regression(RequestContext& ccx);
Status ScatterPlot(RequestContext& ccx);
Status ScatterPlotMatrix(RequestContext& ccx);
Status Summary(RequestContext& ccx);

}  // namespace zolt
