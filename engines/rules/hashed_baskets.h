// Reads baskets whose names and order aren't needed, by hash partitioning. Rows are buffered with the key of
// their basket in the partition of its hash, and are sent once, to the owner of the partition. Only the owner
// looks up keys, one partition after the other, so that the lookup table fits into a cache.
// The coordinator owns partitions, too: it has no rows to read, but helps with the lookups.
#pragma once

#include "engines/rules/baskets.h"

namespace zolt {

// Finds the items, and creates a matrix with a row for each basket of this process. Collective.
template <typename Value>
Status ReadByHash(Communicator& grid, ThreadPool& pool, const RowSource& rows, const BasketColumns& columns,
                  SharedKeys& items, SparseMatrix<Value>& made);

}  // namespace zolt
