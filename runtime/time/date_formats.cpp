#include "runtime/time/date_formats.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace zolt {
namespace {

char* WriteMark(char mark, char* text) {
  *text = mark;
  return text + 1;
}

char* WriteDigits(std::int64_t number, int places, char* text) {
  for (int i = places; i-- > 0; number /= 10) text[i] = static_cast<char>('0' + number % 10);
  return text + places;
}

struct Decimals {
  std::int64_t digits = 0;
  int places = 0;
};

// The smallest number of decimals that restores the value, but at least `least`. Fractions aren't rounded up
// to 1.
template <typename Restores>
Decimals FindDecimals(double fraction, int least, Restores restores) {
  constexpr int kMost = 15;
  least = std::clamp(least, 0, kMost);
  if (fraction == 0) return {0, least};
  Decimals found;
  double scale = 1;
  for (int places = 0; places <= kMost; ++places, scale *= 10) {
    const double digits = std::min(std::round(fraction * scale), scale - 1);
    if (places < least) continue;
    found = {static_cast<std::int64_t>(digits), places};
    if (restores(digits / scale)) break;
  }
  return found;
}

}  // namespace

DateKind DatesOfFormat(TextView name) {
  constexpr TextView kDateTimes[] = {U"DATETIME", U"DATEAMPM", U"DT", U"E8601DT", U"B8601DT", U"NLDATM"};
  constexpr TextView kDates[] = {U"DATE",   U"DDMM",    U"MMDD",    U"YYMM",  U"MMYY",
                                 U"MONYY",  U"YYMON",   U"YYQ",     U"WEEK",  U"YYWEEK",
                                 U"JULIAN", U"E8601DA", U"B8601DA", U"NLDAT", U"WORDDAT"};
  // Other formats may have longer names with the same beginning: DAYS could format a duration.
  constexpr TextView kParts[] = {U"DAY", U"JULDAY", U"MONTH", U"MONNAME", U"QTR", U"QTRR", U"YEAR"};
  const auto begins = [&](TextView start) { return name.starts_with(start); };
  if (std::ranges::any_of(kDateTimes, begins)) return DateKind::DateTimes;
  const bool areDates = std::ranges::any_of(kDates, begins) || std::ranges::count(kParts, name) > 0;
  return areDates ? DateKind::Dates : DateKind::None;
}

int DateTextWidth(bool hasTime, int decimals) {
  constexpr int kDate = 10, kWithTime = 19, kMostDecimals = 6;
  if (!hasTime) return kDate;
  return decimals > 0 ? kWithTime + 1 + std::min(decimals, kMostDecimals) : kWithTime;
}

char* WriteDate(DateKind kind, int decimals, double value, char* text) {
  const bool hasTime = kind == DateKind::DateTimes;
  const double day = std::floor(hasTime ? value / kDayLength : value);
  if (!(day >= kFirstDay && day <= kLastDay)) return std::to_chars(text, text + kLongestDate, value).ptr;
  const CalendarDate date = CalendarDateOf(static_cast<std::int32_t>(day));
  text = WriteDigits(date.year, date.year > 9999 ? 5 : 4, text);
  text = WriteDigits(date.month, 2, WriteMark('-', text));
  text = WriteDigits(date.day, 2, WriteMark('-', text));
  if (!hasTime) return text;
  const double seconds = value - day * kDayLength, whole = std::floor(seconds);
  const auto second = static_cast<std::int32_t>(whole);
  text = WriteDigits(second / 3600, 2, WriteMark('T', text));
  text = WriteDigits(second / 60 % 60, 2, WriteMark(':', text));
  text = WriteDigits(second % 60, 2, WriteMark(':', text));
  const Decimals rest = FindDecimals(seconds - whole, decimals, [&](double fraction) {
    return day * kDayLength + (whole + fraction) == value;
  });
  return rest.places == 0 ? text : WriteDigits(rest.digits, rest.places, WriteMark('.', text));
}

}  // namespace zolt
