#include "scan/scan.h"

namespace zolt {
namespace {

struct RowCount {
  double rows = 0;
  void Add(const SelectedRows& batch) { rows += static_cast<double>(batch.Size()); }
  void Merge(const RowCount& other) { rows += other.rows; }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, {&rows, 1}); }
};

}  // namespace

Status CountRows(RequestContext& ccx, std::int64_t& rows) {
  if (!ccx.work.clause) {
    rows = ccx.work.file->liveRows;
    return {};
  }
  RowCount count;
  RETURN_IF_FAILED(ScanRows(ccx, count));
  rows = static_cast<std::int64_t>(count.rows);
  return {};
}

Status Passes::Find() {
  RETURN_IF_FAILED(FindRows(*ccx, *work, source));
  pieces = CutRows(source, cut);
  return {};
}

}  // namespace zolt
