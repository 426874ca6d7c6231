// Actions that make tables from others.
#pragma once

#include "request/request.h"

namespace zolt {

Status DeriveTable(RequestContext& ccx);
Status MakeSchema(RequestContext& ccx);
Status RedistributeData(RequestContext& ccx);

}  // namespace zolt
