// Date and time intervals for other modules. Code inside the module calls runtime/time/intervals.h and
// interval_formats.h. What can't be counted or reached is the missing value ".".
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

// Returns an IntervalStatus; a descriptor is changed only by a name that is valid. A negative length means
// that a NUL ends the name. Custom intervals are found only when the descriptor comes with code 65 and the
// sets to look in: that of its `customDefs`, then `customSet`.
ZOLT_EXPORT std::int32_t qjzintstr(const zolt::QJChar* name, std::int32_t length,
                                   zolt::QJIntervalDesc* interval);
// The interval that the shift counts in. 2 for an unknown code.
ZOLT_EXPORT std::int32_t qjzintshft(const zolt::QJIntervalDesc* interval, zolt::QJIntervalDesc* shift);
// A standard interval by its code. 1 when there is none.
ZOLT_EXPORT std::int32_t qjzintic(std::int32_t code, zolt::QJIntervalDesc* interval);

ZOLT_EXPORT double qjzintck2(double from, double to, const zolt::QJIntervalDesc* interval);
ZOLT_EXPORT double qjzintnx2(double start, double n, const zolt::QJIntervalDesc* interval);
// The first letter of the alignment counts: B, M, E or S; any other one is B. Positions (S) are counted in
// units of `shift`, which becomes that of qjzintshft when its code is 0. Who asks for one position passes
// null.
ZOLT_EXPORT double qjzintnx3(double start, double n, const zolt::QJIntervalDesc* interval,
                             const zolt::QJChar* alignment, zolt::QJIntervalDesc* shift);

// Formats. A name has at most 32 characters and no NUL at its end.
ZOLT_EXPORT void qjzintfmt(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
ZOLT_EXPORT void qjzintfmm(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double value);
ZOLT_EXPORT void qjzintfmp(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double first, double second);
ZOLT_EXPORT void qjzintfmd(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
// Of a custom interval. -1 when it can't be told.
ZOLT_EXPORT std::int32_t qjcustomINTFMT(const zolt::QJIntervalDesc* interval, zolt::QJChar* name,
                                        std::int16_t* nameLength, std::int16_t* width,
                                        std::int16_t* shortWidth);
