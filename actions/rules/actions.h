// Actions that tell what goes with what.
#pragma once

#include "request/request.h"

namespace zolt {

Status ComputeARM(RequestContext& ccx);

}  // namespace zolt
