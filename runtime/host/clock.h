// Wall-clock time. A date-time counts seconds since the midnight that began 1960, as the date-time formats
// do.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "host/api/export.h"
#include "host/api/text.h"

ZOLT_EXPORT double qjzdttme();  // local time
ZOLT_EXPORT double qjzdtgmt(
    double* offset);          // universal time; local time less that goes to `offset`, if given
ZOLT_EXPORT double bkztod();  // seconds since 1970, universal time

// Local time of day.
ZOLT_EXPORT std::int32_t qjztime(std::int32_t* hour, std::int32_t* minute, double* seconds);

// A count of microseconds; `mask` chooses the bits of the seconds since 1970 that go into it.
ZOLT_EXPORT std::uint64_t qjzTimeUsec(std::uint64_t mask);

// Writes the local time as "[hh:mm:ss] " with a final NUL, 12 bytes.
ZOLT_EXPORT void bkzGetLogTime(char* buffer);
// Copies a line that ends with a NUL, behind the same time if `flags` has 0x20000 and not 0x200000. The third
// argument has no meaning.
ZOLT_EXPORT void bkzAddTimeT(const zolt::QJChar* text, zolt::QJChar* target, std::int64_t,
                             std::uint32_t flags);

namespace zolt {

// A local time in the form that strftime takes; without one like "Fri Jan  1 12:00:00 1960".
std::string TimeText(std::time_t time, const char* form = "%a %b %e %T %Y");

}  // namespace zolt
