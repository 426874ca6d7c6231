// Actions that answer for groups of rows and for different values.
#pragma once

#include "request/request.h"

namespace zolt {

Status DistinctCount(RequestContext& ccx);

}  // namespace zolt
