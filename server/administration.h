// Actions on the server itself.
#pragma once

#include "request/request.h"

namespace zolt {

Status Terminate(RequestContext& ccx);
Status ServerInfo(RequestContext& ccx);
Status AskToSetParm(RequestContext& ccx);
Status SetParm(RequestContext& ccx);
Status ServerVersion(RequestContext& ccx);

}  // namespace zolt
