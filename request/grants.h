// What a limited grant keeps from a signed request, and what it never opens.
#pragma once

#include "request/request.h"

namespace zolt {

// Whether the request may not see all rows of the table.
inline bool HidesRows(const Work& work) { return work.grant && !work.grant->rowFilter.empty(); }
inline bool HidesColumns(const Work& work) { return work.grant && !work.grant->columns.empty(); }
inline bool IsHidden(const Work& work, TextView column) {
  return HidesColumns(work) && !work.grant->columns.contains(Text(column));
}
inline bool HidesSome(const Work& work) { return HidesRows(work) || HidesColumns(work); }

// Whether a signed request does no more than look at the columns of its table. Any grant for the table is
// good for that, even one to append rows, so that no row may have a say in it.
bool LooksAtColumns(const RequestContext& ccx);

// Fails with ZOLT_E_NOT_AUTHORIZED when a request wants to do something to its whole table, or to hear of all
// of it, and its grant shows it a part. What is done row by row reaches those that it sees.
Status CheckGrant(const RequestContext& ccx);

}  // namespace zolt
