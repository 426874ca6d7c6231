// Times of day for other modules. Code inside the module calls runtime/process/clock.h.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/text.h"

// Local time of day.
ZOLT_EXPORT std::int32_t qjztime(std::int32_t* hour, std::int32_t* minute, double* seconds);

// Returns a time in microseconds; `mask` selects the bits of the seconds since 1970 that are used.
ZOLT_EXPORT std::uint64_t qjzTimeUsec(std::uint64_t mask);

// Writes the local time as "[hh:mm:ss] " with a final NUL, 12 bytes.
ZOLT_EXPORT void bkzGetLogTime(char* buffer);
// Copies a NUL-terminated line, preceded by the local time if `flags` contains 0x20000 but not 0x200000. The
// third argument is ignored.
ZOLT_EXPORT void bkzAddTimeT(const zolt::QJChar* text, zolt::QJChar* target, std::int64_t,
                             std::uint32_t flags);
