// Results that clients want compressed.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/file.h"

namespace zolt {

// Whether the client wants the result as such a table, if as one.
bool WantsCompressed(const RequestContext& ccx);

// Compresses the rows of a table that is made.
Status PackRows(std::shared_ptr<TableFile>& rows);

}  // namespace zolt
