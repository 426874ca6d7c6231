#include "client/csv_values.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <span>
#include <string>

#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "row_language/mistakes.h"

namespace zolt {
namespace {

char ToLower(char each) { return each >= 'A' && each <= 'Z' ? static_cast<char>(each - 'A' + 'a') : each; }

// Consumes digits at the beginning of a text.
struct Digits {
  std::int32_t number = 0;
  std::size_t count = 0;

  explicit Digits(std::string_view& text) {
    constexpr std::size_t kMost = 4;
    for (; count <= kMost && count < text.size() && IsDigit(text[count]); ++count) {
      number = 10 * number + (text[count] - '0');
    }
    text.remove_prefix(count);
  }
};

// Between thousands, before currencies, and around texts that were copied from web pages.
constexpr std::string_view kBlanks[] = {" ",      "\t",     "\u00A0", "\u202F",
                                        "\u2009", "\u2007", "\u3000", "\uFEFF"};

// Replaces the blanks and apostrophes between thousands by those of ASCII.
std::string UnifyMarks(std::string_view number) {
  std::string unified(number);
  const auto replace = [&](std::string_view mark, char its) {
    for (std::size_t at = 0; (at = unified.find(mark, at)) != unified.npos;)
      unified.replace(at, mark.size(), 1, its);
  };
  for (const std::string_view blank : std::span(kBlanks).subspan(2)) replace(blank, ' ');
  replace("’", '\'');
  return unified;
}

struct TimeOfDay {
  double seconds = 0;
  std::uint8_t decimals = 0;
  bool hasZone = false;  // a zone other than UTC
};

struct DateParts {
  std::array<std::int32_t, 3> numbers{};
  std::array<std::size_t, 3> digits{};  // their number
  std::size_t namedMonth = 3;           // index in `numbers`; 3: none
  char mark = 0;
  bool isDivided = true;  // marks separate all parts, unlike in 02JAN1960
  std::optional<TimeOfDay> time{};
  char timeMark = 0;  // before the time
};

// Whether the text is one of these words, which are in lower case.
bool IsAnyWord(std::string_view text, std::initializer_list<std::string_view> words) {
  const auto isSame = [](char letter, char its) { return ToLower(letter) == its; };
  return std::ranges::any_of(words, [&](auto word) { return std::ranges::equal(text, word, isSame); });
}

// Consumes a month name such as "Jan", "JAN" or "January". Returns its number, or 0.
std::int32_t TakeMonth(std::string_view& text) {
  constexpr std::string_view kMonths[] = {"january",   "february", "march",    "april",
                                          "may",       "june",     "july",     "august",
                                          "september", "october",  "november", "december"};
  constexpr std::size_t kShort = 3;
  for (std::size_t month = 0; month < std::size(kMonths); ++month) {
    const std::string_view name = kMonths[month];
    const auto same = std::mismatch(name.begin(), name.end(), text.begin(), text.end(),
                                    [](char a, char b) { return a == ToLower(b); });
    const auto length = static_cast<std::size_t>(same.first - name.begin());
    if (length != name.size() && length != kShort) continue;
    text.remove_prefix(length);
    return static_cast<std::int32_t>(month + 1);
  }
  return 0;
}

// Number of significant decimals, up to the precision of date-times.
std::uint8_t CountDecimals(std::string_view seconds) {
  constexpr std::size_t kMost = 6;
  const std::size_t point = std::min(seconds.find('.'), seconds.size());
  const std::size_t end = seconds.find_last_not_of("0.") + 1;
  return static_cast<std::uint8_t>(std::min(std::max(end, point + 1) - point - 1, kMost));
}

// Consumes a time zone such as Z, +01:00, -0530 or +01. Returns whether it is another zone than UTC.
bool TakeZone(std::string_view& text) {
  std::string_view zone = TrimBlanks(text);
  const bool isUtc = zone == "Z" || zone == "UTC";
  if (isUtc) text = {};
  if (isUtc || (!zone.starts_with('+') && !zone.starts_with('-'))) return false;
  zone.remove_prefix(1);
  const Digits hour(zone);
  if (hour.count == 2 && zone.starts_with(':')) zone.remove_prefix(1);
  const Digits minute(zone);
  const bool isWhole = hour.count == 4 ? minute.count == 0 : hour.count == 2 && minute.count != 1;
  if (!isWhole || !zone.empty() || minute.count > 2) return false;
  text = {};
  return hour.number != 0 || minute.number != 0;
}

// Parses a time such as 12:30, 12:30:05.5, 12:30:05,5, 12:30+01:00 or 1:30 PM, with the preceding separator.
// Time zones are ignored: the time is local. 24:00 ends the day.
std::optional<TimeOfDay> ReadTime(std::string_view text) {
  if (text.empty() || std::string_view("T :").find(text[0]) == text.npos) return {};
  text.remove_prefix(1);
  const Digits hour(text);
  if (hour.count == 0 || hour.count > 2 || !text.starts_with(':')) return {};
  text.remove_prefix(1);
  const Digits minute(text);
  if (minute.count != 2 || minute.number > 59) return {};
  double seconds = 0;
  std::uint8_t decimals = 0;
  if (text.starts_with(':')) {
    const std::size_t end = std::min(text.find_first_not_of("0123456789.,", 1), text.size());
    std::string second(text.substr(1, end - 1));
    std::ranges::replace(second, ',', '.');
    const char* const last = second.data() + second.size();
    const auto [rest, error] = std::from_chars(second.data(), last, seconds);
    if (error != std::errc() || rest != last || !(seconds < 60)) return {};
    decimals = CountDecimals(second);
    text.remove_prefix(end);
  }
  std::int32_t hours = hour.number;
  const bool hasZone = TakeZone(text);
  text = TrimBlanks(text);
  if (text.size() == 2 && ToLower(text[1]) == 'm' && hours >= 1 && hours <= 12) {
    const char half = ToLower(text[0]);
    if (half == 'a' || half == 'p') hours = hours % 12 + (half == 'p' ? 12 : 0), text = {};
  }
  const double second = hours * 3600 + minute.number * 60 + seconds;
  if (!text.empty() || second > kDayLength) return {};
  return TimeOfDay{second, decimals, hasZone};
}

std::optional<DateParts> SplitDate(std::string_view text) {
  text = TrimBlanks(text);
  DateParts parts;
  for (std::size_t i = 0; i < 3; ++i) {
    if (i > 0 && !text.empty() && std::string_view("-/. ,").find(text[0]) != text.npos) {
      if (i == 2 && text[0] != parts.mark && parts.namedMonth == 3) return {};
      parts.mark = text[0];
      text.remove_prefix(1);
      if (parts.mark == ',' && text.starts_with(' ')) text.remove_prefix(1);
    } else if (i > 0) {
      if (parts.namedMonth == 3 && !(i == 1 && !text.empty() && !IsDigit(text[0]))) return {};
      parts.isDivided = false;
    }
    const Digits digits(text);
    parts.numbers[i] = digits.number;
    parts.digits[i] = digits.count;
    if (digits.count > 4 && i > 0) return {};
    // Years above 9999 are accepted in this format only.
    const bool isLargeYear = i > 0 && parts.numbers[0] > 9999;
    if (isLargeYear && (digits.count != 2 || parts.mark != '-')) return {};
    if (digits.count > 0) continue;
    if (i == 2 || parts.namedMonth != 3 || (parts.numbers[i] = TakeMonth(text)) == 0) return {};
    parts.namedMonth = i;
  }
  const bool isNumeric = parts.namedMonth == 3;
  if (isNumeric && std::string_view("-/.").find(parts.mark) == std::string_view::npos) return {};
  if (text.empty()) return parts;
  parts.timeMark = text[0];
  parts.time = ReadTime(text);
  return parts.time ? std::optional(parts) : std::nullopt;
}

// Whether a day is after those that people alive will see. The first and last days of years are dates, too,
// as 9999-12-31 means that something has no end.
bool IsFarDay(std::int32_t day) {
  constexpr std::int32_t kLastUsual = DayOf(CalendarDate{2200, 12, 31});
  if (day <= kLastUsual) return false;
  const CalendarDate date = CalendarDateOf(day);
  return !(date.month == 1 && date.day == 1) && !(date.month == 12 && date.day == 31);
}

// The year, or nothing if it can't have two digits. 19 Sep 12:30:45 has no year.
std::optional<std::int32_t> YearOf(const DateParts& parts, std::size_t place, bool mayBeShort) {
  constexpr std::int32_t kFirst = 1950;
  const std::int32_t year = parts.numbers[place];
  if (parts.digits[place] >= 4) return year;
  if (!mayBeShort || parts.digits[place] != 2 || !parts.isDivided || parts.timeMark == ':') return {};
  return year + (year < kFirst % 100 ? 2000 : 1900);
}

// Whether a month name or a leading year determines the order.
bool HasClearOrder(const DateParts& parts) { return parts.namedMonth != 3 || parts.digits[0] >= 4; }

std::optional<std::int32_t> DayOf(const DateParts& parts, DateOrder order, bool hasShortYears = false) {
  const std::array<std::size_t, 3> places = order == kYearFirst  ? std::array<std::size_t, 3>{0, 1, 2}
                                            : order == kDayFirst ? std::array<std::size_t, 3>{2, 1, 0}
                                                                 : std::array<std::size_t, 3>{2, 0, 1};
  const auto [yearAt, monthAt, dayAt] = places;
  const bool isNamed = parts.namedMonth != 3;
  const auto year = YearOf(parts, yearAt, isNamed ? order == kDayFirst : hasShortYears);
  if (!year || (isNamed && parts.namedMonth != monthAt)) return {};
  if (parts.digits[monthAt] > 2 || parts.digits[dayAt] > 2) return {};
  const std::int32_t month = parts.numbers[monthAt], day = parts.numbers[dayAt];
  const bool isInCalendar = *year > 1582 && *year <= 20'000 && month >= 1 && month <= 12;
  if (!isInCalendar || day < 1 || day > DaysInMonth(*year, month)) return {};
  return DayOf(CalendarDate{*year, month, day});
}

// Whether a date means that there is none, as programs and databases write it: 0000-00-00, 1/1/0001 or
// 0001-01-01T00:00:00Z.
bool IsMissingDate(const DateParts& parts) {
  constexpr std::array<std::int32_t, 3> kZero{}, kFirst{1, 1, 1};
  return std::ranges::max(parts.digits) == 4 && (parts.numbers == kZero || parts.numbers == kFirst) &&
         parts.time.value_or(TimeOfDay{}).seconds == 0;
}

// Converts eight characters with separators at two positions, which count as zeros. Returns nothing if they
// have another form.
std::optional<std::int32_t> ReadSeparated(const char* at, char mark, int first, int second) {
  const Word places = Word{0xFF} << (8 * first) | Word{0xFF} << (8 * second), word = ReadWord(at);
  if ((word & places) != (Repeat(mark) & places)) return {};
  const Word digits = (word & ~places) | (Repeat('0') & places);
  if (!AreDigits(digits)) return {};
  return static_cast<std::int32_t>(EightDigits(digits));
}

// Fast path for 2015-01-31 and 2015-01-31 12:30:00.
struct UsualDate {
  std::int32_t day;
  std::optional<std::int32_t> second{};  // second of the day
};

std::optional<UsualDate> ReadUsualDate(std::string_view text) {
  constexpr std::size_t kDate = 10, kWithTime = 19;
  if (text.size() != kDate && text.size() != kWithTime) return {};
  const auto yearAndMonth = ReadSeparated(text.data(), '-', 4, 7);
  const int tens = text[8] - '0', ones = text[9] - '0';
  if (!yearAndMonth || tens < 0 || tens > 3 || ones < 0 || ones > 9) return {};
  const std::int32_t year = *yearAndMonth / 10'000, month = *yearAndMonth / 10 % 100, day = 10 * tens + ones;
  if (year <= 1582 || month < 1 || month > 12 || day < 1 || day > DaysInMonth(year, month)) return {};
  UsualDate date{DayOf(CalendarDate{year, month, day})};
  if (text.size() == kDate) return date;
  const auto time = text[kDate] == ' ' || text[kDate] == 'T'
                        ? ReadSeparated(text.data() + kDate + 1, ':', 2, 5)
                        : std::nullopt;
  if (!time) return {};
  const std::int32_t hour = *time / 1'000'000, minute = *time / 1000 % 100, second = *time % 100;
  if (hour > 23 || minute > 59 || second > 59) return {};
  date.second = hour * 3600 + minute * 60 + second;
  return date;
}

// Fast path for 15.01.24 and 1/15/24: the orders in which they are dates. It has few branches, as columns
// contain various days and months.
std::uint8_t OrdersOfShortDate(std::string_view text) {
  constexpr std::size_t kShortest = 6, kLongest = 8;
  if (text.size() < kShortest || text.size() > kLongest) return 0;
  std::array<std::uint32_t, 3> parts{};
  std::array<int, 3> areLong{};  // 1 for two digits
  std::array<char, 3> marks{};   // behind the parts
  std::array<char, kLongest + 2> padded{};
  text.copy(padded.data(), text.size());
  const char* at = padded.data();
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto first = static_cast<std::uint32_t>(at[0] - '0');
    const auto second = static_cast<std::uint32_t>(at[1] - '0');
    if (first > 9) return 0;
    areLong[i] = second <= 9;
    parts[i] = areLong[i] ? 10 * first + second : first;
    at += 1 + areLong[i];
    marks[i] = *at++;
  }
  const char mark = marks[0];
  const bool isMark = mark == '.' || mark == '/' || mark == '-';
  if (!isMark || marks[1] != mark || at != padded.data() + text.size() + 1) return 0;
  const auto isDate = [&](std::size_t year, std::size_t month, std::size_t day) {
    constexpr std::array<std::uint8_t, 100> kDays{0, 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const std::uint32_t days = kDays[parts[month]] + (parts[month] == 2 && parts[year] % 4 == 0);
    return areLong[year] & (parts[day] - 1 < days);
  };
  const int dayFirst = kDayFirst * isDate(2, 1, 0),
            others = kYearFirst * isDate(0, 1, 2) | kMonthFirst * isDate(2, 0, 1);
  return static_cast<std::uint8_t>(mark == '.' ? dayFirst : dayFirst | others);
}

// Whether the last decimals of a large number are lost: it has others if they are computed from its value.
bool LosesDecimals(std::string_view text, double value) {
  constexpr std::size_t kMostDigits = 17, kLongWhole = 9;
  if (text.size() <= kMostDigits + 1) return false;
  text = TrimBlanks(text);
  text.remove_prefix(text.starts_with('-') || text.starts_with('+'));
  const std::size_t point = text.find('.');
  if (point == text.npos || point < kLongWhole || text.find_first_not_of("0123456789.") != text.npos)
    return false;
  text = text.substr(0, std::max(text.find_last_not_of('0'), point) + 1);
  if (text.size() == point + 1) return false;
  std::array<char, 64> digits;
  const auto [end, error] =
      std::to_chars(digits.data(), digits.data() + digits.size(), std::abs(value), std::chars_format::fixed,
                    static_cast<int>(text.size() - point - 1));
  return error != std::errc() || text != std::string_view(digits.data(), end);
}

}  // namespace

std::string_view TrimAllBlanks(std::string_view text) {
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (const std::string_view blank : kBlanks) {
      for (; text.starts_with(blank); hasChanged = true) text.remove_prefix(blank.size());
      for (; text.ends_with(blank); hasChanged = true) text.remove_suffix(blank.size());
    }
  }
  return text;
}

std::string_view TrimWideBlanks(std::string_view text) {
  if (text.empty() || static_cast<signed char>(text.front() | text.back()) >= 0) return text;
  const auto isThere = [&](std::string_view blank) {
    return text.starts_with(blank) || text.ends_with(blank);
  };
  return std::ranges::any_of(std::span(kBlanks).subspan(2), isThere) ? TrimAllBlanks(text) : text;
}

WithPlainMinus::WithPlainMinus(std::string_view text) : padded(sizeof(Word), ' ') {
  padded.append("-").append(text.substr(kRealMinus.size())).append(sizeof(Word), ' ');
}

WithPlainMinus::operator std::string_view() const {
  return std::string_view(padded).substr(sizeof(Word), padded.size() - 2 * sizeof(Word));
}

std::string_view FindAccountedNumber(std::string_view text, bool mustBeNumber) {
  text = TrimBlanks(text);
  const bool isEnclosed = text.size() > 2 && text.front() == '(' && text.back() == ')',
             hasMinus = text.ends_with('-') && (mustBeNumber || text.find_first_of(".,") != text.npos);
  if (!isEnclosed && !hasMinus) return {};
  text = text.substr(isEnclosed, text.size() - 1 - isEnclosed);
  return IsDigit(text.front()) && IsDigit(text.back()) ? text : std::string_view();
}

std::optional<double> ReadLongNumber(std::string_view text) {
  constexpr double kLargestWhole = 9007199254740992;  // 2^53
  const std::optional<double> value = TextToNumber(text);
  if (value && LosesDecimals(text, *value)) return {};
  if (!value || std::abs(*value) < kLargestWhole) return value;
  if (text.find_first_not_of("+-0123456789 ") != text.npos) return value;
  // 2^53 + 1 is rounded to 2^53, too, but ends with 3.
  return std::abs(*value) == kLargestWhole && TrimBlanks(text).ends_with('2') ? value : std::nullopt;
}

std::optional<double> ReadMarkedNumber(std::string_view text, char decimalMark, bool isPercentage) {
  constexpr std::size_t kLongest = 60;
  text = TrimBlanks(text);
  if (text.size() > kLongest) return {};
  const std::size_t sign = text.starts_with('-') || text.starts_with('+');
  std::string unified;  // with one character for each mark
  std::size_t wholeEnd = text.find_first_not_of("0123456789,.", sign);
  if (wholeEnd != text.npos) {
    text = unified = UnifyMarks(text);
    wholeEnd = text.find_first_not_of("0123456789,. '", sign);
  }
  wholeEnd = std::min({wholeEnd, text.find(decimalMark), text.size()});
  const std::string_view whole = text.substr(sign, wholeEnd - sign);
  const auto* const mark = std::ranges::find_if_not(whole, IsDigit);
  const bool hasGroups = mark != whole.end();
  const bool mayBeGroups = whole.size() > 4 && IsDigit(whole[0]) && whole[0] != '0';
  if (hasGroups && (!mayBeGroups || whole[whole.size() - 4] != *mark)) return {};
  if (hasGroups && *mark == ' ' && text[0] == '+') return {};  // a phone number
  const bool isIndian = whole.size() > 7 && whole[whole.size() - 7] == ',';
  std::string plain(text.substr(0, hasGroups ? sign : wholeEnd));
  for (std::size_t i = 0; hasGroups && i < whole.size(); ++i) {
    const std::size_t behind = whole.size() - i - 1;
    const bool isMark = isIndian ? behind > 0 && behind % 3 == 0 : behind % 4 == 3;
    if (isMark ? whole[i] != *mark : !IsDigit(whole[i])) return {};
    if (!isMark) plain += whole[i];
  }
  const std::string_view rest = text.substr(sign + whole.size());
  if (rest.find(decimalMark == '.' ? ',' : '.') != rest.npos) return {};
  if (hasGroups && rest.find_first_of("eE") != rest.npos) return {};  // 1.250E+03 has decimals
  plain += rest;
  if (isPercentage) plain += "e-2";  // dividing by 100 would round a second time
  std::ranges::replace(plain, ',', '.');
  return ReadLongNumber(plain);
}

std::optional<Amount> SplitAmount(std::string_view text) {
  constexpr std::size_t kLongest = 60;  // also of tiny percentages, which have no exponent
  text = TrimBlanks(text);
  Amount amount;
  bool hasMinus = false;  // or a plus or parentheses, on either side of the currency
  const auto takeMinus = [&] {
    const bool isEnclosed = text.size() > 2 && text.front() == '(' && text.back() == ')',
               isInFront = isEnclosed || text.starts_with('-') || text.starts_with('+'),
               isBehind = text.size() > 1 && text.back() == '-' && IsDigit(text[text.size() - 2]);
    if (hasMinus || isInFront == isBehind) return;
    hasMinus = true;
    amount.isNegative = text.front() != '+';
    text = text.substr(isInFront, text.size() - 1 - isEnclosed);
  };
  takeMinus();
  if (text.empty() || (IsDigit(text.front()) && IsDigit(text.back()))) return {};
  const auto isThere = [&](const AmountSymbol& symbol) {
    return text.ends_with(symbol.text) || (text.starts_with(symbol.text) && symbol.text != kPercent);
  };
  const auto* const symbol = std::ranges::find_if(kAmountSymbols, isThere);
  if (symbol == std::end(kAmountSymbols)) return {};
  amount.symbol = static_cast<std::uint8_t>(symbol - kAmountSymbols + 1);
  amount.isSymbolBehind = text.ends_with(symbol->text);
  amount.isSymbolBehind ? text.remove_suffix(symbol->text.size()) : text.remove_prefix(symbol->text.size());
  text = TrimAllBlanks(text);
  takeMinus();
  const bool isNumber = text.size() <= kLongest && text.find_first_of("0123456789") != text.npos &&
                        text.find_first_not_of("0123456789.,' \u00A0\u202F\u2009’") == text.npos;
  if (!isNumber || (IsCode(text) && std::ranges::all_of(text, IsDigit))) return {};
  // A number with more digits would lose the cents.
  constexpr std::ptrdiff_t kMostDigits = 15;
  const std::size_t mark = text.find_last_of(".,");
  const bool hasCents = mark != text.npos && text.size() - mark <= 3;
  if (hasCents && std::ranges::count_if(text, IsDigit) > kMostDigits) return {};
  amount.number = text;
  return amount;
}

std::optional<double> ReadAmount(std::string_view text, std::uint8_t symbol, char decimalMark) {
  const auto amount = SplitAmount(text);
  if (!amount || amount->symbol != symbol) return {};
  const auto value =
      ReadMarkedNumber(amount->number, decimalMark, kAmountSymbols[amount->symbol - 1].text == kPercent);
  return value && amount->isNegative ? -*value : value;
}

bool IsInfinity(std::string_view text) {
  text = TrimBlanks(text);
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  return IsAnyWord(text, {"inf", "infinity"});
}

bool IsMissingNumber(std::string_view text) {
  text = TrimBlanks(text);
  if (text.empty() || IsDigit(text.front()) || IsDigit(text.back())) return false;
  if (text[0] == '.') return TextToNumber(text).has_value();  // also .A
  return IsAnyWord(text, {"na", "n/a", "nan", "null"}) || IsInfinity(text);
}

DateOrders OrdersOfDate(std::string_view text) {
  if (const auto usual = ReadUsualDate(text)) {
    return {.possible = kAnyOrder,
            .hasTime = usual->second.has_value(),
            .withShortYears = kAnyOrder,
            .mayBeCode = IsFarDay(usual->day)};
  }
  if (const std::uint8_t orders = OrdersOfShortDate(text)) return {.withShortYears = orders};
  const auto parts = SplitDate(text);
  if (!parts) return {};
  if (IsMissingDate(*parts)) return {.isMissing = true, .withShortYears = kAnyOrder};
  const TimeOfDay time = parts->time.value_or(TimeOfDay{});
  DateOrders orders{0, parts->time.has_value(), time.decimals, time.hasZone};
  const bool isDayFirst = parts->mark == '.' && !HasClearOrder(*parts);
  for (const DateOrder order : {kYearFirst, kDayFirst, kMonthFirst}) {
    if ((isDayFirst && order != kDayFirst) || !DayOf(*parts, order, true)) continue;
    orders.withShortYears |= order;
    const auto day = DayOf(*parts, order);
    if (!day) continue;
    orders.possible |= order;
    orders.mayBeCode |= IsFarDay(*day);
  }
  orders.mayBeCode |= time.seconds == kDayLength;
  // Dates with points have two digits if they begin with the year. Versions have not.
  orders.mayBeCode |= parts->mark == '.' && parts->digits[0] >= 4 && parts->digits[1] + parts->digits[2] < 4;
  if (orders.possible != 0 && HasClearOrder(*parts)) orders.possible = orders.withShortYears = kAnyOrder;
  return orders;
}

std::optional<double> ReadDate(std::string_view text, DateOrder order, bool asSeconds, bool hasShortYears) {
  if (const auto usual = ReadUsualDate(text)) {
    return asSeconds ? usual->day * kDayLength + usual->second.value_or(0) : usual->day;
  }
  const auto parts = SplitDate(text);
  if (!parts || IsMissingDate(*parts)) return {};
  for (const DateOrder other : {kYearFirst, kDayFirst, kMonthFirst}) {
    if (HasClearOrder(*parts) && !DayOf(*parts, order) && DayOf(*parts, other)) order = other;
  }
  const auto day = DayOf(*parts, order, hasShortYears);
  if (!day) return {};
  return asSeconds ? *day * kDayLength + parts->time.value_or(TimeOfDay{}).seconds : *day;
}

bool IsYear(std::string_view text) {
  return text.size() == 4 && std::ranges::all_of(text, IsDigit) &&
         LooksLikeDate(TextToNumber(text).value_or(0));
}

std::optional<double> ReadCompactDate(std::string_view text, bool asSeconds) {
  constexpr std::size_t kYear = 4, kMonth = 2;
  std::string date(TrimBlanks(text));
  const std::size_t mark = date.find_first_of("/.-");
  if (mark != date.npos) {  // also a month such as 2024/1 or 01/2024
    std::string year = date.substr(0, mark), month = date.substr(mark + 1);
    if (month.size() == kYear) std::swap(year, month);
    if (year.size() != kYear || month.empty()) return {};
    date = year + (month.size() < kMonth ? "0" : "") + month;
  }
  if (date.size() == kYear + kMonth && IsYear(date.substr(0, kYear)) && !asSeconds) {
    // 190131 is rather a day in 2019.
    const std::string second = date.substr(kMonth, kMonth);
    if (mark == date.npos && date < "2" && "01" <= second && second <= "12") return {};
    date += "01";
  }
  if (date.size() != kYear + 2 * kMonth || date.find_first_not_of("0123456789") != date.npos) return {};
  return ReadDate(
      date.substr(0, kYear) + '-' + date.substr(kYear, kMonth) + '-' + date.substr(kYear + kMonth),
      kYearFirst, asSeconds);
}

TimeForm FormOfTime(std::string_view text) {
  constexpr std::size_t kLongest = 16, kMostDigits = 5;
  std::size_t colon = text.find(':');
  if (colon == 0 || colon >= kLongest || text.size() > kLongest) return TimeForm::None;
  if (ToLower(text.back()) == 'm')
    return ReadTime(' ' + std::string(text)) ? TimeForm::Unsorted : TimeForm::None;
  const bool isNegative = text.starts_with('-');
  text.remove_prefix(isNegative);
  colon -= isNegative;
  if (colon == 0 || colon > kMostDigits || text.find_first_not_of("0123456789:.") < text.npos)
    return TimeForm::None;
  const bool hasSeconds = text.find(':', colon + 1) != text.npos;
  // 1:00.32 has minutes and seconds.
  const std::string rest((hasSeconds ? " 0:" : " 0:00:") + std::string(text.substr(colon + 1)));
  if (text.find('.') < colon || !ReadTime(rest)) return TimeForm::None;
  if (isNegative) return TimeForm::Unsorted;
  if (colon > 2) return TimeForm::Hundreds;
  const auto form = hasSeconds ? TimeForm::ShortHourWithSeconds : TimeForm::ShortHour;
  return static_cast<TimeForm>(static_cast<int>(form) + (colon == 2));
}

std::optional<double> ReadMonth(std::string_view text) {
  constexpr std::size_t kMonth = 7;
  const bool hasName = !text.empty() && !IsDigit(text[0]);
  if (text.size() < kMonth || (text.size() > kMonth && !hasName) || !IsDigit(text.back())) return {};
  std::string first(text);
  if (hasName) {
    const std::string_view year = text.substr(text.size() - 4);
    std::string_view name = text.substr(0, text.size() - year.size());
    const std::int32_t month = TakeMonth(name);
    if (month == 0 || (name != " " && name != "-")) return {};
    first = std::string(year) + (month < 10 ? "-0" : "-") + std::to_string(month);
  }
  const auto date = first.size() == kMonth ? ReadUsualDate(first + "-01") : std::nullopt;
  // The second day, as the first one of any year is a date.
  return date && !IsFarDay(date->day + 1) ? std::optional<double>(date->day) : std::nullopt;
}

bool MayBeSeason(std::string_view month) {
  if (!IsDigit(month[0])) return false;
  const auto twoDigits = [&](std::size_t at) { return 10 * (month[at] - '0') + month[at + 1] - '0'; };
  return (twoDigits(2) + 1) % 100 == twoDigits(5);
}

}  // namespace zolt
