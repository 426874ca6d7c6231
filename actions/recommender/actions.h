// Actions that tell what people would like.
#pragma once

#include "request/request.h"

namespace zolt {

Status Recommender(RequestContext& ccx);

}  // namespace zolt
