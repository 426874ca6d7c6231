// Parallel sort of the result rows of groups written by several processes.
#pragma once

#include <memory>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// Adds the rows to a file in the order of their keys, which are their first columns; each process gets a
// range of the keys. The blocks must be uncompressed. The rows of a group and the steps of a time series must
// be adjacent in one process; they keep their order. Collective.
Status SortResultRows(RequestContext& ccx, const GroupBy& groupBy, const RowLayout& layout,
                      std::vector<std::shared_ptr<const FileBlock>> blocks, TableFile& file);

}  // namespace zolt
