#include "actions/changes/client_rows.h"

#include "request/flags.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"

namespace zolt {

ClientRows::ClientRows(const QJPLIM_ACTION& header)
    : hasRepresentation(header.flags2 & 0x100), isOurClient(header.flags2 & flag2::zoltClient) {}

Status ClientRows::Map(RequestContext& ccx, const ServerTable& table,
                       std::vector<RowMap::Move>& moves) const {
  const bool isForeign = representation.byteOrder == RepresentationDescriptor::kBigEndian;
  const auto add = [&](const qjVar& column, std::int64_t from, std::int64_t length,
                       std::int64_t values = 1) -> Status {
    RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
    if (column.offset < 0) return {};
    if (from < 0 || length < 1 || length * values > rowLength - from) return ZOLT_E_INVALID_OPTION;
    const bool swapsBytes = isForeign && column.type == qjVar::kNumeric;
    const auto moved = static_cast<std::size_t>(std::min(length, column.length));
    for (std::int64_t to = column.offset; values > 0; --values, from += length, to += length) {
      moves.push_back({false, from, to, moved, swapsBytes});
    }
    return {};
  };
  if (columns.size() != offsets.size()) return ZOLT_E_INVALID_OPTION;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const qjVar& column = columns[i]->offset < 0 ? *columns[i] : *table.columns->FindName(columns[i]->name);
    RETURN_IF_FAILED(add(column, offsets[i], lengths.empty() ? column.length : lengths[i]));
  }
  if (!columns.empty()) return {};
  for (const qjVar& column : *table.columns) {
    if (column.offset < 0) continue;
    RETURN_IF_FAILED(add(column, column.offset, column.length,
                         CountValues(*table.columns, column, table.file->RowLength())));
  }
  return {};
}

Status ClientRows::FindLengths(qjVarList& texts) const {
  if (!lengths.empty() && lengths.size() != columns.size()) return ZOLT_E_INVALID_OPTION;
  for (std::size_t i = 0; i < lengths.size(); ++i) {
    const bool isSound = columns[i]->type == qjVar::kNumeric ? lengths[i] == sizeof(double) : lengths[i] > 0;
    if (!isSound) return ZOLT_E_INVALID_OPTION;
    qjVar column = *columns[i];
    column.length = lengths[i];
    texts.AddVar(std::move(column));
  }
  return {};
}

}  // namespace zolt
