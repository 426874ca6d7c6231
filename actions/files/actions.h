// Actions that keep tables in files and bring them back.
#pragma once

#include "request/request.h"

namespace zolt {

Status DirectZolt(RequestContext& ccx);
Status ExportTable(RequestContext& ccx);
Status ImportTable(RequestContext& ccx);
Status LoadCube(RequestContext& ccx);
Status SaveTable(RequestContext& ccx);

}  // namespace zolt
