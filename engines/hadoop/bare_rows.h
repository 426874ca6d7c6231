// Tables in Hadoop whose blocks have no headers: rows of one length, one behind the other, which the borders
// of the blocks cut anywhere.
#pragma once

#include <cstddef>
#include <map>
#include <vector>

#include "engines/hadoop/commands.h"
#include "host/api/folder.h"
#include "request/request.h"
#include "tables/saved/block_file.h"

namespace zolt {

// Where each block begins in the table, and the end: in bytes, rows or what else `sizes` has of the blocks of
// this worker, by their numbers. Collective.
std::vector<std::int64_t> FindBegins(Communicator& grid, std::vector<double> sizes);

// `open` has the blocks of this worker, by the numbers of their copies. It gets the rows that lie in one
// block, and the first worker all others. ZOLT_E_FILE_DAMAGED when the blocks don't add up to whole rows.
// Collective.
Status FindBareRows(RequestContext& ccx, const std::vector<BlockReplica>& copies,
                    std::map<std::size_t, Descriptor>& open, std::size_t rowLength,
                    std::vector<BlockFile>& own);

}  // namespace zolt
