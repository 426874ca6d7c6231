// What decides how values compare, without the values.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "host/api/missing.h"

namespace zolt {

// Orders texts as CompareBytes does, by their first eight bytes: that decides most comparisons.
inline constexpr std::size_t kWordLength = 8;
inline std::uint64_t OrderWord(std::string_view text) {
  char bytes[kWordLength + 1] = "        ";
  std::copy_n(text.begin(), std::min(text.size(), kWordLength), bytes);
  std::uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return __builtin_bswap64(word);
}

// Of a text, or else of a number, that stands in a row.
inline std::uint64_t OrderWordAt(const char* value, bool isText, std::size_t length) {
  if (isText) return OrderWord(std::string_view(value, length));
  double number;
  std::memcpy(&number, value, sizeof number);
  return OrderWord(number);
}

// Where values stand in the order of their column, in a byte each: all with one rank are less than those with
// the next. Frequent values have a rank of their own.
struct ValueRanks {
  // The least word of each rank, from 0 on. Where the next one has the same, no value has the rank.
  using Begins = std::array<std::uint64_t, 256>;

  const std::uint8_t* first = nullptr;  // null: they aren't known
  const Begins* begins = nullptr;
  std::uint64_t number = 0;      // of the order: no other one has it
  const char* values = nullptr;  // of the same rows, one right behind the other; null: they aren't at hand
};

}  // namespace zolt
