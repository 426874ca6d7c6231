#include "runtime/time/date_formats.h"

#include <algorithm>

namespace zolt {

DateKind DatesOfFormat(TextView name) {
  constexpr TextView kDateTimes[] = {U"DATETIME", U"DATEAMPM", U"DT", U"E8601DT", U"B8601DT", U"NLDATM"};
  constexpr TextView kDates[] = {U"DATE",   U"DDMM",    U"MMDD",    U"YYMM",  U"MMYY",
                                 U"MONYY",  U"YYMON",   U"YYQ",     U"WEEK",  U"YYWEEK",
                                 U"JULIAN", U"E8601DA", U"B8601DA", U"NLDAT", U"WORDDAT"};
  // Others may have longer names that begin so: days may be those that something takes.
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

DateText DateTextFor(DateKind kind, int decimals) {
  const bool hasTime = kind == DateKind::DateTimes;
  return {Formatter(*CreateTranscoder(kUtf8)).GetFormat(hasTime ? U"E8601DT" : U"E8601DA", decimals),
          static_cast<std::size_t>(DateTextWidth(hasTime, decimals))};
}

}  // namespace zolt
