/*
 * Plans how values of a column get from the rows of one table to those of another. CopyColumn
 * extends the new layout and returns the matching move; IsCopied later recognizes a column by its
 * source place in such moves.
 */
#include "request/copied_columns.h"

#include <algorithm>

#include "request/columns.h"

namespace zolt {

RowMap::Move CopyColumn(const ServerTable& table, const qjVar& column, RowLayout& layout,
                        const FormatRecord& format, const Transcoder* encoding) {
  const ValueLocation from = PlaceOf(column);
  const Transcoder& to = encoding ? *encoding : *table.encoding;
  // Counts the values per row, by which the move's length is multiplied: 3 numbers of 8 bytes make
  // one move of 24 bytes.
  const std::int64_t values = CountValues(*table.columns, column, table.file->RowLength());
  const qjVar& copy = layout.AddRawVar(RecodedColumn(column, *table.encoding, to), format, values);
  return {.isComputed = from.isComputed,
          .from = from.offset,
          .to = copy.offset,
          .length = static_cast<std::size_t>(copy.length * values),
          .recoding = RecodingOf(column, *table.encoding, to)};
}

bool IsCopied(const qjVar& column, const RowLayout& to, const std::vector<RowMap::Move>& moves) {
  const TextView name = TextView(column.name).substr(0, ColumnName::kLongest);
  // Avoids a search through all moves for each of thousands of columns.
  if (!to.Columns()->FindName(name)) return false;
  const ValueLocation place = PlaceOf(column);
  // Stored and computed values lie in separate areas, so an equal offset alone doesn't identify a
  // column.
  return std::ranges::any_of(moves, [&](const RowMap::Move& move) {
    return move.isComputed == place.isComputed && move.from == place.offset;
  });
}

std::size_t BytesInRow(const ServerTable& table, const qjVar& column) {
  return static_cast<std::size_t>(column.length *
                                  CountValues(*table.columns, column, table.file->RowLength()));
}

}  // namespace zolt
