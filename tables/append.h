// Appends rows to tables.
#pragma once

#include "tables/table.h"
#include "threads/pool.h"

namespace zolt {

// Adds rows to a table that isn't published yet: at the end or, if it is partitioned, to their partitions in
// sorted order. `added` contains rows with the same layout, which are plain unless the table is compressed
// and not partitioned. Existing blocks and large new blocks are shared, not copied. New blocks of partitions
// reserve `blockBytes` for further rows, within reasonable limits; 0: default size.
Status AppendRows(ThreadPool& threads, ServerTable& table, const std::shared_ptr<TableFile>& added,
                  std::size_t blockBytes = 0);

}  // namespace zolt
