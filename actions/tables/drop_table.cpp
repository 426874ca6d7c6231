#include "actions/tables/actions.h"
#include "runtime/host/clock.h"
#include "threads/tables.h"

namespace zolt {

Status DropTable(RequestContext& ccx) {
  // The rows may go with this: after the lock.
  SharedTable dropped;
  const auto lock = LockTables(ccx);
  dropped = lock->Remove(*ccx.work.table);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

}  // namespace zolt
