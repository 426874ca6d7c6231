// Custom intervals, which users define as tables, for other modules. Code inside the module calls
// runtime/time/custom_intervals.h. After a failure functions return -1 as a status, or the missing value ".".
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

ZOLT_EXPORT std::uint32_t qjzcustLoad(const zolt::QJIntervalDesc* interval,
                                      const zolt::QJCustomIntervalDefs** definitions);
// 65 if the set contains an interval with this name, otherwise 0.
ZOLT_EXPORT std::int32_t qjgetcustomname(const zolt::QJCustomIntervalSet* set, const zolt::QJChar* name,
                                         std::int32_t length);
ZOLT_EXPORT std::int32_t qjcustomGetObsC(const zolt::QJIntervalDesc* interval, double* begin, double* end,
                                         double* season, double row);
ZOLT_EXPORT double qjcustomINTCK(const zolt::QJIntervalDesc* interval, double from, double to);
// Return the beginning, the end and the season of the interval that is n intervals after the one with
// `value`.
ZOLT_EXPORT double qjcustomINTNX(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTNXE(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTINDEX(const zolt::QJIntervalDesc* interval, double value, double n);
ZOLT_EXPORT double qjcustomINTSEAS(const zolt::QJIntervalDesc* interval);  // the number of seasons
// Return the smallest and the largest value of the table: only the smallest if `side` is negative, only the
// largest if it is positive. The column is 'B' for beginnings and 'E' for ends. Here and below, outputs may
// be null.
ZOLT_EXPORT std::int32_t qjcustomRange(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                       double* high);
ZOLT_EXPORT std::int32_t qjcustomRangeD(const zolt::QJIntervalDesc* interval, std::int32_t side, double* low,
                                        std::int64_t* lowRow, std::int32_t* lowColumn, double* high,
                                        std::int64_t* highRow, std::int32_t* highColumn);
// Returns the row whose interval contains the value, ".B" before the first and ".A" after the last interval,
// and ".H" in a gap between two.
ZOLT_EXPORT double qjcustomFindRawIndexC(const zolt::QJIntervalDesc* interval, double value, double* row,
                                         double* begin, double* end);
