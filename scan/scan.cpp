#include "scan/scan.h"

namespace zolt {
namespace {

struct RowCount {
  std::int64_t rows = 0;
  void Add(const SelectedRows& batch) { rows += static_cast<std::int64_t>(batch.Size()); }
  void Merge(const RowCount& other) { rows += other.rows; }
};

}  // namespace

Status CountRows(RequestContext& ccx, std::int64_t& rows) {
  if (!ccx.work.clause) {
    rows = ccx.work.file->liveRows;
    return {};
  }
  RowCount count;
  RETURN_IF_FAILED(ScanRows(ccx, count));
  rows = ccx.Grid().Sum(count.rows);
  return {};
}

Status Passes::Find() {
  RETURN_IF_FAILED(FindRows(*ccx, *work, source));
  pieces = CutRows(source, cut);
  return {};
}

}  // namespace zolt
