// The blocks of a table in Hadoop, which each worker reads from the disks of its own machine.
#pragma once

#include <string>
#include <vector>

#include "engines/hadoop/commands.h"
#include "request/request.h"
#include "tables/saved/block_file.h"
#include "tables/saved/header.h"

namespace zolt {

// `path` has no extension. Gives what the helper knows of the table, and this worker its share of the blocks.
// Collective.
Status FindTable(RequestContext& ccx, const std::string& path, StoredTable& table,
                 std::vector<BlockFile>& own);

}  // namespace zolt
