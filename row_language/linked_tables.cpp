#include "row_language/linked_tables.h"

#include <algorithm>

#include "host/api/interruption.h"
#include "row_language/lexer.h"
#include "row_language/operations.h"

namespace zolt::programs {

LinkedIndex::LinkedIndex(const LinkedTable& table, const std::vector<const LinkedTable::Column*>& keyColumns,
                         bool hasMissing) {
  std::size_t size = 0;
  for (const LinkedTable::Column* column : keyColumns)
    size += operations::kKeyHeader + static_cast<std::size_t>(column->length);
  std::string room(size, ' ');
  const Buffer buffer{room.data(), room.size()};
  constexpr std::size_t kOfEntry = 64;
  for (const LinkedTable::Chunk& chunk : table.chunks) {
    CheckInterruption(chunk.count * (kOfEntry + size));
    for (std::size_t i = 0; i < chunk.count; ++i) {
      const char* row = chunk.rows + i * table.rowLength;
      Slice key;
      bool hasValue = hasMissing;
      for (const LinkedTable::Column* column : keyColumns) {
        const Cell cell{const_cast<char*>(row) + column->offset, static_cast<std::size_t>(column->length)};
        if (column->isText) {
          const Slice text = operations::LoadText(cell);
          hasValue |= !TrimRight(text).empty();
          key = operations::AddTextToKey(key, text, buffer);
        } else {
          const double number = operations::Load(cell);
          hasValue |= !IsMissing(number);
          key = operations::AddNumberToKey(key, number, buffer);
        }
      }
      if (hasValue) rows.emplace(key, row);
    }
  }
}

const LinkedTable* LinkedTables::Find(TextView name) const {
  const auto found = std::find_if(tables.begin(), tables.end(), [&](const LinkedTable& table) {
    return FoldCase(table.name) == FoldCase(name);
  });
  return found == tables.end() ? nullptr : &*found;
}

const LinkedTable::Column* LinkedTables::Find(const LinkedTable& table, TextView name) {
  const auto found = std::find_if(
      table.columns.begin(), table.columns.end(),
      [&](const LinkedTable::Column& column) { return FoldCase(column.name) == FoldCase(name); });
  return found == table.columns.end() ? nullptr : &*found;
}

bool LinkedTables::IsRepresentable(const LinkedTable& table, const LinkedTable::Column& column) {
  return !column.isText || std::ranges::all_of(table.chunks, [&](const LinkedTable::Chunk& chunk) {
    const char* const end = chunk.rows + chunk.count * table.rowLength;
    for (const char* row = chunk.rows; row < end; row += table.rowLength) {
      if (row[column.offset] == kSubstitute) return false;
    }
    return true;
  });
}

std::shared_ptr<const LinkedIndex> LinkedTables::IndexOf(
    const LinkedTable& table, const std::vector<const LinkedTable::Column*>& keyColumns) {
  std::shared_ptr<const LinkedIndex>& index = indexes[keyColumns];
  if (index == nullptr) index = std::make_shared<LinkedIndex>(table, keyColumns, matchMissing);
  return index;
}

}  // namespace zolt::programs
