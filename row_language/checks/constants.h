// Reads constants as people write them. The parser takes 2024-03 and 18-64 for differences, 03/2024 for a
// quotient, and 0104 for 104.
#pragma once

#include <cstdint>
#include <optional>

#include "host/api/text.h"

namespace zolt::programs {

enum class ConstantKind : std::uint8_t {
  Missing,      // . and ''
  Number,       // 18
  Code,         // 0104, 030-1234
  Calculation,  // 18-64, 555-1234, and dates that aren't read as such: 2024-03, 3/5/2024, 01/24
  Numeral,      // '18'
  Date,         // '2024-03-05'
  Time,         // '9:30'
  Word,         // 'East'
};
// What a constant is, with the quotes and parentheses around it.
ConstantKind KindOfConstant(TextView written);

inline bool IsQuoted(TextView text) { return text.starts_with(U'\'') || text.starts_with(U'"'); }
inline TextView WithoutQuotes(TextView text) {
  return IsQuoted(text) && text.back() == text.front() ? text.substr(1, text.size() - 2) : text;
}
TextView WithoutParentheses(TextView text);  // also without blanks around them
Text InQuotes(TextView text);                // 'it''s'
inline Text NameLiteral(TextView column) { return InQuotes(column) + U'n'; }

// Puts dates such as 2024-03-05 in quotes, so that they mean the same with and without them.
Text QuoteDates(TextView text);
// The number of days of a date that is written with the year first. Its time doesn't matter.
std::optional<std::int32_t> ReadDay(TextView text);
Text QuotedDay(std::int32_t day);  // '2024-03-05'

}  // namespace zolt::programs
