// Sorts the rows of a pass over all workers, and those of a request over all its processes.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <vector>

#include "engines/sort/ordered_rows.h"
#include "engines/sort/sort_key.h"
#include "scan/row_reader.h"
#include "workers/pool.h"

namespace zolt {

// By their numbers within the process.
using RowNumbers = std::vector<std::int64_t>;

inline constexpr std::int64_t kAllRows = std::numeric_limits<std::int64_t>::max();

// Rows of compressed blocks, so that nobody unpacks these again for them.
struct CopiedRows {
  std::shared_ptr<TableFile> file;  // null: nothing was copied
  RowNumbers numbers;               // that they have among the rows of all processes
};

// Puts the rows of this process into the order of their keys, those with the same key into that of the table.
// Only the first `most` stay; few of many take little time and memory. When they are wanted and come from
// compressed blocks, `copies` may get them, and `rows` has their numbers there.
Status SortRows(WorkerPool& pool, const RowSource& source, const SortKey& key, std::int64_t most,
                const MemoryLimit& limit, RowNumbers& rows, CopiedRows* copies = nullptr);

// The same order over all processes of a request. Each brings the rows that it has sorted; behind the first
// `most` of all the order isn't known. What the key needs is in `keySource`, what is read in `source`, which
// has the rows of `copies` if there are some. Collective.
std::unique_ptr<OrderedRows> JoinSortedRows(RequestContext& ccx, const RowSource& source,
                                            const RowSource& keySource, std::shared_ptr<const SortKey> key,
                                            std::shared_ptr<const RowNumbers> rows, CopiedRows copies = {});

}  // namespace zolt
