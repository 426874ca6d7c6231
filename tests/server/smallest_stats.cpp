#include "actions/stats/forecast_wire.h"
#include "actions/stats/frequency_wire.h"
#include "actions/stats/plot_wire.h"
#include "actions/stats/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kStats{
    {action::summary, RawBytes(QJPLIM_SUMMARY_PARMS{})},
    {action::frequency, RawBytes(QJPLIM_FREQ_PARMS{.varNameCount = 1, .varNameChars = 5}, U"kind")},
    {action::forecast, RawBytes(ForecastParms{.timeVar = U"x"})},
    {action::regression},
    {action::correlation, RawBytes(QJPLIM_CORR_PARMS{})},
    {action::columnInfo},
    {action::scatterPlot, RawBytes(QJPLIM_SCATTERPLOT_PARMS{.yName = U"y", .xName = U"x"})},
    {action::scatterPlotMatrix, RawBytes(QJPLIM_SCATTERMATRIX_PARMS{}, std::int64_t{0})},
    {action::numRows},
    {action::classLevels},
    {action::dimensionInfo, {}, false, static_cast<std::int32_t>(ZOLT_E_DIMENSION_NOT_FOUND.Code())},
    {action::regCorr, RawBytes(QJPLIM_REG_CORR_PARMS{.order = 1})},
    {action::crossTab, RawBytes(QJPLIM_CROSSTAB_PARMS{.rowVar = U"x", .colVar = U"y"})},
    {action::mdSummary, RawBytes(QJPLIM_MDSUMMARY_PARMS{})},
    {action::realScatterPlot, RawBytes(QJPLIM_SCATTERPLOTREAL_PARMS{})},
    {action::parallelCoord, RawBytes(QJPLIM_PARALLELCOORDINATES_PARMS{.varNameCount = 2, .varNameChars = 4},
                                     U'x', U'\0', U'y', U'\0')},
};

}  // namespace
}  // namespace zolt
