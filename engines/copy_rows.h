// Copies the rows that a request sees into a new table, in their order and with their partitions.
#pragma once

#include <functional>

#include "request/request.h"
#include "scan/row_reader.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"
#include "tables/table.h"

namespace zolt {

// What rows take, in bytes.
struct TableSize {
  std::int64_t plain = 0;
  std::int64_t compressed = 0;  // 0: nobody knows
};

// The columns that are kept in rows. A request that may not see all of them gets no copy.
Status LayOutCopy(RequestContext& ccx, RowLayout& layout);

// `target` has the columns of such a layout and no rows. Each process copies what it holds; `copied` tells
// how much that was, and how much it is or was or would be when compressed. Collective.
Status CopyRows(RequestContext& ccx, ServerTable& target, TableSize& copied);

// Writes a row of a new table for each of some rows and returns where the next one goes. Serves one thread.
using RowMaker = std::function<std::byte*(const SelectedRows& rows, std::byte* target)>;

// Fills a table with a row for each one that the request sees, as CopyRows does. Collective.
Status MakeRows(RequestContext& ccx, ServerTable& target, const std::function<RowMaker()>& makeMaker);

// Puts the rows of any table that this process holds behind those of a file. Not collective.
Status CollectRows(RequestContext& ccx, const Work& work, const RowMap& map, TableFile& target);

}  // namespace zolt
