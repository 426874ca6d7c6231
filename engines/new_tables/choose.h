// The rows of a new table: all that come, or those for which the clause of its request holds.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Compiles the clause of the request for a new table, whose columns are known by now.
Status ChooseNewRows(RequestContext& ccx, const SharedTable& table);

// Puts the rows of so many parts into a file, in the order of the parts. `read` is called on several threads.
Status AddParts(RequestContext& ccx, std::size_t count, TableFile& target,
                const std::function<Status(std::size_t part, TableFile& rows)>& read);

// The same for rows that have come already.
Status KeepChosenRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
