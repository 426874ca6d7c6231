// Clients that feed every worker of a grid themselves.
#pragma once

#include "request/request.h"

namespace zolt {

// Lets a client that asks for it connect to the Captains too. Collective.
Status ConnectWorkers(RequestContext& ccx);

}  // namespace zolt
