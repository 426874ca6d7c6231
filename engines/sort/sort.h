// Parallel merge sort of the rows of a request over threads and processes.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <vector>

#include "engines/sort/ordered_rows.h"
#include "engines/sort/sort_key.h"
#include "scan/row_reader.h"
#include "threads/pool.h"

namespace zolt {

// Row numbers within the process.
using RowNumbers = std::vector<std::int64_t>;

inline constexpr std::int64_t kAllRows = std::numeric_limits<std::int64_t>::max();

// Copies of rows from compressed blocks, which needn't be decompressed again.
struct CopiedRows {
  std::shared_ptr<TableFile> file;  // null: nothing was copied
  RowNumbers numbers;               // row numbers in the whole table
};

// Sorts the rows of this process by key; equal keys remain in table order. Only the first `most` are
// returned, which takes little time and memory if these are few. If they are in compressed blocks, `copies`
// may return them, and `rows` contains their numbers in the copy.
Status SortRows(ThreadPool& pool, const RowSource& source, const SortKey& key, std::int64_t most,
                const MemoryLimit& limit, RowNumbers& rows, CopiedRows* copies = nullptr);

// Combines the sorted rows of all processes; the order after the first `most` of all is undefined. Keys are
// read from `keySource`, other values from `source`, which refers to the rows of `copies` if there are some.
// Collective.
std::unique_ptr<OrderedRows> JoinSortedRows(RequestContext& ccx, const RowSource& source,
                                            const RowSource& keySource, std::shared_ptr<const SortKey> key,
                                            std::shared_ptr<const RowNumbers> rows, CopiedRows copies = {});

}  // namespace zolt
