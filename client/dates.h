// Dates in tables are numbers with a format that says so.
#pragma once

#include <algorithm>

#include "host/api/text.h"

namespace zolt {

enum class DateKind { None, Dates, DateTimes };  // days or seconds since 1960

inline DateKind DatesOfFormat(TextView name) {
  constexpr TextView kDateTimes[] = {U"DATETIME", U"DT", U"E8601DT"};
  constexpr TextView kDates[] = {U"DATE", U"E8601DA", U"B8601DA", U"MONYY", U"YYMMD", U"YYQC", U"WEEK"};
  const auto begins = [&](TextView start) { return name.starts_with(start); };
  if (std::ranges::any_of(kDateTimes, begins)) return DateKind::DateTimes;
  return std::ranges::any_of(kDates, begins) ? DateKind::Dates : DateKind::None;
}

}  // namespace zolt
