// Columns that a table works out from its others and keeps.
#pragma once

#include "request/request.h"

namespace zolt {

// The one that the header names.
Status RemoveComputedColumn(RequestContext& ccx);

}  // namespace zolt
