// Wall-clock time. A date-time counts seconds since the midnight that began 1960, as the date-time formats
// do.
#pragma once

#include <ctime>
#include <string>

#include "host/api/export.h"

ZOLT_EXPORT double qjzdttme();  // local time
ZOLT_EXPORT double qjzdtgmt(
    double* offset);          // universal time; local time less that goes to `offset`, if given
ZOLT_EXPORT double bkztod();  // seconds since 1970, universal time

namespace zolt {

// Seconds that pass evenly, for ages and limits of time: the clocks on the wall jump, too, when summer comes.
double SteadyTime();

// A local time in the form that strftime takes; without one like "Fri Jan  1 12:00:00 1960".
std::string TimeText(std::time_t time, const char* form = "%a %b %e %T %Y");

}  // namespace zolt
