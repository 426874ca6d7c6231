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
      const bool isNext = !chunks.empty() && chunks.back().begin + chunks.back().length == offset;
      if (!isNext) chunks.push_back({offset, 0, 0});
      Chunk& chunk = chunks.back();
      chunk.length += length;
      chunk.there = std::min(chunk.length, rowLength - chunk.begin);  // the last value may end with the row
    }
  }

  std::size_t StoredBytes() const { return storedBytes; }
  std::size_t ComputedBytes() const { return computedBytes; }
  std::size_t Length() const { return storedBytes + computedBytes; }

  // Returns whether rows can be copied unchanged.
  bool AreWhole() const {
    return computedBytes == 0 && chunks.size() == 1 && chunks[0].there == wholeLength &&
           chunks[0].length == wholeLength;
  }

  std::byte* Write(const char* row, const char* computed, std::byte* target) const {
    for (const Chunk& chunk : chunks) {
      CopyWords(row + chunk.begin, chunk.there / kWord, target);
      if (chunk.there < chunk.length) {
        std::byte* const last = target + chunk.length - kWord;
        std::fill_n(last, kWord, std::byte());
        std::memcpy(last, row + chunk.begin + chunk.length - kWord, chunk.there % kWord);
      }
      target += chunk.length;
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

  struct Chunk {
    std::size_t begin, length, there;
  };

  const std::size_t wholeLength;
  std::vector<Chunk> chunks;
  std::size_t storedBytes = 0, computedBytes = 0;
};

}  // namespace zolt
