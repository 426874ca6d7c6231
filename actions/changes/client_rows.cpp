#include "actions/changes/client_rows.h"

#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tables/table.h"

namespace zolt {

ClientRows::ClientRows(const QJPLIM_ACTION& header) : saysHowItWrites(header.flags2 & 0x100) {}

Status ClientRows::Map(RequestContext& ccx, std::vector<RowMap::Move>& moves) const {
  const bool isForeign = representation.byteOrder == RepresentationDescriptor::kBigEndian;
  const auto add = [&](const qjVar& column, std::int64_t from, std::int64_t values = 1) -> Status {
    RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
    if (column.offset < 0) return {};
    if (from < 0 || column.length * values > rowLength - from) return ZOLT_E_INVALID_OPTION;
    const bool isTurned = isForeign && column.type == qjVar::kNumeric;
    for (std::int64_t to = column.offset; values > 0; --values, from += column.length, to += column.length) {
      moves.push_back({false, from, to, static_cast<std::size_t>(column.length), isTurned});
    }
    return {};
  };
  if (columns.size() != offsets.size()) return ZOLT_E_INVALID_OPTION;
  for (std::size_t i = 0; i < columns.size(); ++i) RETURN_IF_FAILED(add(*columns[i], offsets[i]));
  if (!columns.empty()) return {};
  const ServerTable& table = *ccx.work.table;
  for (const qjVar& column : *table.columns) {
    if (column.offset < 0) continue;
    RETURN_IF_FAILED(
        add(column, column.offset, CountValues(*table.columns, column, table.file->RowLength())));
  }
  return {};
}

}  // namespace zolt
