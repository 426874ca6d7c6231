// Finishes a new table before other requests can see it.
#pragma once

#include "request/request.h"

namespace zolt {

// Counts the rows of all processes once they are complete, and numbers them in the order of the processes.
// Collective.
void FinishTable(RequestContext& ccx, ServerTable& table);

}  // namespace zolt
