#include "request/copied_columns.h"

#include <algorithm>

#include "request/columns.h"

namespace zolt {

RowMap::Move CopyColumn(const ServerTable& table, const qjVar& column, RowLayout& to,
                        const FormatRecord& format) {
  const ValuePlace from = PlaceOf(column);
  const std::int64_t values = CountValues(*table.columns, column, table.file->RowLength());
  const qjVar& copy = to.AddRawVar(column, format, values);
  return {from.isComputed, from.offset, copy.offset, BytesInRow(table, column)};
}

bool IsCopied(const qjVar& column, const RowLayout& to, const std::vector<RowMap::Move>& moves) {
  const TextView name = TextView(column.name).substr(0, ColumnName::kLongest);
  if (!to.Columns()->FindName(name)) return false;  // thousands of columns don't look at all moves
  const ValuePlace place = PlaceOf(column);
  return std::ranges::any_of(moves, [&](const RowMap::Move& move) {
    return move.isComputed == place.isComputed && move.from == place.offset;
  });
}

std::size_t BytesInRow(const ServerTable& table, const qjVar& column) {
  return static_cast<std::size_t>(column.length *
                                  CountValues(*table.columns, column, table.file->RowLength()));
}

}  // namespace zolt
