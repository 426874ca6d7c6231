// Actions that explain a column of a table by others.
#pragma once

#include "request/request.h"

namespace zolt {

Status Assess(RequestContext& ccx);
Status FitModel(RequestContext& ccx);
Status Optimize(RequestContext& ccx);
Status ComputePSplineFit(RequestContext& ccx);

}  // namespace zolt
