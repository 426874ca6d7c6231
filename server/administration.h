// Actions on the server itself.
#pragma once

#include <array>

#include "request/request.h"

namespace zolt {

inline constexpr std::array<std::int32_t, 4> kServerVersion = {1, 0, 9, 13};

Status Terminate(RequestContext& ccx);
Status ServerInfo(RequestContext& ccx);
Status AskToSetParm(RequestContext& ccx);
Status SetParm(RequestContext& ccx);
Status ServerVersion(RequestContext& ccx);

}  // namespace zolt
