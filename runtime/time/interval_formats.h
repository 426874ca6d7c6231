// The formats that suit the values of an interval: years for YEAR, a month and a year for MONTH.
#pragma once

#include "runtime/time/intervals.h"

namespace zolt {

struct IntervalFormat {
  TextView name;
  std::int16_t width;
  std::int16_t shortWidth;

  friend bool operator==(const IntervalFormat&, const IntervalFormat&) = default;
};

// Callers of the exported functions have room for so many characters of a name.
inline constexpr std::size_t kFormatNameRoom = 32;
void StoreFormat(const IntervalFormat& format, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
                 std::int16_t* shortWidth);

IntervalFormat FormatOf(const QJIntervalDesc* interval);
// For times of day these know more: the value, the interval's length alone, or the span to be shown.
IntervalFormat FormatOfValue(const QJIntervalDesc* interval, double value);
IntervalFormat FormatOfLength(const QJIntervalDesc* interval);
IntervalFormat FormatOfSpan(const QJIntervalDesc* interval, double first, double second);

}  // namespace zolt

// The same for other modules. A name has no NUL at its end.
ZOLT_EXPORT void qjzintfmt(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
ZOLT_EXPORT void qjzintfmm(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double value);
ZOLT_EXPORT void qjzintfmp(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth, double first, double second);
ZOLT_EXPORT void qjzintfmd(const zolt::QJIntervalDesc* interval, zolt::QJChar* name, std::int16_t* nameLength,
                           std::int16_t* width, std::int16_t* shortWidth);
