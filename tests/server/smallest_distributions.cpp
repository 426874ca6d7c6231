#include "actions/distributions/wire.h"
#include "host/api/missing.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kDistributions{
    {action::histogram, Says(QJPLIM_HISTOGRAM_PARMS{.var = U"x", .xMin = kMissing, .xMax = kMissing})},
    {action::kernelDensityEstimation,
     Says(QJPLIM_KDE_PARMS{.var = U"x", .lowerBound = kMissing, .upperBound = kMissing})},
    {action::boxPlot, Says(QJPLIM_BOXPLOT_PARMS{.outlierBins = 2})},
    {action::percentiles, Says(QJPLIM_PERCENTILE_PARMS{})},
};

}  // namespace
}  // namespace zolt
