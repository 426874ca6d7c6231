// The calendar for other modules. A date counts days from 1 January 1960, from 1582 to 20000; a julian date
// is the year times 1000 plus the day of the year. Years of two digits are those of the hundred years that
// begin with the named value "QJ_NAME_YEARCUTOFF", or with 1926. What is no date gives the missing value ".",
// in whole numbers 0. Code inside the module calls host/api/calendar.h.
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

// The same in whole numbers.
ZOLT_EXPORT double qjziddmdy(std::int32_t month, std::int32_t day, std::int32_t year);
ZOLT_EXPORT std::int32_t qjzidmdyd(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year);
ZOLT_EXPORT std::int64_t qjzidjymd(std::int32_t year, std::int32_t month, std::int32_t day);
ZOLT_EXPORT double qjziddjul(std::int64_t julian);
ZOLT_EXPORT std::int32_t qjzidymdj(std::int32_t* year, std::int32_t* month, std::int32_t* day,
                                   std::int64_t julian);
ZOLT_EXPORT std::int64_t qjzidjdt(double date);

// The week of a date by the rule 'U' (from Sunday) or 'W' (from Monday), whose whole part counts from the
// year's first such day, or 'V' (ISO 8601). -1 stands for what the rule doesn't give.
ZOLT_EXPORT std::int32_t qjzidywdd(const char* rule, double date, double* year, double* week,
                                   double* weekday);
// The date in a year of ISO 8601. Weeks and weekdays outside the year count on from it.
ZOLT_EXPORT double qjziddywd(std::int32_t year, std::int32_t week, std::int32_t weekday);
// The same for weeks that begin on Sunday, day 1. The week and the day must exist.
ZOLT_EXPORT double qjziddywds(std::int32_t year, std::int32_t week, std::int32_t day);
// The Gregorian calendar is 0, the retail calendars are 445, 454 and 544. -2 for another one.
ZOLT_EXPORT std::int32_t qjzidmdydf(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year,
                                    std::int32_t calendar);

// The time of day of a datetime, in seconds with their fraction.
ZOLT_EXPORT double qjztimprt(double datetime);
