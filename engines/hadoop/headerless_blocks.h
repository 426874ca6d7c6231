// Hadoop tables whose blocks have no headers: consecutive rows of fixed length, which block boundaries may
// split.
#pragma once

#include <cstddef>
#include <map>
#include <vector>

#include "engines/hadoop/commands.h"
#include "host/api/folder.h"
#include "request/request.h"
#include "tables/saved/block_file.h"

namespace zolt {

// Returns the offset of each block in the table, then the end: in bytes, rows or whatever unit `sizes` has.
// `sizes` contains the blocks of this process, by block number. Collective.
std::vector<std::int64_t> FindBegins(Communicator& grid, std::vector<double> sizes);

// `open` contains the block files of this process, by the index of their replica. `own` gets the rows that
// lie within one of these blocks, and in the first process also all rows that are split between blocks. Fails
// with ZOLT_E_FILE_DAMAGED if the blocks don't add up to whole rows. Collective.
Status FindHeaderlessRows(RequestContext& ccx, const std::vector<BlockReplica>& copies,
                          std::map<std::size_t, Descriptor>& open, std::size_t rowLength,
                          std::vector<BlockFile>& own);

}  // namespace zolt
