// The blocks of a Hadoop table, which each process reads from the local disks of its machine.
#pragma once

#include <string>
#include <vector>

#include "engines/hadoop/commands.h"
#include "request/request.h"
#include "tables/saved/block_file.h"
#include "tables/saved/header.h"

namespace zolt {

// `path` has no extension. Returns the description of the table and this process's share of its blocks.
// Collective.
Status FindTable(RequestContext& ccx, const std::string& path, StoredTable& table,
                 std::vector<BlockFile>& own);

}  // namespace zolt
