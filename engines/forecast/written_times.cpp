#include "engines/forecast/written_times.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "host/api/calendar.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr double kHourLength = 3600, kMinuteLength = 60;
constexpr double kStart1970 = kDayLength * DayOf({1970, 1, 1});
constexpr std::int32_t kFirstYear = 1700, kLastYear = 2200;

double StartOf(const CalendarDate& date) { return kDayLength * DayOf(date); }

// Reads digits such as 2024030507, whose last part counts `unit` seconds. Missing if they aren't a time.
double ReadDigits(double written, double unit) {
  const auto takeTwo = [&written] {
    const double last = std::fmod(written, 100);
    written = (written - last) / 100;
    return static_cast<std::int32_t>(last);
  };
  if (written != std::floor(written)) return kMissing;
  const std::int32_t second = unit < kMinuteLength ? takeTwo() : 0,
                     minute = unit < kHourLength ? takeTwo() : 0;
  const std::int32_t hour = takeTwo(), day = takeTwo(), month = takeTwo();
  if (!(written >= kFirstYear && written <= kLastYear) || month < 1 || month > 12) return kMissing;
  const auto year = static_cast<std::int32_t>(written);
  if (day < 1 || day > DaysInMonth(year, month) || hour > 23 || minute > 59 || second > 59) return kMissing;
  return StartOf({year, month, day}) + hour * kHourLength + minute * kMinuteLength + second;
}

double WriteDigits(double time, double unit) {
  const CalendarDate date = CalendarDateOf(static_cast<std::int32_t>(std::floor(time / kDayLength)));
  const double ofDay = time - StartOf(date), hour = std::floor(ofDay / kHourLength);
  const double minute = std::floor((ofDay - hour * kHourLength) / kMinuteLength);
  const double hours = ((date.year * 100.0 + date.month) * 100 + date.day) * 100 + hour;
  if (unit == kHourLength) return hours;
  return unit == kMinuteLength ? hours * 100 + minute
                               : (hours * 100 + minute) * 100 + std::fmod(ofDay, kMinuteLength);
}

}  // namespace

WrittenTimes::WrittenTimes(std::span<const double> times) {
  constexpr std::size_t kFewest = 4;  // fewer numbers may look like times by chance
  constexpr std::pair<Notation, double> kNotations[] = {{kDigits, kHourLength}, {kDigits, kMinuteLength},
                                                        {kDigits, 1},           {kSince1970, 1},
                                                        {kSince1970, 1e-3},     {kYears, 1}};
  if (times.size() < kFewest) return;
  const double step = (times.back() - times.front()) / static_cast<double>(times.size() - 1);
  for (const auto& each : kNotations) {
    std::tie(notation, unit) = each;
    if (std::ranges::all_of(times, [&](double time) { return IsTime(time, step); })) return;
  }
  notation = kNone;
}

bool WrittenTimes::IsTime(double written, double step) const {
  constexpr double kRounding = 0.0051;  // of years with two decimals
  constexpr double kUneven = 0.1;
  if (notation == kYears) {
    const bool isStep = std::abs(step * 12 - 1) < kUneven || std::abs(step * 4 - 1) < kUneven;
    return isStep && written >= kFirstYear && written < kLastYear &&
           std::abs(written - std::round(written * 12) / 12) < kRounding;
  }
  const double time = Read(written);
  if (notation == kDigits) return !IsMissing(time);
  return time >= StartOf({1990, 1, 1}) && time < StartOf({kLastYear, 1, 1}) &&
         std::fmod(time, kMinuteLength) == 0;
}

double WrittenTimes::Read(double written) const {
  if (notation == kNone) return written;
  if (notation == kDigits) return ReadDigits(written, unit);
  if (notation == kSince1970) return written * unit + kStart1970;
  const auto months = static_cast<std::int32_t>(std::round(written * 12));
  return StartOf({months / 12, months % 12 + 1, 1});
}

double WrittenTimes::Write(double time) const {
  if (notation == kNone) return time;
  if (notation == kDigits) return WriteDigits(time, unit);
  if (notation == kSince1970) return (time - kStart1970) / unit;
  const CalendarDate date = CalendarDateOf(static_cast<std::int32_t>(std::floor(time / kDayLength)));
  return date.year + (date.month - 1) / 12.0;
}

}  // namespace zolt
