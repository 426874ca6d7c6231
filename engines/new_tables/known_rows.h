// New tables of what all processes know: each of those that hold rows writes its share of them.
//
//   const auto write = [&](std::size_t i, RowWriter& row) { row.Add(names[i]).Add(values[i]); };
//   return MakeKnownRows(ccx, layout, names.size(), write, made);
#pragma once

#include <cstddef>
#include <functional>

#include "request/temporary.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// `write` is called on several threads. Collective.
Status MakeKnownRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                     const std::function<void(std::size_t i, RowWriter& row)>& write, TemporaryTable& made);

// The same for rows that each process knows alone: so many of its own, and none where the others have all
// rows of tables.
Status MakeOwnRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                   const std::function<void(std::size_t i, RowWriter& row)>& write, TemporaryTable& made);

}  // namespace zolt
