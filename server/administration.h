// Actions on the server itself, and their records.
#pragma once

#include "threads/request.h"

namespace zolt {

Status ServerVersion(RequestContext& ccx);

}  // namespace zolt
