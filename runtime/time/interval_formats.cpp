#include "runtime/time/interval_formats.h"

#include <algorithm>
#include <utility>

#include "host/api/calendar.h"
#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_types.h"

namespace zolt {
namespace {

constexpr std::int16_t kShowsDatetime = 16;
constexpr IntervalFormat kDatetime{U"DATETIME", kShowsDatetime, kShowsDatetime};

struct CalendarFormat {
  TextView ofDates;
  TextView ofDatetimes;
  std::int16_t width;
  std::int16_t shortWidth;
};

constexpr CalendarFormat kDateFormat{U"DATE", U"DTDATE", 9, 7};
constexpr CalendarFormat kWeekDate{U"WEEKDATX", U"DTWKDATX", 17, 15};
constexpr CalendarFormat kWeekNumber{U"WEEKV", U"DTWEEKV", 9, 7};
constexpr CalendarFormat kMonthYear{U"MONYY", U"DTMONYY", 7, 5};
constexpr CalendarFormat kYearQuarter{U"YYQC", U"DTYYQC", 6, 4};
constexpr CalendarFormat kYearNumber{U"YEAR", U"DTYEAR", 4, 2};

// Shifted quarters and years are represented by their first month.
const CalendarFormat* FindCalendarFormat(std::int32_t code, bool isShifted) {
  switch (code) {
    case kDay:
    case kWeekday:
    case kTenDay:
    case kSemimonth: return &kDateFormat;
    case kWeek: return &kWeekDate;
    case kMonth:
    case kSemiyear: return &kMonthYear;
    case kQuarter: return isShifted ? &kMonthYear : &kYearQuarter;
    case kYear: return isShifted ? &kMonthYear : &kYearNumber;
    default: return FindIntervalType(code) && code > kDay ? &kWeekNumber : nullptr;
  }
}

bool IsTimeOfDay(const QJIntervalDesc* interval) {
  return interval && (interval->code == kSecond || interval->code == kMinute || interval->code == kHour) &&
         interval->kind != 'o' && interval->kind != 'u';
}

bool HasDatetimePrefix(const QJIntervalDesc& interval) {
  return interval.name[0] == U'D' || interval.name[0] == U'd';
}

// Formats for the time of day, by the length of the interval.
constexpr struct {
  std::uint8_t code;
  std::int32_t longest;
  IntervalFormat format;
} kFormatsOfLengths[] = {
    {kHour, 4, {U"HHMM", 10, 8}},   {kHour, 23, {U"HHMM", 11, 8}},     {kMinute, 15, {U"HHMM", 6, 5}},
    {kMinute, 60, {U"HHMM", 7, 5}}, {kMinute, 1439, {U"HHMM", 7, 6}},  {kSecond, 5, {U"MMSS", 5, 5}},
    {kSecond, 15, {U"MMSS", 6, 5}}, {kSecond, 86399, {U"TIME", 8, 5}},
};

// Larger values are datetimes instead of times of day.
double LastTime(const QJIntervalDesc& interval) {
  return interval.multiplier * kDayLength + interval.shiftIndex;
}

// Number of digits before the decimal point, minus 1.
int Magnitude(double number) {
  int magnitude = 0;
  for (; number >= 10; number /= 10) ++magnitude;
  return magnitude;
}

}  // namespace

IntervalFormat FormatOf(const QJIntervalDesc* interval) {
  if (!interval || interval->code == kNone) return {U"D", 9, 7};
  if (interval->code == kCustomInterval) return FormatOfCustom(*interval).value_or(IntervalFormat{});
  if (interval->kind == 'o' || interval->kind == 'u') return {U"F", 6, 4};

  const bool isShifted = interval->shiftIndex != 0;
  const std::int16_t hours = isShifted ? 13 : 10, minutes = isShifted ? 16 : 13;
  if (interval->code == kHour) return {kDatetime.name, hours, hours};
  if (interval->code == kMinute) return {kDatetime.name, minutes, minutes};
  if (interval->code == kSecond) return kDatetime;

  const bool ofDates = interval->kind == 'd';
  const CalendarFormat* const format = FindCalendarFormat(interval->code, isShifted);
  if (!format) return ofDates ? IntervalFormat{U"DATE", 9, 7} : kDatetime;
  return {ofDates ? format->ofDates : format->ofDatetimes, format->width, format->shortWidth};
}

IntervalFormat FormatOfValue(const QJIntervalDesc* interval, double value) {
  if (!IsTimeOfDay(interval) || !(value >= 0 && value <= LastTime(*interval))) return FormatOf(interval);
  return {U"TIME", static_cast<std::int16_t>(interval->shiftIndex != 0 ? 13 : 10), 8};
}

IntervalFormat FormatOfLength(const QJIntervalDesc* interval) {
  if (!IsTimeOfDay(interval) || HasDatetimePrefix(*interval)) return FormatOf(interval);
  for (const auto& [code, longest, format] : kFormatsOfLengths) {
    if (interval->code == code && interval->multiplier <= longest) return format;
  }
  return FormatOf(interval);
}

IntervalFormat FormatOfSpan(const QJIntervalDesc* interval, double first, double second) {
  if (!IsTimeOfDay(interval) || HasDatetimePrefix(*interval) || IsMissing(second) ||
      !(first >= 0 && first <= 2 * LastTime(*interval))) {
    return FormatOf(interval);
  }
  const auto make = [](TextView name, int width, int shortWidth) {
    constexpr int kWidest = 20;
    return IntervalFormat{name, static_cast<std::int16_t>(std::min(width, kWidest)),
                          static_cast<std::int16_t>(std::min(shortWidth, kWidest))};
  };
  const double count = CountIntervals(first, second, *interval);
  const double seconds = count * interval->multiplier * FindIntervalType(interval->code)->unitLength;
  const int minutes = Magnitude(seconds / 60), hours = Magnitude(seconds / 3600);
  const bool isLong = count > 1000;
  if (interval->code == kHour) {
    return isLong ? make(U"HOUR", hours, hours) : make(U"HHMM", hours + 3, hours);
  }
  if (interval->code == kMinute) {
    const int width = (isLong || hours > 1 ? hours : minutes) + 3;
    return make(U"HHMM", width, width);
  }
  if (isLong || hours > 1) return make(U"TIME", hours + 6, hours + 6);
  const int width = minutes > 1 ? minutes + 3 : 5;
  return make(U"MMSS", width, width);
}

std::string_view IntervalOf(TextView format, int width) {
  constexpr struct {
    TextView format;
    int width;  // maximum width
    std::string_view interval;
  } kKnown[] = {
      {U"YEAR", 99, "YEAR"},       {U"DTYEAR", 99, "DTYEAR"},   {U"YYQ", 99, "QTR"},
      {U"DTYYQ", 99, "DTQTR"},     {U"YYQC", 99, "QTR"},        {U"DTYYQC", 99, "DTQTR"},
      {U"YYMMD", 99, "MONTH"},     {U"DTYYMMD", 99, "DTMONTH"}, {U"MONYY", 99, "MONTH"},
      {U"DTMONYY", 99, "DTMONTH"}, {U"WEEKV", 99, "WEEKV"},     {U"DTWEEKV", 99, "DTWEEKV"},
      {U"DTDATE", 99, "DTDAY"},    {U"DTWKDATX", 99, "DTDAY"},  {U"E8601DT", 12, "DTDAY"},
      {U"E8601DT", 15, "HOUR"},    {U"E8601DT", 18, "MINUTE"},  {U"DATETIME", 9, "DTDAY"},
      {U"DATETIME", 12, "HOUR"},   {U"DATETIME", 15, "MINUTE"},
  };
  const auto found = std::ranges::find_if(
      kKnown, [&](const auto& known) { return known.format == format && width <= known.width; });
  return found == std::end(kKnown) ? std::string_view() : found->interval;
}

}  // namespace zolt
