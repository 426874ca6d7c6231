// Filters the rows of a new table by a WHERE clause.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "row_language/where.h"
#include "tables/file.h"
#include "threads/pool.h"

namespace zolt {

// Adds the rows that satisfy the clause to `target`, or all rows if there is no clause. `read` is called in
// parallel for each of `count` parts of the data, whose order is preserved.
Status AddFilteredRows(ThreadPool& pool, const WhereClause* where, std::size_t count, TableFile& target,
                       const std::function<Status(std::size_t part, TableFile& rows)>& read);

// The same for existing rows.
Status FilterRows(ThreadPool& pool, const WhereClause* where, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
