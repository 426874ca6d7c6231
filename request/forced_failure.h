// A tool for tests: one process of a request fails at one of the steps on which all agree, although nothing
// is wrong there. Servers that were started with ZOLT_FORCE_FAILURE=FILE read three numbers from the file
// when a request begins: which process, at which step, with which status; 0 throws where nobody expects it.
// Without a file nothing fails.
#pragma once

#include "host/api/grid.h"
#include "host/api/kernel.h"

namespace zolt {

void ForceFailure(const QJHandle& host, Communicator& members);

}  // namespace zolt
