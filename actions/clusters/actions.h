// Rows that belong together.
#pragma once

#include "request/request.h"

namespace zolt {

Status Cluster(RequestContext& ccx);

}  // namespace zolt
