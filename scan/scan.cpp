#include "scan/scan.h"

#include "scan/seen_rows.h"

namespace zolt {

Status CountRows(RequestContext& ccx, std::int64_t& rows) { return CountRows(ccx, ccx.work, rows); }

Status Passes::Find() {
  RETURN_IF_FAILED(FindRows(*ccx, *work, source));
  pieces = CutRows(source, cut);
  return {};
}

}  // namespace zolt
