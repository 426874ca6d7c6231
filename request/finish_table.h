// The last step before others see a new table.
#pragma once

#include "request/request.h"

namespace zolt {

// Counts the rows of all processes after the last one has come, and numbers them in their order. Collective.
void FinishTable(RequestContext& ccx, ServerTable& table);

}  // namespace zolt
