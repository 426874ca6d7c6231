// How tables grow.
#pragma once

#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {

// Puts rows into a table that nobody sees yet: behind those that it has or, when it is partitioned, into
// their partitions and in their order there. `added` holds plain rows of the same layout. What the table has
// already is shared, and so are large blocks of new rows. New blocks of partitions have room for `blockBytes`
// as far as that makes sense; 0: as many as suit.
Status AppendRows(WorkerPool& workers, ServerTable& table, const std::shared_ptr<TableFile>& added,
                  std::size_t blockBytes = 0);

}  // namespace zolt
