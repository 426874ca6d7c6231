#include "request/grants.h"

#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"

namespace zolt {
namespace {

// How much of its table a request must see.
enum class Needs { Nothing, AllRows, AllColumns, All };

Needs NeedsOf(const QJPLIM_ACTION& header) {
  const bool removesColumn = header.subAction == action::computedColumn;
  const bool onlyAddsRows = (header.subAction & ~kDropSources) == 0;  // else others go, or partitions
  switch (header.action) {
    case action::dropTable:
    case action::setTableLifetime:
    case action::promote: return Needs::All;            // which tells the keys of the table
    case action::deleteRows: return Needs::AllColumns;  // rows go whole
    case action::removeTable: return removesColumn ? Needs::AllRows : Needs::All;
    case action::settables: return onlyAddsRows ? Needs::Nothing : Needs::All;
    case action::computedColumn:  // of which one value can tell what other rows hold
    case action::partitionInfo:
    case action::distributionInfo: return Needs::AllRows;
    default: return Needs::Nothing;
  }
}

bool BringsNothing(const QJPLIM_ACTION& header) {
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
  if (LooksAtColumns(ccx) && !BringsNothing(ccx.header)) return ZOLT_E_AUTH_FAILED;
  const auto isHidden = [&] {
    switch (NeedsOf(ccx.header)) {
      case Needs::Nothing: return false;
      case Needs::AllRows: return HidesRows(ccx.work);
      case Needs::AllColumns: return HidesColumns(ccx.work);
      case Needs::All: return HidesSome(ccx.work);
    }
    return true;
  };
  return isHidden() ? ZOLT_E_NOT_AUTHORIZED : Status();
}

}  // namespace zolt
