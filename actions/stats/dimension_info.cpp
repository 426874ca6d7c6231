#include "request/reply.h"
#include "request/wire.h"
#include "tables/table.h"

namespace zolt {

// Always fails, because tables have no dimensions. Those of a cube become columns when it is loaded.
Status Dimensioninfo(RequestContext& ccx) {
  const TextView table = ccx.visible.table->wideName;
  const TextView dimension = FieldText(ccx.header.firstColumn),
                 hierarchy = FieldText(ccx.header.secondColumn);
  const Status status =
      !dimension.empty()   ? ccx.journal->Report(ZOLT_E_DIMENSION_NOT_FOUND, {dimension, table})
      : !hierarchy.empty() ? ccx.journal->Report(ZOLT_E_HIERARCHY_NOT_FOUND, {hierarchy, table})
                           : ccx.journal->Report(ZOLT_E_NO_DIMENSIONS, {table});
  SendRCAndMessages(ccx, status);
  ccx.client.Write(std::int32_t{0});  // number of members
  return status;
}

}  // namespace zolt
