// Reads constants as people write them. The parser takes 2024-03 and 18-64 for differences, 03/2024 for a
// quotient, and 0104 for 104.
#pragma once

#include <optional>
#include <vector>

#include "host/api/text.h"

namespace zolt::programs {

// What a constant probably is, from its first to its last character.
struct WrittenConstant {
  enum Kind : std::uint8_t {
    Number,  // also a calculation, such as 24*3600
    Text,    // in quotes
    Date,    // or a part of one, in any order: 2024, 2024-03, 3/5/2024, 20240305
    Range,   // 18-64, 1..5, '2024-01-01' - '2024-01-31'
    Code,    // with leading zeros
  };

  Kind kind = Number;
  zolt::Text from{}, to{};    // of a range, also if it may be a date, such as 5-2000
  bool isCalculated = false;  // by the parser, although it has no blanks
};
WrittenConstant ReadConstant(TextView written);

inline bool IsQuoted(TextView text) { return text.starts_with(U'\'') || text.starts_with(U'"'); }
inline TextView WithoutQuotes(TextView text) {
  return IsQuoted(text) && text.back() == text.front() ? text.substr(1, text.size() - 2) : text;
}

// The elements of a list in parentheses, without these.
std::vector<TextView> ReadList(TextView list);

// Puts dates such as 2024-03-05 in quotes, so that they mean the same with and without them.
Text QuoteDates(TextView text);

// The first and the last day of a month such as 2024-03 or 03/2024, in quotes. Empty for other texts.
struct Month {
  Text first, last;
};
Month ReadMonth(TextView text);

// Numbers up to here may mean days where they are added to times.
inline constexpr double kMostDays = 366;

// The number of days of a date that is written with the year first, without a time. In quotes, also of a sum
// such as '2024-03-05' + 7.
std::optional<std::int32_t> ReadDay(TextView text);
Text QuotedDay(std::int32_t day);  // '2024-03-05'

// A time of the day or a duration: 9:00, 1:05:30, -0:45, 5:30 PM, or 9 and 9.30, which may also be numbers.
struct WrittenTime {
  int seconds = 0;  // if the first number has hours
  int colons = 0;
  bool hasHalf = false;  // AM or PM

  bool IsNumber() const { return colons == 0 && !hasHalf; }  // 9 and 9.30 may be anything
};
std::optional<WrittenTime> ReadTime(TextView text);

// Whether a number in a constant begins with a zero, as in 2024-03 and 0104, but not in 0.5.
bool HasLeadingZeros(TextView text);
bool HasYear(TextView text);  // with four digits, unlike 1/24/60 and 1800-50
// Whether a text is a date with the year first, with or without a time.
bool IsWholeDate(TextView text);

// Numbers from the first to the last year are years where dates are expected. WithinYears writes that as a
// clause.
inline constexpr int kEarliestYear = 1583, kLatestYear = 2100;
Text WithinYears(const Text& value);

// Leaves out blanks and parentheses around the whole text.
TextView WithoutParentheses(TextView text);

}  // namespace zolt::programs
