// Texts inside the system consist of 32-bit code points and are passed as views. Trailing blanks are never
// significant.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace zolt {

using QJChar = char32_t;
using Text = std::u32string;
using TextView = std::u32string_view;

// For literals and internal names. Texts from outside must be converted by a transcoder.
inline Text FromAscii(std::string_view ascii) { return Text(ascii.begin(), ascii.end()); }

constexpr bool IsAsciiDigit(QJChar character) { return character >= '0' && character <= '9'; }
constexpr bool IsAsciiLetter(QJChar character) {
  return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

inline bool IsAscii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char byte) { return static_cast<signed char>(byte) >= 0; });
}

constexpr TextView TrimRight(TextView text) { return text.substr(0, text.find_last_not_of(U' ') + 1); }

// Compares eight bytes at a time, since values in rows are padded to the width of their column.
inline std::string_view TrimRight(std::string_view text) {
  static_assert(std::endian::native == std::endian::little);
  std::size_t length = text.size();
  for (; length >= 8; length -= 8) {
    std::uint64_t last;
    std::memcpy(&last, text.data() + length - 8, sizeof last);
    const std::uint64_t others = last ^ 0x2020202020202020;  // bytes other than blanks
    if (others != 0) return text.substr(0, length - static_cast<std::size_t>(std::countl_zero(others)) / 8);
  }
  while (length > 0 && text[length - 1] == ' ') --length;
  return text.substr(0, length);
}

// For formatted values, which can have blanks on both sides.
inline std::string_view TrimBlanks(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  return TrimRight(text);
}

}  // namespace zolt
