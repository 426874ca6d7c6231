// What texts are about.
#pragma once

#include "request/request.h"

namespace zolt {

Status TxtParse(RequestContext& ccx);

}  // namespace zolt
