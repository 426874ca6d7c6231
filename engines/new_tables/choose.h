// The rows of a new table: all that come, or those for which a clause holds.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "host/api/where.h"
#include "tables/file.h"
#include "workers/pool.h"

namespace zolt {

// Puts the rows of so many parts into a file, in the order of the parts. `read` is called on several threads.
// Without a clause all of them.
Status AddParts(WorkerPool& pool, const WhereClause* where, std::size_t count, TableFile& target,
                const std::function<Status(std::size_t part, TableFile& rows)>& read);

// The same for rows that have come already.
Status KeepChosenRows(WorkerPool& pool, const WhereClause* where, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
