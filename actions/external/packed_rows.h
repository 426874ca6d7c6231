// Row format for module processes: only the requested columns, each value padded to whole words, followed by
// all computed values if any is requested.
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
  // Sets the offsets of the columns in this format.
  PackedRows(std::span<ExtColumn> columns, std::size_t rowLength, std::size_t computedLength)
      : wholeLength(rowLength) {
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

  // Returns whether rows can be copied unchanged.
  bool AreWhole() const {
    return computedBytes == 0 && pieces.size() == 1 && pieces[0].there == wholeLength &&
           pieces[0].length == wholeLength;
  }

  std::byte* Write(const char* row, const char* computed, std::byte* target) const {
    for (const Piece& piece : pieces) {
      CopyWords(row + piece.begin, piece.there / kWord, target);
      if (piece.there < piece.length) {
        std::byte* const last = target + piece.length - kWord;
        std::fill_n(last, kWord, std::byte());
        std::memcpy(last, row + piece.begin + piece.length - kWord, piece.there % kWord);
      }
      target += piece.length;
    }
    if (computedBytes > 0) std::memcpy(target, computed, computedBytes);
    return target + computedBytes;
  }

 private:
  static constexpr std::size_t kWord = 8;

  // Faster than memcpy for short rows, as most are.
  static void CopyWords(const char* from, std::size_t words, std::byte* to) {
    constexpr std::size_t kMany = 16;
    if (words > kMany) {
      std::memcpy(to, from, words * kWord);
      return;
    }
    for (std::size_t i = 0; i < words; ++i) std::memcpy(to + i * kWord, from + i * kWord, kWord);
  }

  struct Piece {
    std::size_t begin, length, there;
  };

  const std::size_t wholeLength;
  std::vector<Piece> pieces;
  std::size_t storedBytes = 0, computedBytes = 0;
};

}  // namespace zolt
