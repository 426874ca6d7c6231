// Actions that show how the values of columns are distributed.
#pragma once

#include "request/request.h"

namespace zolt {

Status BoxPlot(RequestContext& ccx);
Status Histogram(RequestContext& ccx);
Status KernelDensityEstimation(RequestContext& ccx);
Status GetPercentiles(RequestContext& ccx);

}  // namespace zolt
