// The actions that give rows of tables to clients.
#pragma once

#include "request/request.h"

namespace zolt {

Status FetchRows(RequestContext& ccx);

}  // namespace zolt
