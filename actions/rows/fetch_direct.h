// Returns rows to clients that are connected to each process of a grid.
#pragma once

#include "request/request.h"

namespace zolt {

Status FetchRowsOBY(RequestContext& ccx);

}  // namespace zolt
