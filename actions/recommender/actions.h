// Actions that tell what people would like.
#pragma once

#include "request/request.h"

namespace zolt {

Status Recommender(RequestContext& ccx);
// To the one that the header names, which isn't a table.
Status ProveRightToRecommender(RequestContext& ccx);

}  // namespace zolt
