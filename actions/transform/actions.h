// Actions that make new columns of old ones.
#pragma once

#include "request/request.h"

namespace zolt {

Status Transform(RequestContext& ccx);

}  // namespace zolt
