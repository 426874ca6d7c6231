#include "actions/changes/client_rows.h"

#include "engines/new_tables/adapt.h"
#include "engines/new_tables/widen.h"
#include "host/api/formats.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// A column for values with a format such as E8601DA10 or $5.
qjVar ColumnOfFormat(TextView name, TextView text) {
  if (text.starts_with(U'$')) return CharacterColumn(name, 1);
  qjVar column = NumericColumn(name);
  const std::optional<FormatText> format = StripFormat(text, true);
  if (!format) return column;
  column.format = format->name;
  if (format->width > 0) column.formatWidth = column.formatW = format->width;
  column.formatD = format->decimals;
  return column;
}

}  // namespace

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
  if (!columns.empty() && columns.size() != offsets.size()) return ZOLT_E_INVALID_OPTION;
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

Status ClientRows::FindUntyped(RequestContext& ccx) {
  if (otherFormats.empty()) return {};
  std::vector<const qjVar*> wanted;  // columns with another format
  TextView names = otherFormats;
  for (const qjVar* const column : columns) {
    if (!TakeName(names).empty()) wanted.push_back(column);
  }
  std::vector<char> found;
  RETURN_IF_FAILED(zolt::FindUntyped(ccx, ccx.visible, wanted, found));
  names = otherFormats;
  for (auto next = found.begin(); areUntyped.size() < columns.size();) {
    areUntyped.push_back(!TakeName(names).empty() && *next++);
  }
  return {};
}

Status ClientRows::FindLengths(RequestContext& ccx, qjVarList& wanted) {
  if (!lengths.empty() && lengths.size() != columns.size()) return ZOLT_E_INVALID_OPTION;
  TextView known = formats, others = otherFormats;
  for (std::size_t i = 0; i < lengths.size(); ++i) {
    qjVar column = *columns[i];
    if (!formats.empty() && !HasSameType(column, ColumnOfFormat(column.name, TakeName(known)))) {
      return ReportChangedType(ccx, column);
    }
    const TextView other = TakeName(others);
    if (!other.empty() && areUntyped[i]) column = ColumnOfFormat(column.name, other);
    // Values of unknown type have space for both.
    if (!other.empty() && column.type == qjVar::kNumeric) lengths[i] = sizeof(double);
    const bool isSound = column.type == qjVar::kNumeric ? lengths[i] == sizeof(double) : lengths[i] > 0;
    if (!isSound) return ZOLT_E_INVALID_OPTION;
    if (column.type != qjVar::kNumeric) column = CharacterColumn(column.name, lengths[i]);
    wanted.AddVar(std::move(column));
  }
  return {};
}

}  // namespace zolt
