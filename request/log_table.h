#pragma once

#include "request/request.h"

namespace zolt {

// Ends the answer to a request that has a program log with the name of a temporary table of its messages:
// Rank, Thread and Text, cut to 1,024 bytes. Collective.
Status FinishDebugTempTable(RequestContext& ccx);

}  // namespace zolt
