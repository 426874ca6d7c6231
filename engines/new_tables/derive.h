// A client's program runs over the rows that a request sees, and what it writes is a new table.
//
// Usually that is a row for each row. `output` writes any number, `delete` none; a program that asks for the
// last row of a partition writes one for each partition.
#pragma once

#include <functional>

#include "request/formulas.h"
#include "request/temporary.h"

namespace zolt {

// The program may look up the further tables of the request. `begin` is called when it has been compiled.
// Collective.
Status DeriveRows(
    RequestContext& ccx, DeriveQuestion question, TemporaryTable& made,
    const std::function<void()>& begin = [] {});

}  // namespace zolt
