// Text inside the system: one 32-bit code point a character, passed as a view. Trailing blanks never matter.
#pragma once

#include <string>
#include <string_view>

namespace zolt {

using QJChar = char32_t;
using Text = std::u32string;
using TextView = std::u32string_view;

// Literals and names of our own making; anything from outside goes through a transcoder.
inline Text FromAscii(std::string_view ascii) { return Text(ascii.begin(), ascii.end()); }

constexpr bool IsAsciiDigit(QJChar character) { return character >= '0' && character <= '9'; }
constexpr bool IsAsciiLetter(QJChar character) {
  return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

}  // namespace zolt
