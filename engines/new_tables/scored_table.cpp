/*
 * Builds the rows of a new table from two sources: a RowMap copies the carried columns of an input
 * row, and a scorer supplies the others in layout order. Carry and CopyPartitionColumns prepare
 * the layout and the moves, so they have to be called before Make, which gives each thread its own
 * ScoredRows.
 */
#include "engines/new_tables/scored_table.h"

#include <algorithm>
#include <cstring>

#include "request/columns.h"
#include "request/copied_columns.h"
#include "runtime/text/strings.h"
#include "tables/partitions.h"

namespace zolt {

ScoredRows::ScoredRows(const RowLayout& layout, std::vector<RowMap::Move> moves)
    : map(*layout.Columns(), layout.RowLength(), moves), nowhere(layout.RowLength()) {
  for (const qjVar& column : *layout.Columns()) {
    const bool isCarried = std::ranges::find(moves, column.offset, &RowMap::Move::to) != moves.end();
    if (isCarried) continue;
    fields.push_back({static_cast<std::size_t>(column.offset), static_cast<std::size_t>(column.length)});
  }
}

ScoredRows& ScoredRows::Begin(std::size_t row) {
  KeepFirst(status, made->Add(1, target));
  // Lets scorers go on writing without checks. As the first error is kept, all later rows land
  // here too, and Outcome reports it.
  if (status.Failed()) target = nowhere.data();
  const char* const computed = rows->computed ? rows->Computed(row) : nullptr;
  map.MakeRow(rows->Row(row), computed, reinterpret_cast<char*>(target));
  next = 0;
  return *this;
}

ScoredRows& ScoredRows::Add(double value) {
  // Begin resets `next`; a row takes at most one Add for each entry of `fields`.
  std::memcpy(target + fields[next++].offset, &value, sizeof value);
  return *this;
}

ScoredRows& ScoredRows::Add(std::string_view text) {
  const auto [offset, length] = fields[next++];
  // In a column of 5 bytes, "abc" gets two blanks and "abcdef" becomes "abcde".
  const std::size_t size = std::min(text.size(), length);
  std::copy_n(std::as_bytes(std::span(text)).begin(), size, target + offset);
  std::fill_n(target + offset + size, length - size, std::byte{' '});
  return *this;
}

bool ScoredTable::Carry(const qjVar& column) {
  if (!IsGranted(visible, column)) return false;
  if (!IsCopied(column, layout, moves)) moves.push_back(CopyColumn(*visible.table, column, layout));
  return true;
}

void ScoredTable::CopyPartitionColumns() {
  const ServerTable& table = *visible.table;
  if (!table.partitions) return;
  isPartitioned = true;
  // One unknown or refused column clears the flag for good, but the remaining ones are still
  // carried.
  const auto carry = [&](const qjVar* column) { isPartitioned &= column && Carry(*column); };
  for (const qjVar* const column : PartitionColumns(table)) carry(column);
  for (TextView names = table.orderBy; !names.empty();) {
    carry(table.columns->FindName(TakeOrderedName(names).name));
  }
}

Status ScoredTable::Begin(TemporaryTable& made) const {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made, RowsLike(ccx, visible)));
  // Both are copied or neither, as they name columns that the new table must have.
  if (isPartitioned) {
    made.table->partitionBy = visible.table->partitionBy;
    made.table->orderBy = visible.table->orderBy;
  }
  return {};
}

}  // namespace zolt
