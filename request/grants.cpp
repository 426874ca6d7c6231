#include "request/grants.h"

#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {
namespace {

// Some actions have several functions, some of which need less.
MustSee NeededBy(const RequestContext& ccx) {
  const QJPLIM_ACTION& header = ccx.header;
  if (header.action == action::removeTable && header.subAction == action::computedColumn)
    return MustSee::AllRows;
  // Otherwise rows or partitions are removed.
  const bool onlyAddsRows = (header.subAction & ~kDropSources) == 0;
  if (header.action == action::settables && onlyAddsRows) return MustSee::Nothing;
  return ccx.action->mustSee;
}

bool HasNoOptions(const QJPLIM_ACTION& header) {
  constexpr std::uint32_t kMore = flag::computedColumns | flag::orderBy | flag::byPartition;
  constexpr std::uint32_t kMore2 = flag2::partitionKey | flag2::resultAsTable | flag2::debugTable |
                                   flag2::multiTable | flag2::groupBySpecification;
  return header.whereLength == 0 && header.groupLength == 0 && !(header.flags & kMore) &&
         !(header.flags2 & kMore2);
}

}  // namespace

bool LooksAtColumns(const RequestContext& ccx) {
  return ccx.header.action == action::fetchRowsOBY && ccx.header.flags & flag::isSigned;
}

Status CheckGrant(const RequestContext& ccx) {
  if (LooksAtColumns(ccx) && !HasNoOptions(ccx.header)) return ZOLT_E_AUTH_FAILED;
  const auto isHidden = [&] {
    switch (NeededBy(ccx)) {
      case MustSee::Nothing: return false;
      case MustSee::AllRows: return HidesRows(ccx.work);
      case MustSee::AllColumns: return HidesColumns(ccx.work);
      case MustSee::All: return HidesSome(ccx.work);
    }
    return true;
  };
  return isHidden() ? ZOLT_E_NOT_AUTHORIZED : Status();
}

}  // namespace zolt
