// New tables from data that all processes have: each worker process writes a part of the rows.
#pragma once

#include <cstddef>
#include <functional>

#include "request/temporary.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// `write` is called on several threads. Collective.
Status MakeKnownRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                     const std::function<void(std::size_t i, RowWriter& row)>& write,
                     TemporaryTable& newTable);

// The same for rows that only this process has. `count` is their number; it must be 0 on the coordinator if
// other processes store table rows.
Status MakeOwnRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                   const std::function<void(std::size_t i, RowWriter& row)>& write, TemporaryTable& newTable);

}  // namespace zolt
