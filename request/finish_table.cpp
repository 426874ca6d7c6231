/*
 * Stores the numbering of the rows and the sum of all processes' live rows in the table's file.
 */
#include "request/finish_table.h"

#include "tables/row_ranges.h"
#include "tables/table.h"

namespace zolt {

void FinishTable(RequestContext& ccx, ServerTable& table) {
  table.file->globalRows = NumberRows(ccx.Grid(), *table.file, table.partitions.get());
  table.file->liveRows = ccx.Grid().Sum(table.file->LocalLiveRows());
}

}  // namespace zolt
