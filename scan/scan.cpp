#include "scan/scan.h"

#include "scan/row_counts.h"

namespace zolt {

Status CountRows(RequestContext& ccx, std::int64_t& rows) { return CountRows(ccx, ccx.visible, rows); }

Status ScanBase::OpenRows() {
  RETURN_IF_FAILED(OpenVisibleRows(*ccx, *visible, source));
  chunks = SplitIntoChunks(source, sizes);
  return {};
}

}  // namespace zolt
