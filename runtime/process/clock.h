// Wall-clock time. A date-time is the number of seconds since midnight of 1 January 1960, as in date-time
// formats.
#pragma once

#include <ctime>
#include <string>

#include "host/api/export.h"

ZOLT_EXPORT double qjzdttme();  // local time
ZOLT_EXPORT double qjzdtgmt(
    // Universal time; stores local time minus universal time in `offset` unless that is null.
    double* offset);
ZOLT_EXPORT double bkztod();  // seconds since 1970, universal time

namespace zolt {

// Seconds of a monotonic clock, for ages and time limits: wall clocks jump, for example to summer time.
double SteadyTime();

// Formats a local time with strftime; by default like "Fri Jan  1 12:00:00 1960".
std::string TimeText(std::time_t time, const char* form = "%a %b %e %T %Y");

}  // namespace zolt
