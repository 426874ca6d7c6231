#include "scan/seen_rows.h"

#include "request/grants.h"
#include "scan/scan.h"

namespace zolt {

Status HideRows(RequestContext& ccx, std::int64_t& rows) {
  return HidesRows(ccx.work) ? CountRows(ccx, rows) : Status();
}

Status CountSeen(const RowSource& source, const Share& rows, std::int64_t& count) {
  RowReader reader(source);
  count = 0;
  for (const RowRun& run : rows) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) count += static_cast<std::int64_t>(some->Size());
  }
  return {};
}

std::int64_t FindLastRow(const RowSource& source, const Share& rows) {
  RowReader reader(source);
  std::int64_t found = -1;
  for (auto run = rows.rbegin(); run != rows.rend() && found < 0; ++run) {
    if (reader.Open(*run).Failed()) break;  // so will the pass
    while (const SelectedRows* some = reader.Next()) {
      if (some->Size() > 0) found = some->Number(some->Size() - 1);
    }
  }
  return found;
}

}  // namespace zolt
