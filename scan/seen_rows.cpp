#include "scan/seen_rows.h"

#include "scan/scan.h"

namespace zolt {

Status HideRows(RequestContext& ccx, std::int64_t& rows) {
  const bool seesAll = !ccx.work.grant || ccx.work.grant->rowFilter.empty();
  return seesAll ? Status() : CountRows(ccx, rows);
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
