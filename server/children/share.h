// Brings tables to the children of a grid, and keeps these in step with it.
#pragma once

#include "request/request.h"

namespace zolt {

// After an action that may have changed tables: their new states are copied, their old copies go. Large
// tables that have changed have to wait until nobody has changed them for some seconds. Collective.
void ShareTables(RequestContext& ccx);

// Lets the copies go that the server doesn't need any more, and has those tables shared that have waited.
// Beside the requests, where clients are talked to.
void KeepChildrenInStep(InstanceState& instance);

}  // namespace zolt
