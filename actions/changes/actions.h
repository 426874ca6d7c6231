// Actions that change the rows of tables.
#pragma once

#include "request/request.h"

namespace zolt {

Status AppendTableData(RequestContext& ccx);
Status AppendTables(RequestContext& ccx);
Status DeleteTheRows(RequestContext& ccx);
Status UpdateTableData(RequestContext& ccx);

}  // namespace zolt
