// Restrictions of signed requests whose grant shows only a part of a table.
#pragma once

#include "request/request.h"

namespace zolt {

// Whether the grant hides rows of the table.
inline bool HidesRows(const VisibleTable& visible) {
  return visible.grant && !visible.grant->rowFilter.empty();
}
inline bool HidesColumns(const VisibleTable& visible) {
  return visible.grant && !visible.grant->columns.empty();
}
inline bool IsHidden(const VisibleTable& visible, TextView column) {
  return HidesColumns(visible) && !visible.grant->columns.contains(Text(column));
}
inline bool HidesSome(const VisibleTable& visible) { return HidesRows(visible) || HidesColumns(visible); }

// Whether a signed request only reads the columns of its table. Any grant for the table allows that, even one
// to append rows, so the request must not depend on any row.
bool LooksAtColumns(const RequestContext& ccx);

// Fails with ZOLT_E_NOT_AUTHORIZED when a request works on a whole table, or reports about all of it, and its
// grant shows only a part. Actions that work row by row are restricted to the visible rows instead.
Status CheckGrant(const RequestContext& ccx);

}  // namespace zolt
