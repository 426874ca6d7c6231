// Dates in tables are numbers with a format that says so.
#pragma once

#include <cstddef>

#include "host/api/calendar.h"
#include "host/api/text.h"

namespace zolt {

// The kind of dates that numbers with this format represent. Files of other programs may contain formats that
// aren't supported here.
DateKind DatesOfFormat(TextView name);

// The width of 2015-01-31 or 2015-01-31T12:30:00.25, in the format E8601DA or E8601DT.
int DateTextWidth(bool hasTime, int decimals);

// Writes a date for other programs: 2015-01-31 or 2015-01-31T12:30:00.25, with at least `decimals` decimals
// and as many more as necessary to restore the value. Values outside the calendar are written as numbers.
// Returns the end of the text.
inline constexpr std::size_t kLongestDate = 40;
char* WriteDate(DateKind kind, int decimals, double value, char* text);

}  // namespace zolt
