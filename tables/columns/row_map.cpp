#include "tables/columns/row_map.h"

#include <algorithm>
#include <cstring>

#include "host/api/missing.h"

namespace zolt {

RowMap::RowMap(const qjVarList& columns, std::size_t rowLength, std::vector<Move> itsMoves)
    : blankRow(rowLength, '\0'), moves(std::move(itsMoves)) {
  std::size_t bytes = 0;
  for (const qjVar& column : columns) {
    if (column.offset < 0) continue;
    const auto length = static_cast<std::size_t>(column.length);
    char* const place = blankRow.data() + column.offset;
    std::fill_n(place, length, ' ');
    if (column.type == qjVar::kNumeric) std::memcpy(place, &kMissing, sizeof kMissing);
    bytes += length;
  }
  isWhole = std::ranges::all_of(
      moves, [](const Move& move) { return move.from == move.to && !move.isComputed && !move.isTurned; });
  for (const Move& move : moves) bytes -= move.length;
  isWhole &= bytes == 0;
}

void RowMap::SetValues(const char* row, const char* computed, char* target) const {
  for (const auto& [isComputed, from, to, length, isTurned] : moves) {
    std::memcpy(target + to, (isComputed ? computed : row) + from, length);
    if (isTurned) std::reverse(target + to, target + to + length);
  }
}

}  // namespace zolt
