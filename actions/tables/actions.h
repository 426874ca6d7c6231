// Actions that make, describe and drop tables.
#pragma once

#include "threads/request.h"

namespace zolt {

Status AddTable(RequestContext& ccx);
Status DropTable(RequestContext& ccx);
Status TableInfo(RequestContext& ccx);

}  // namespace zolt
