#include "server/administration.h"

#include <array>

#include "threads/reply.h"

namespace zolt {

Status ServerVersion(RequestContext& ccx) {
  constexpr std::array<std::int32_t, 4> kVersion = {1, 0, 9, 13};
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{sizeof kVersion});
  ccx.client.Write(kVersion);
  return {};
}

}  // namespace zolt
