#include "request/grants.h"

#include "request/action.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {
namespace {

bool HasNoOptions(const QJPLIM_ACTION& header) {
  constexpr std::uint32_t kMore = flag::computedColumns | flag::orderBy | flag::byPartition;
  constexpr std::uint32_t kMore2 = flag2::partitionKey | flag2::resultAsTable | flag2::debugTable |
                                   flag2::multiTable | flag2::groupBySpecification;
  return header.whereLength == 0 && header.groupLength == 0 && !(header.flags & kMore) &&
         !(header.flags2 & kMore2);
}

}  // namespace

bool LooksAtColumns(const RequestContext& ccx) {
  return ccx.action->takesAnyGrant && ccx.header.flags & flag::isSigned;
}

Status CheckGrant(const RequestContext& ccx) {
  if (LooksAtColumns(ccx) && !HasNoOptions(ccx.header)) return ZOLT_E_AUTH_FAILED;
  const auto isHidden = [&] {
    switch (ccx.action->AccessFor(ccx.header).mustSee) {
      case MustSee::Nothing: return false;
      case MustSee::AllRows: return HidesRows(ccx.visible);
      case MustSee::AllColumns: return HidesColumns(ccx.visible);
      case MustSee::All: return HidesSome(ccx.visible);
    }
    return true;
  };
  return isHidden() ? ZOLT_E_NOT_AUTHORIZED : Status();
}

}  // namespace zolt
