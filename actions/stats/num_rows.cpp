#include "actions/stats/actions.h"
#include "request/reply.h"
#include "scan/scan.h"
#include "tables/file.h"

namespace zolt {
namespace {

struct RowCount {
  std::int64_t rows = 0;
  void Add(const SelectedRows& batch) { rows += static_cast<std::int64_t>(batch.Size()); }
  void Merge(const RowCount& other) { rows += other.rows; }
  void MergeOver(Communicator& grid) { rows = grid.Sum(rows); }
};

Status CountRows(RequestContext& ccx, std::int64_t& rows) {
  if (!ccx.work.clause) {
    rows = ccx.work.file->liveRows;
    return {};
  }
  RowCount count;
  RETURN_IF_FAILED(ScanRows(ccx, count));
  rows = count.rows;
  return {};
}

}  // namespace

Status NumRows(RequestContext& ccx) {
  std::int64_t rows = 0;
  const Status status = Answer(ccx, CountRows(ccx, rows));
  ccx.client.Write(rows);
  return status;
}

}  // namespace zolt
