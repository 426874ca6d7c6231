// Compressed temporary tables as results.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/file.h"

namespace zolt {

// Whether the client wants result tables to be compressed.
bool WantsCompressed(const RequestContext& ccx);

// Compresses the rows of a finished table.
Status CompressRows(std::shared_ptr<TableFile>& rows);

}  // namespace zolt
