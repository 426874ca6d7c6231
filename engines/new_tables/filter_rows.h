// Filters the rows of a new table by a WHERE clause.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "row_language/where.h"
#include "tables/file.h"
#include "threads/pool.h"

namespace zolt {

// Reads `count` parts in parallel and adds their rows to `target`, in the order of the parts. Rows that don't
// satisfy the clause are dropped; without a clause all are kept.
Status AddParts(ThreadPool& pool, const WhereClause* where, std::size_t count, TableFile& target,
                const std::function<Status(std::size_t part, TableFile& rows)>& read);

// The same for existing rows.
Status FilterRows(ThreadPool& pool, const WhereClause* where, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
