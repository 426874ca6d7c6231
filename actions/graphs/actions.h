// Actions that see the rows of a table as a graph.
#pragma once

#include "request/request.h"

namespace zolt {

Status Graph(RequestContext& ccx);
Status HypGrp(RequestContext& ccx);
Status HypGrpWhere(RequestContext& ccx);

}  // namespace zolt
