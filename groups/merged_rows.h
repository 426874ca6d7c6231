// One order for the rows that several processes have written of their groups.
#pragma once

#include <memory>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// Adds rows to a file in the order of their keys, whose columns they begin with: each goes to the process
// that gets its range of these. The blocks are plain; the rows of a group, and the steps of a line, follow
// each other in one process, and stay so. Collective.
Status MergeRowsOfGroups(RequestContext& ccx, const GroupBy& groupBy, const RowLayout& layout,
                         std::vector<std::shared_ptr<const FileBlock>> blocks, TableFile& file);

}  // namespace zolt
