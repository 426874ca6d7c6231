// Date and time intervals for other modules. Code inside the module calls runtime/time/intervals.h and
// interval_formats.h. Functions return the missing value "." if there is no result.
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

// Parses the name of an interval and returns an IntervalStatus; `interval` is changed only if the name is
// valid. With a negative length the name ends with NUL. To find custom intervals, the caller sets the code of
// `interval` to 65 and provides the sets: that of `customDefs`, then `customSet`.
ZOLT_EXPORT std::int32_t qjzintstr(const zolt::QJChar* name, std::int32_t length,
                                   zolt::QJIntervalDesc* interval);
// Returns the interval in which the shift is counted. 2 for an unknown code.
ZOLT_EXPORT std::int32_t qjzintshft(const zolt::QJIntervalDesc* interval, zolt::QJIntervalDesc* shift);
// Returns a standard interval by its code. 1 if there is none.
ZOLT_EXPORT std::int32_t qjzintic(std::int32_t code, zolt::QJIntervalDesc* interval);

ZOLT_EXPORT double qjzintck2(double from, double to, const zolt::QJIntervalDesc* interval);
ZOLT_EXPORT double qjzintnx2(double start, double n, const zolt::QJIntervalDesc* interval);
// The alignment is the first letter: B, M, E or S; other letters mean B. Positions (S) are counted in units
// of `shift`, which is set to the result of qjzintshft if its code is 0. `shift` may be null.
ZOLT_EXPORT double qjzintnx3(double start, double n, const zolt::QJIntervalDesc* interval,
                             const zolt::QJChar* alignment, zolt::QJIntervalDesc* shift);

// Return formats. A name has at most 32 characters and no final NUL.
ZOLT_EXPORT void qjzintfmt(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
ZOLT_EXPORT void qjzintfmm(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double value);
ZOLT_EXPORT void qjzintfmp(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double first, double second);
ZOLT_EXPORT void qjzintfmd(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
// For custom intervals. -1 if the format can't be determined.
ZOLT_EXPORT std::int32_t qjcustomINTFMT(const zolt::QJIntervalDesc* interval, zolt::QJChar* name,
                                        std::int16_t* nameLength, std::int16_t* width,
                                        std::int16_t* shortWidth);
