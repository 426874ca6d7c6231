// Calendar functions for other modules. Dates are days since 1 January 1960, from 1582 to 20000. Julian dates
// are the year times 1000 plus the day of the year. Two-digit years belong to the hundred years that begin
// with the named value "QJ_NAME_YEARCUTOFF", by default 1926. For invalid dates functions return the missing
// value ".", or 0 as an integer. Code inside the module calls host/api/calendar.h.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double qjzmdy(double month, double day, double year);
ZOLT_EXPORT double qjfmtzjulymd(double year, double month, double day);
// Day 0 of a year is the last day of the year before.
ZOLT_EXPORT double qjfmtzdatjul(double julian);
ZOLT_EXPORT std::int32_t qjfmtzymdjul(double* year, double* month, double* day, double julian);
// Missing dates keep their kind.
ZOLT_EXPORT double qjfmtzjuldat(double date);
ZOLT_EXPORT double zwekday(double date);          // 1 Sunday to 7 Saturday
ZOLT_EXPORT std::int32_t qjziddtck(double date);  // 0 valid, 1 missing, 2 outside the calendar

// The same with integers.
ZOLT_EXPORT double qjziddmdy(std::int32_t month, std::int32_t day, std::int32_t year);
ZOLT_EXPORT std::int32_t qjzidmdyd(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year);
ZOLT_EXPORT std::int64_t qjzidjymd(std::int32_t year, std::int32_t month, std::int32_t day);
ZOLT_EXPORT double qjziddjul(std::int64_t julian);
ZOLT_EXPORT std::int32_t qjzidymdj(std::int32_t* year, std::int32_t* month, std::int32_t* day,
                                   std::int64_t julian);
ZOLT_EXPORT std::int64_t qjzidjdt(double date);

// The week of a date by the rule 'U' (weeks begin on Sunday) or 'W' (on Monday), where week 1 begins with the
// first such day of the year, or 'V' (ISO 8601). -1 if the rule doesn't define a value.
ZOLT_EXPORT std::int32_t qjzidywdd(const char* rule, double date, double* year, double* week,
                                   double* weekday);
// The date for an ISO 8601 week. Weeks and weekdays outside the year are counted onwards.
ZOLT_EXPORT double qjziddywd(std::int32_t year, std::int32_t week, std::int32_t weekday);
// The same for weeks that begin on Sunday, which is day 1. The week and the day must exist.
ZOLT_EXPORT double qjziddywds(std::int32_t year, std::int32_t week, std::int32_t day);
// `calendar` is 0 for the Gregorian calendar and 445, 454 or 544 for a retail calendar. Returns -2 for other
// values.
ZOLT_EXPORT std::int32_t qjzidmdydf(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year,
                                    std::int32_t calendar);

// The time of day of a datetime, in seconds with their fraction.
ZOLT_EXPORT double qjztimprt(double datetime);
