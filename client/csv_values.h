// Conversion of CSV fields to numbers and dates, in the usual formats.
//
// Texts are read in little-endian 8-byte words, which may extend beyond the text on both sides. So 8 bytes
// before and after a text must be readable.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace zolt {

// Eight characters, which are processed at the same time.
using Word = std::uint64_t;

constexpr Word Repeat(char character) { return ~Word{0} / 255 * static_cast<unsigned char>(character); }

inline Word ReadWord(const char* at) {
  Word word;
  std::memcpy(&word, at, sizeof word);
  return word;
}

// Sets the highest bit of the first zero byte, and possibly of further bytes above it.
constexpr Word FindZero(Word word) { return (word - Repeat(1)) & ~word & Repeat('\x80'); }

constexpr int ByteOf(Word bit) { return std::countr_zero(bit) / 8; }

constexpr bool AreDigits(Word word) {
  return ((word + Repeat(0x7F - '9')) | (word - Repeat('0'))) & Repeat('\x80') ? false : true;
}

constexpr bool IsDigit(char each) { return each >= '0' && each <= '9'; }

// Fast path for numbers of up to eight characters, including a decimal point.
struct ShortNumber {
  Word digits;  // eight digits, with leading zeros
  int decimals;
};

inline std::optional<ShortNumber> ReadShortNumber(std::string_view text) {
  if (text.empty() || text.size() > sizeof(Word)) return {};
  // The last character of the text is in the last byte.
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

// Converts eight digits to a number (SIMD within a register).
constexpr Word EightDigits(Word digits) {
  digits -= Repeat('0');
  digits = digits * 10 + (digits >> 8);  // two-digit numbers in every second byte
  constexpr Word kPairs = 0x000000FF000000FF;
  return ((digits & kPairs) * (100 + (Word{1'000'000} << 32)) +
          (digits >> 16 & kPairs) * (1 + (Word{10'000} << 32))) >>
         32;
}

// Returns nothing for numbers whose last digits a double would lose: 9007199254740993 and
// 1523456789.1612345678 are identifiers. Short numbers may have any number of decimals.
std::optional<double> ReadLongNumber(std::string_view text);

// Converts a number with a decimal point. For short numbers, digits and power of ten are exact, so the
// quotient is correctly rounded.
inline std::optional<double> ReadNumber(std::string_view text) {
  static constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  const bool isNegative = text.starts_with('-');
  const auto number = ReadShortNumber(text.substr(isNegative));
  if (!number) return ReadLongNumber(text);
  const double value = static_cast<double>(EightDigits(number->digits)) / kPowers[number->decimals];
  return isNegative ? -value : value;
}

// The same with the given decimal mark. Thousands may be separated by the other mark, blanks or apostrophes:
// 1.234,5 or 1 234,5; and as in India: 12,34,567. Percentages are divided by 100.
std::optional<double> ReadMarkedNumber(std::string_view text, char decimalMark, bool isPercentage = false);

// Removes blanks of all kinds on both sides.
std::string_view TrimAllBlanks(std::string_view text);
// The same if one of them isn't ASCII, such as those that web pages contain.
std::string_view TrimWideBlanks(std::string_view text);

inline constexpr std::string_view kRealMinus = "\u2212";  // as it is printed in books
// A text that begins with a real minus sign, with that of ASCII instead.
class WithPlainMinus {
 public:
  explicit WithPlainMinus(std::string_view text);
  operator std::string_view() const;

 private:
  std::string padded;
};

// The number in a negative one as accounts have it, such as (1,250) or 12.50-. Empty for other texts. 92- may
// be a code or a grade, unless the text must be a number.
std::string_view FindAccountedNumber(std::string_view text, bool mustBeNumber);

inline constexpr std::string_view kPercent = "%";
struct AmountSymbol {
  std::string_view text;
  bool hasCommas = false;  // the usual decimal marks of the currency

  // Such as CAD 12.
  constexpr bool MayBeginCode() const { return text.back() >= 'A' && text.back() <= 'Z'; }
};
// Those that contain others come first.
inline constexpr AmountSymbol kAmountSymbols[] = {
    {kPercent},    {"R$", true},  {"$"},         {"€", true},   {"£"},         {"¥"},         {"₹"},
    {"₩"},         {"₽", true}, {"₺", true},   {"₪"},         {"₱"},         {"₫", true},   {"kr.", true},
    {"kr", true},  {"zł", true},  {"Kč", true},  {"Ft", true},  {"Fr."},       {"CHF"},       {"EUR", true},
    {"USD"},       {"GBP"},       {"JPY"},       {"CNY"},       {"INR"},       {"CAD"},       {"AUD"},
    {"NZD"},       {"MXN"},       {"SEK", true}, {"NOK", true}, {"DKK", true}, {"PLN", true}, {"CZK", true},
    {"HUF", true}, {"RON", true}, {"BRL", true}, {"ZAR", true}};

// An amount or a percentage, such as $1,234.50, -$5, ($5), $ (5), 20 €, 20- € or 5%.
struct Amount {
  std::string_view number{};
  bool isNegative = false;
  std::uint8_t symbol = 0;      // from 1 on: its position in kAmountSymbols
  bool isSymbolBehind = false;  // 20 €
};
// Returns nothing for other texts, for codes such as $0123, and for large amounts whose cents a number would
// lose.
std::optional<Amount> SplitAmount(std::string_view text);
// Converts an amount with this symbol; 5% is 0.05.
std::optional<double> ReadAmount(std::string_view text, std::uint8_t symbol, char decimalMark);

// Inf, -infinity and the like, which tables can't store.
bool IsInfinity(std::string_view text);
// Common markers of missing or infinite numbers, such as ., NA, NaN and null.
bool IsMissingNumber(std::string_view text);

// Whether a number would lose the beginning of a text: 01234, 01.11 and phone numbers such as +4930123456.
// With a sign, -0012 is a number.
inline bool IsCode(std::string_view text) {
  constexpr std::size_t kPhone = 11;  // shorter ones may be differences
  if (text.size() < 2 || (text[0] != '0' && text[0] != '+') || !IsDigit(text[1])) return false;
  return text[0] == '0' ||
         (text[1] != '0' && text.size() >= kPhone && text.find_first_not_of("0123456789 ", 1) == text.npos);
}

// Whether a text such as 2E10 is a number, but also a usual code: programs write 2e+10 or 2.0E10, and leave
// out the plus only before larger exponents.
inline bool MayBeExponentCode(std::string_view text) {
  const std::size_t mark = text.find_first_not_of("0123456789");
  if (mark == 0 || mark >= text.size() || (text[mark] != 'e' && text[mark] != 'E')) return false;
  const std::string_view exponent = text.substr(mark + 1);
  return exponent.size() == 1 ? IsDigit(exponent[0])
                              : exponent.size() == 2 && exponent < "16" && IsDigit(exponent[1]);
}

// Months and quarters of the years until 2039, such as 11.2025, which may also be numbers.
inline bool IsPeriod(std::string_view text) {
  if (text.size() > 7) return false;
  const std::size_t point = text.find('.');
  return point <= 2 && text.size() == point + 5 && text[point + 1] == '2' && text[point + 2] == '0' &&
         text[point + 3] < '4';
}

// Order of year, month and day. That of 1/2/2015 can only be determined from other dates of the column.
enum DateOrder : std::uint8_t { kYearFirst = 1, kDayFirst = 2, kMonthFirst = 4, kAnyOrder = 7 };

// In which orders of day, month and year a text can be read as a date. A month name or a leading year with
// four digits is clear in any order. Other dates with points begin with the day.
struct DateOrders {
  std::uint8_t possible = 0;
  bool hasTime = false;
  std::uint8_t decimals = 0;  // decimals of seconds
  bool hasZone = false;       // a time zone, which is ignored: times are local
  bool isMissing = false;     // written instead of no date, such as 0000-00-00 or 1/1/0001
  // The same as `possible` if numeric years may have two digits, too: 10-11-12 may also be a code.
  std::uint8_t withShortYears = 0;
  // A version such as 2023.2.3, or a number such as 4711-03-14: people alive have no dates in that year. Also
  // a date with 24:00, which would be written as 00:00 of the next day.
  bool mayBeCode = false;
};
DateOrders OrdersOfDate(std::string_view text);

// Converts a date to days since 1960, or a date-time to seconds. Years with two digits are those from 1950 to
// 2049; without a month name, as in 10-11-12, they must be allowed.
std::optional<double> ReadDate(std::string_view text, DateOrder order, bool asSeconds,
                               bool hasShortYears = false);

bool IsYear(std::string_view text);  // with four digits

// The same for dates such as 20150131, and for the first day of months such as 201501 and 01/2015, but not
// for 150131.
std::optional<double> ReadCompactDate(std::string_view text, bool asSeconds);

// Times of day and durations, also with decimals, such as 9:05, 10:00, 1:02:33 and 10:02:33; 59.40 may be
// one, too. Hundreds are such as 101:30. Texts never sort -0:45 and 1:30 PM.
enum class TimeForm {
  None,
  Number,
  ShortHour,
  LongHour,
  ShortHourWithSeconds,
  LongHourWithSeconds,
  Hundreds,
  Unsorted,
  Count
};
TimeForm FormOfTime(std::string_view text);  // doesn't examine numbers

// The first day of a month such as 2015-01 or Jan 2015. 2014-15 isn't a month, but 2011-12 may also be a
// season.
std::optional<double> ReadMonth(std::string_view text);
bool MayBeSeason(std::string_view month);

}  // namespace zolt
