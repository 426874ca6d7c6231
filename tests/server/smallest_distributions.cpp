#include "actions/distributions/wire.h"
#include "host/api/missing.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kDistributions{
    {action::histogram, RawBytes(QJPLIM_HISTOGRAM_PARMS{.var = U"x", .xMin = kMissing, .xMax = kMissing})},
    {action::kernelDensityEstimation,
     RawBytes(QJPLIM_KDE_PARMS{.var = U"x", .lowerBound = kMissing, .upperBound = kMissing})},
    {action::boxPlot, RawBytes(QJPLIM_BOXPLOT_PARMS{.outlierBins = 2})},
    {action::percentiles, RawBytes(QJPLIM_PERCENTILE_PARMS{})},
};

}  // namespace
}  // namespace zolt
