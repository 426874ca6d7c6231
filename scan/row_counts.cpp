#include "scan/row_counts.h"

#include "request/columns.h"
#include "request/grants.h"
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

Status CountRows(RequestContext& ccx, const VisibleTable& visible, std::int64_t& rows) {
  if (!visible.clause) {
    rows = visible.file->liveRows;
    return {};
  }
  RowCount count;
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(count));
  rows = static_cast<std::int64_t>(count.rows);
  return {};
}

Status MaskRowCount(RequestContext& ccx, std::int64_t& rows) {
  if (!HidesRows(ccx.visible)) return {};
  VisibleTable all = ccx.visible;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, all, {}); }));
  return CountRows(ccx, all, rows);
}

Status CountSelectedRows(const RowSource& source, const RowChunk& rows, std::int64_t& count) {
  RowReader reader(source);
  count = 0;
  for (const BlockRowRange& run : rows) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) count += static_cast<std::int64_t>(some->Size());
  }
  return {};
}

std::int64_t FindLastRow(const RowSource& source, const RowChunk& rows) {
  RowReader reader(source);
  std::int64_t found = -1;
  for (auto run = rows.rbegin(); run != rows.rend() && found < 0; ++run) {
    if (reader.Open(*run).Failed()) break;  // the pass will report the failure
    while (const SelectedRows* some = reader.Next()) {
      if (some->Size() > 0) found = some->Number(some->Size() - 1);
    }
  }
  return found;
}

}  // namespace zolt
