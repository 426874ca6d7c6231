// Rows on their way to another process: only the columns that it has asked for, each value in whole words,
// and behind them all computed values if it has asked for one.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>
#include <vector>

#include "engines/external/columns.h"

namespace zolt {

class PackedRows {
 public:
  // Moves the columns to their places in such a row.
  PackedRows(std::span<ExtColumn> columns, std::size_t rowLength, std::size_t computedLength) {
    for (ExtColumn& column : columns) {
      if (column.offset < 0) {
        computedBytes = computedLength;
        continue;
      }
      const auto offset = static_cast<std::size_t>(column.offset),
                 length = static_cast<std::size_t>(InWords(column.length));
      column.offset = static_cast<std::int32_t>(storedBytes);
      storedBytes += length;
      const bool isNext = !pieces.empty() && pieces.back().begin + pieces.back().length == offset;
      if (!isNext) pieces.push_back({offset, 0, 0});
      Piece& piece = pieces.back();
      piece.length += length;
      piece.there = std::min(piece.length, rowLength - piece.begin);  // the last value may end with the row
    }
  }

  std::size_t StoredBytes() const { return storedBytes; }
  std::size_t ComputedBytes() const { return computedBytes; }
  std::size_t Length() const { return storedBytes + computedBytes; }

  std::byte* Write(const char* row, const char* computed, std::byte* target) const {
    for (const Piece& piece : pieces) {
      std::memcpy(target, row + piece.begin, piece.there);
      std::fill(target + piece.there, target + piece.length, std::byte());
      target += piece.length;
    }
    if (computedBytes > 0) std::memcpy(target, computed, computedBytes);
    return target + computedBytes;
  }

 private:
  struct Piece {
    std::size_t begin, length, there;
  };

  std::vector<Piece> pieces;
  std::size_t storedBytes = 0, computedBytes = 0;
};

}  // namespace zolt
