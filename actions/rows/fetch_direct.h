// Rows for clients that are connected to every process of a grid.
#pragma once

#include "request/request.h"

namespace zolt {

Status FetchRowsOBY(RequestContext& ccx);

}  // namespace zolt
