// What the fields of CSV files say, in the ways in which people and programs write numbers and dates.
//
// Texts are read in words of eight characters, the first in the lowest byte. A word may reach past the text
// on either side, which needs room around it.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>

namespace zolt {

using Word = std::uint64_t;

constexpr Word Repeat(char character) { return ~Word{0} / 255 * static_cast<unsigned char>(character); }

inline Word ReadWord(const char* at) {
  Word word;
  std::memcpy(&word, at, sizeof word);
  return word;
}

// Sets the highest bit of the first zero byte, and perhaps of others above it.
constexpr Word FindZero(Word word) { return (word - Repeat(1)) & ~word & Repeat('\x80'); }

constexpr int ByteOf(Word bit) { return std::countr_zero(bit) / 8; }

constexpr bool AreDigits(Word word) {
  return ((word + Repeat(0x7F - '9')) | (word - Repeat('0'))) & Repeat('\x80') ? false : true;
}

// Most numbers are short: they have up to eight digits, a point among them or not.
struct ShortNumber {
  Word digits;  // as characters, with zeros before them
  int decimals;
};

inline std::optional<ShortNumber> ReadShortNumber(std::string_view text) {
  if (text.empty() || text.size() > sizeof(Word)) return {};
  // The text ends with the word.
  const int unused = 8 * static_cast<int>(sizeof(Word) - text.size());
  const Word before = (Word{1} << unused) - 1;
  Word word = ReadWord(text.data() + text.size() - sizeof(Word));
  word = (word & ~before) | (Repeat('0') & before);
  int decimals = 0;
  if (const Word point = FindZero(word ^ Repeat('.'))) {
    if (text.size() == 1) return {};
    const int place = 8 * ByteOf(point);
    decimals = 7 - ByteOf(point);
    const Word ahead = word & ((Word{1} << place) - 1);
    const Word behind = decimals ? word >> (place + 8) << (place + 8) : 0;
    word = behind | ahead << 8 | '0';
  }
  if (!AreDigits(word)) return {};
  return ShortNumber{word, decimals};
}

// The number that eight digits make.
constexpr Word EightDigits(Word digits) {
  digits -= Repeat('0');
  digits = digits * 10 + (digits >> 8);  // pairs, in every second byte
  constexpr Word kPairs = 0x000000FF000000FF;
  return ((digits & kPairs) * (100 + (Word{1'000'000} << 32)) +
          (digits >> 16 & kPairs) * (1 + (Word{10'000} << 32))) >>
         32;
}

// Whole numbers that a double can't hold exactly are no numbers here but names for something.
std::optional<double> ReadLongNumber(std::string_view text);

// With a point before its decimals. Both the digits and the power of ten are exact in short numbers, so that
// the quotient is rounded as it should be.
inline std::optional<double> ReadNumber(std::string_view text) {
  static constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  const bool isNegative = text.starts_with('-');
  const auto number = ReadShortNumber(text.substr(isNegative));
  if (!number) return ReadLongNumber(text);
  const double value = static_cast<double>(EightDigits(number->digits)) / kPowers[number->decimals];
  return isNegative ? -value : value;
}

// The same with a point or a comma before the decimals; the other one may stand between groups of three
// digits: 1.234,5.
std::optional<double> ReadMarkedNumber(std::string_view text, char decimalMark);

// What files write where a number is missing, or none that can be counted with.
bool IsMissingNumber(std::string_view text);

// Postcodes and the like begin with zeros that numbers would lose.
inline bool IsCode(std::string_view text) {
  return text.size() > 1 && text[0] == '0' && text.find_first_not_of("0123456789") == text.npos;
}

// In which order a date has its parts. That of 1/2/2015 can only be told from others of its column.
enum DateOrder : std::uint8_t { kYearFirst = 1, kDayFirst = 2, kMonthFirst = 4, kAnyOrder = 7 };

struct DateOrders {
  std::uint8_t possible = 0;  // those that make a date of the text
  bool hasTime = false;
  std::uint8_t decimals = 0;  // of its seconds
  bool hasZone = false;       // that the time leaves out: it is what clocks there show
};
DateOrders OrdersOfDate(std::string_view text);

// Days since 1960, or seconds with the time of the day.
std::optional<double> ReadDate(std::string_view text, DateOrder order, bool asSeconds);

// The same for 20150131.
std::optional<double> ReadCompactDate(std::string_view text, bool asSeconds);

// The first day of a month such as 2015-01 or Jan 2015. 2014-15 is none, but 2011-12 may be a season as well.
std::optional<double> ReadMonth(std::string_view text);
bool MayBeSeason(std::string_view month);

}  // namespace zolt
