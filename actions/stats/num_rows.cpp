#include "request/reply.h"
#include "scan/scan.h"

namespace zolt {
Status NumRows(RequestContext& ccx) {
  std::int64_t rows = 0;
  const Status status = SendStatus(ccx, CountRows(ccx, rows));
  ccx.client.Write(rows);
  return status;
}

}  // namespace zolt
