// Approximate comparison keys of column values.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "host/api/missing.h"

namespace zolt {

// Maps the first eight bytes of a text to an integer with the order of CompareBytes. That decides most
// comparisons.
inline constexpr std::size_t kWordLength = 8;
inline std::uint64_t OrderWord(std::string_view text) {
  char bytes[kWordLength + 1] = "        ";
  std::copy_n(text.begin(), std::min(text.size(), kWordLength), bytes);
  std::uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return __builtin_bswap64(word);
}

// For a text or a number in a row.
inline std::uint64_t OrderWordAt(const char* value, bool isText, std::size_t length) {
  if (isText) return OrderWord(std::string_view(value, length));
  double number;
  std::memcpy(&number, value, sizeof number);
  return OrderWord(number);
}

// Ranks of a column's values in one byte each: all values of a rank are less than those of the next one.
// Frequent values have a rank of their own.
struct ValueRanks {
  // The smallest key of each rank. If the next rank has the same key, the rank is empty.
  using Begins = std::array<std::uint64_t, 256>;

  const std::uint8_t* first = nullptr;  // rank of the first row; null: ranks aren't available
  const Begins* begins = nullptr;
  std::uint64_t number = 0;      // unique for each assignment of ranks
  const char* values = nullptr;  // the values of the same rows as a dense array; null if not available
};

}  // namespace zolt
