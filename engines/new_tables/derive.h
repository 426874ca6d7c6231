// Creates a table by running a client's program over the rows that a request sees.
//
// Usually there is an output row for each input row. `output` writes additional ones and `delete` suppresses
// them; a program that uses the last-row flag of partitions writes one row for each partition.
#pragma once

#include <functional>

#include "request/formulas.h"
#include "request/temporary.h"

namespace zolt {

// The program may look up the additional tables of the request. `begin` is called after it has been compiled.
// Collective.
Status DeriveRows(
    RequestContext& ccx, DeriveOptions options, TemporaryTable& made,
    const std::function<void()>& begin = [] {});

}  // namespace zolt
