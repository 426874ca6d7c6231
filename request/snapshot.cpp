#include "request/snapshot.h"

#include <utility>

#include "request/request_state.h"
#include "request/tables.h"

namespace zolt {

void TellLastChange(RequestContext& ccx) {
  if (!IsOurClient(ccx) || LastChangeOf(ccx.header) != kAskLastChange) return;
  const auto number = static_cast<std::int64_t>(TablesOf(ccx).list.LastChange());
  SetLastChange(MutableStateOf(ccx).header, number);
  ccx.client.Write(kLastChangeFollows);
  ccx.client.Write(number);
}

Status FindUnchanged(RequestContext& ccx, std::string_view name, SharedTable& table) {
  std::uint64_t change;
  RETURN_IF_FAILED(TablesOf(ccx).list.Find(name, table, change));
  return std::cmp_less_equal(change, LastChangeOf(ccx.header)) ? Status() : RefuseChanged(ccx, *table);
}

Status RefuseChanged(RequestContext& ccx, const ServerTable& table) {
  const bool seesOneState = IsOurClient(ccx) && LastChangeOf(ccx.header) > 0;
  // Only the command that has created a temporary table knows it.
  if (!seesOneState || table.isTemporary) return {};
  const auto isKnown = [&](std::uint64_t change) {
    return std::cmp_less_equal(change, LastChangeOf(ccx.header));
  };
  // The new formula of a computed column contains the old one.
  const bool needsFormulas = ccx.header.mayReplace == QJPLIM_ACTION::kReplaceUnchanged;
  const bool isSameTable =
      isKnown(table.identity->named) && (!needsFormulas || isKnown(table.identity->computed));
  if (isSameTable && MayRowsChange(ccx.header)) {
    // A client that has been told to continue may not expect a status next.
    const bool canTell = ccx.instance.TalksToClients() && !MutableStateOf(ccx).mayContinue;
    if (canTell) ccx.client.Write(kRowsHaveChanged);
    return {};
  }
  ccx.journal->Message(StatusLevel::Error,
                       U"Table \"" + table.wideName + U"\" changed while it was being read.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

}  // namespace zolt
