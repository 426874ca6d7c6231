// The intervals that users have listed, for other modules. Code inside the module calls
// runtime/time/custom_intervals.h. Whatever can't be had is -1 as a status, and as a value the missing value
// ".".
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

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
ZOLT_EXPORT double qjcustomINTSEAS(const zolt::QJIntervalDesc* interval);  // how many there are
// The smallest and the largest value of the table: a negative side asks for the smallest alone, a positive
// one for the largest. A column is 'B' for beginnings, 'E' for ends. From here on outputs may be null.
ZOLT_EXPORT std::int32_t qjcustomRange(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                       double* high);
ZOLT_EXPORT std::int32_t qjcustomRangeD(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                        std::int64_t* lowRow, std::int32_t* lowColumn, double* high,
                                        std::int64_t* highRow, std::int32_t* highColumn);
// The row that holds a value, or ".B" before the rows, ".A" after them and ".H" in a hole between two.
ZOLT_EXPORT double qjcustomFindRawIndexC(const zolt::QJIntervalDesc* interval, double value, double* row,
                                         double* begin, double* end);
