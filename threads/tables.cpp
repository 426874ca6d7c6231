/*
 * Drops expired tables, judged by one clock reading, which also becomes the server's time of
 * change.
 */
#include "threads/tables.h"

#include "runtime/host/clock.h"

namespace zolt {

void LoadedTables::Housekeep() {
  const double now = qjzdttme();
  for (const SharedTable& table : list.All()) {
    if (table->life->IsOver(now) && list.Remove(*table)) server.lastTableChange = now;
  }
}

}  // namespace zolt
