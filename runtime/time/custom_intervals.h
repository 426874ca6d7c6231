// Arithmetic on the intervals that users have listed. With a multiplier and a shift an interval takes in
// several rows. Interval 0 is all that lies before the first one, and what lies after the last row counts as
// a row of its own; so values outside the table are counted too, but not those in a hole between rows.
#pragma once

#include <optional>

#include "runtime/time/interval_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

struct CustomInterval {
  double identifier;
  double begin;   // kBeforeIntervals when there is none
  double end;     // kAfterIntervals when there is none
  double season;  // of a single row
};

// Of the missing values only two stand for places that a column may hold.
inline bool IsCustomValue(double value) {
  return !IsMissing(value) || IsPlace(value, kAfterIntervals) || IsPlace(value, kBeforeIntervals);
}

// The definitions that the parser left, or else those that the descriptor's name has in its set or in the
// host's. Null when there are none.
const QJCustomIntervalDefs* DefinitionsOf(const QJIntervalDesc& interval);

// The interval with an identifier; kLastInterval is the one of the last row.
std::optional<CustomInterval> getIndexC(const QJIntervalDesc& interval, double identifier);
// The interval that holds a value, which may be one of the places that missing values stand for.
std::optional<CustomInterval> findIndexC(const QJIntervalDesc& interval, double value);
// The interval n after the one that holds a value. A missing n is 0.
std::optional<CustomInterval> StepCustom(const QJIntervalDesc& interval, double value, double n);

std::optional<IntervalFormat> FormatOfCustom(const QJIntervalDesc& interval);

// Outputs of exported functions may be null.
template <typename Value>
void Store(Value* output, Value value) {
  if (output) *output = value;
}

}  // namespace zolt

// Whatever can't be had is -1 as a status, and as a value the missing value ".".
ZOLT_EXPORT std::uint32_t qjzcustLoad(const zolt::QJIntervalDesc* interval,
                                      const zolt::QJCustomIntervalDefs** definitions);
// 65 when the set has an interval of the name, otherwise 0.
ZOLT_EXPORT std::int32_t qjgetcustomname(const zolt::QJCustomIntervalSet* set, const zolt::QJChar* name,
                                         std::int32_t length);
ZOLT_EXPORT std::int32_t qjcustomGetObsC(const zolt::QJIntervalDesc* interval, double* begin, double* end,
                                         double* season, double row);
ZOLT_EXPORT double qjcustomINTCK(const zolt::QJIntervalDesc* interval, double from, double to);
// The beginning, the end and the season of the interval that lies n after the one of a value.
ZOLT_EXPORT double qjcustomINTNX(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTNXE(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTINDEX(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTSEAS(const zolt::QJIntervalDesc* interval);
ZOLT_EXPORT std::int32_t qjcustomINTFMT(const zolt::QJIntervalDesc* interval, zolt::QJChar* formatName,
                                        std::int16_t* formatNameLength, std::int16_t* width,
                                        std::int16_t* shortWidth);
// The smallest and the largest value of the table: a negative side asks for the smallest alone, a positive
// one for the largest. A column is 'B' for beginnings, 'E' for ends. Outputs may be null.
ZOLT_EXPORT std::int32_t qjcustomRange(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                       double* high);
ZOLT_EXPORT std::int32_t qjcustomRangeD(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                        std::int64_t* lowRow, std::int32_t* lowColumn, double* high,
                                        std::int64_t* highRow, std::int32_t* highColumn);
// The row that holds a value, or ".B" before the rows, ".A" after them and ".H" in a hole between two.
ZOLT_EXPORT double qjcustomFindRawIndexC(const zolt::QJIntervalDesc* interval, double value, double* row,
                                         double* begin, double* end);
