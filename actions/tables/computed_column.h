// Computed columns that are stored with a table.
#pragma once

#include "request/request.h"

namespace zolt {

// Removes the column that the header names.
Status RemoveComputedColumn(RequestContext& ccx);

}  // namespace zolt
