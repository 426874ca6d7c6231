// Fault injection for tests: lets one process of a request fail at one of the steps where the processes agree
// on a status. If the environment variable ZOLT_FORCE_FAILURE=FILE is set when the server starts, each
// request reads three numbers from the file: the rank of the process, the step, and the status; status 0
// throws an exception instead.
#pragma once

#include "host/api/grid.h"
#include "host/api/kernel.h"

namespace zolt {

void ForceFailure(const QJHandle& host, Communicator& members);

}  // namespace zolt
