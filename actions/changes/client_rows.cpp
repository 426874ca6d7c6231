#include "actions/changes/client_rows.h"

#include "request/wire.h"
#include "tables/table.h"

namespace zolt {

ClientRows::ClientRows(const QJPLIM_ACTION& header) : saysHowItWrites(header.flags2 & 0x100) {}

Status ClientRows::Map(RequestContext& ccx, std::vector<RowMap::Move>& moves) const {
  const bool isForeign = representation.byteOrder == RepresentationDescriptor::kBigEndian;
  const auto add = [&](const qjVar& column, std::int64_t from) -> Status {
    RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
    if (column.offset < 0) return {};
    if (from < 0 || column.length > rowLength - from) return ZOLT_E_INVALID_OPTION;
    const bool isTurned = isForeign && column.type == qjVar::kNumeric;
    moves.push_back({false, from, column.offset, static_cast<std::size_t>(column.length), isTurned});
    return {};
  };
  if (columns.size() != offsets.size()) return ZOLT_E_INVALID_OPTION;
  for (std::size_t i = 0; i < columns.size(); ++i) RETURN_IF_FAILED(add(*columns[i], offsets[i]));
  if (!columns.empty()) return {};
  for (const qjVar& column : *ccx.work.table->columns) {
    if (column.offset >= 0) RETURN_IF_FAILED(add(column, column.offset));
  }
  return {};
}

}  // namespace zolt
