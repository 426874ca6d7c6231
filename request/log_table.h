#pragma once

#include "request/request.h"

namespace zolt {

// If the request has a program log, ends its reply with the name of a temporary table of the messages, with
// the columns Rank, Thread and Text (up to 1,024 bytes). Collective.
Status FinishDebugTempTable(RequestContext& ccx);

}  // namespace zolt
