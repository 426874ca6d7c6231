// Actions whose code comes from outside.
#pragma once

#include "request/request.h"

namespace zolt {

Status ExecuteExternal(RequestContext& ccx);

}  // namespace zolt
