/*
 * Finds which calendar period the texts of a date key stand for, and turns values into the
 * beginning of that period or, for years in plain tables, into a number. The constructor tries
 * periods on one sample moment and keeps the format, the period and whether it is a year. Of and
 * Replace then only apply these, and without a period they leave values as they are.
 */
#include "groups/period_start.h"

#include <cstring>

#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "request/flags.h"
#include "request/flags_of.h"
#include "runtime/time/date_formats.h"

namespace zolt {

bool HasPlainKeys(const RequestContext& ccx) {
  return IsOurClient(ccx) && Flags2(ccx) & flag2::withoutPartitions;
}

PeriodStart::PeriodStart(const KeyColumn& key, const FormattedColumn& column, bool isPlain)
    : format(column.format) {
  const DateKind kind = DatesOfFormat(format.name.empty() ? column.column->format : format.name);
  isPlain &= !format.isOwn;
  // The steps of an axis are beginnings already.
  if (kind == DateKind::None || !(key.HidesValue() || (key.axis && isPlain))) return;
  // A moment that doesn't begin any period. The period of the format is the longest one whose beginning has
  // the same text.
  constexpr std::int32_t kDate = DayOf(CalendarDate{2024, 8, 14});
  constexpr double kMoment = kDate * kDayLength + 49'537.25;  // 13:45:37.25
  constexpr TextView kPeriods[] = {U"YEAR", U"QTR",  U"MONTH",  U"WEEK",  U"WEEKV",
                                   U"DAY",  U"HOUR", U"MINUTE", U"SECOND"};
  const bool hasTimes = kind == DateKind::DateTimes;
  const double moment = hasTimes ? kMoment : kDate;
  // Goes from long to short, and the first match wins. With texts like 2024-08, YEAR begins at
  // 2024-01 and QTR at 2024-07, which both read differently, but MONTH begins at 2024-08 and is
  // taken.
  for (const TextView name : kPeriods) {
    if (!hasTimes && name == U"DAY") return;  // each day has its own text
    QJIntervalDesc interval{};
    const bool isOfDays = name != U"HOUR" && name != U"MINUTE" && name != U"SECOND";
    if (ParseInterval((hasTimes && isOfDays ? U"DT" : U"") + Text(name), {}, interval) != kIntervalParsed)
      continue;
    if (key.TextOf(StepIntervals(moment, 0, interval)) != key.TextOf(moment)) continue;
    isYear = isPlain && name == U"YEAR";
    if (isPlain) format = RequestedFormat(isYear ? U"BEST12." : hasTimes ? U"E8601DT19." : U"E8601DA10.", {});
    if (isYear || !key.axis) period = interval;
    return;
  }
}

double PeriodStart::Of(double value) const {
  constexpr double kFirstYear = 1960;  // of dates
  if (!period || IsMissing(value)) return value;
  // A date in 2024 is 64 years behind day 0, which gives 1960 + 64 = 2024.
  return isYear ? kFirstYear + CountIntervals(0, value, *period) : StepIntervals(value, 0, *period);
}

void PeriodStart::Replace(std::byte* values, std::size_t stride, std::size_t count) const {
  if (!period) return;
  for (; count > 0; --count, values += stride) {
    double value;
    std::memcpy(&value, values, sizeof value);
    value = Of(value);
    std::memcpy(values, &value, sizeof value);
  }
}

}  // namespace zolt
