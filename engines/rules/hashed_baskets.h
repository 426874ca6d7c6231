// Baskets whose names and order nobody asks for. A row waits with the key of its basket in the partition that
// the hash of this chooses, and travels once, to the owner of the partition. Only there is the key looked
// for, partition by partition, so that all it takes to find them stays in a cache and serves again.
// The process that talks to clients owns partitions, too: it has no rows to read, and takes part in the
// search.
#pragma once

#include "engines/rules/baskets.h"

namespace zolt {

// Finds the items, and a row of the matrix for each basket of this process. Collective.
template <typename Value>
Status ReadByHash(Communicator& grid, WorkerPool& pool, const RowSource& rows, const BasketColumns& columns,
                  SharedKeys& items, SparseMatrix<Value>& made);

}  // namespace zolt
