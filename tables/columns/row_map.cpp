#include "tables/columns/row_map.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/api/missing.h"

namespace zolt {
namespace {

using Moves = std::vector<RowMap::Move>;

// What lies side by side in both rows goes over at once.
Moves Join(const Moves& moves) {
  Moves joined;
  for (const RowMap::Move& move : moves) {
    if (!joined.empty()) {
      RowMap::Move& last = joined.back();
      const auto length = static_cast<std::int64_t>(last.length);
      const bool isNext = move.from == last.from + length && move.to == last.to + length;
      if (isNext && move.isComputed == last.isComputed && !move.isTurned && !last.isTurned) {
        last.length += move.length;
        continue;
      }
    }
    joined.push_back(move);
  }
  return joined;
}

}  // namespace

RowMap::RowMap(const qjVarList& columns, std::size_t rowLength, std::vector<Move> itsMoves)
    : blankRow(rowLength, '\0'), moves(Join(itsMoves)) {
  std::size_t bytes = 0;
  std::vector<bool> isMoved(rowLength);
  for (const qjVar& column : columns) {
    if (column.offset < 0) continue;
    const auto length = static_cast<std::size_t>(column.length);
    char* const place = blankRow.data() + column.offset;
    std::fill_n(place, length, ' ');
    if (column.type == qjVar::kNumeric) std::memcpy(place, &kMissing, sizeof kMissing);
    bytes += length;
  }
  for (const Move& move : moves) std::fill_n(isMoved.begin() + move.to, move.length, true);
  const auto moved = std::ranges::count(isMoved, true);
  isFilled = std::cmp_equal(moved, rowLength);
  isWhole = std::cmp_equal(moved, bytes) && std::ranges::all_of(moves, [](const Move& move) {
              return move.from == move.to && !move.isComputed && !move.isTurned;
            });
}

void RowMap::SetValues(const char* row, const char* computed, char* target) const {
  for (const auto& [isComputed, from, to, length, isTurned] : moves) {
    const char* const value = (isComputed ? computed : row) + from;
    if (length == sizeof(double)) {
      std::memcpy(target + to, value, sizeof(double));  // no call
    } else {
      std::memcpy(target + to, value, length);
    }
    if (isTurned) std::reverse(target + to, target + to + length);
  }
}

}  // namespace zolt
