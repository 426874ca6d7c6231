// Actions that answer for groups of rows and for different values.
#pragma once

#include "request/request.h"

namespace zolt {

Status AggregateRows(RequestContext& ccx);
Status DistinctCount(RequestContext& ccx);
Status GroupByScores(RequestContext& ccx);
Status PartDistinct(RequestContext& ccx);
Status TopK(RequestContext& ccx);

}  // namespace zolt
