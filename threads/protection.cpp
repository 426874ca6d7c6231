#include "threads/protection.h"

namespace zolt {

Status Challenge(RequestContext& ccx, const ProtectionEntry& entry) {
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(static_cast<std::int32_t>(entry.name.size()));
  ccx.client.WriteText(entry.name);
  std::uint64_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  return answer == entry.key || ccx.header.flags & flag::isSigned ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal) {
  const Status status = Challenge(ccx, entry);
  return status == ZOLT_E_NOT_AUTHORIZED ? ccx.journal->Report(refusal) : status;
}

}  // namespace zolt
