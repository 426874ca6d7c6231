// Dates in tables are numbers with a format that says so.
#pragma once

#include <cstddef>

#include "host/api/text.h"

namespace zolt {

enum class DateKind { None, Dates, DateTimes };  // days or seconds since 1960

// What numbers are that have this format. Files of others may have formats that nothing here can write.
DateKind DatesOfFormat(TextView name);

// Of 2015-01-31 or 2015-01-31T12:30:00.25: in the format E8601DA or E8601DT.
int DateTextWidth(bool hasTime, int decimals);

// Writes such a number for other programs: 2015-01-31 or 2015-01-31T12:30:00.25, with at least so many
// decimals and as many more as restore the value. A number that no date has stays a number. Returns the end
// of the text.
inline constexpr std::size_t kLongestDate = 40;
char* WriteDate(DateKind kind, int decimals, double value, char* text);

}  // namespace zolt
