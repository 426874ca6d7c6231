// Connections of clients that send data to every process of a grid.
#pragma once

#include "request/request.h"

namespace zolt {

// Lets a client that requests it also connect to the Captains. Collective.
Status ConnectCaptains(RequestContext& ccx);

}  // namespace zolt
