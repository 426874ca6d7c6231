// Dates in tables are numbers with a format that says so.
#pragma once

#include <cstddef>
#include <memory>

#include "host/api/formats.h"
#include "host/api/text.h"

namespace zolt {

enum class DateKind { None, Dates, DateTimes };  // days or seconds since 1960

// What numbers are that have this format. Files of others may have formats that nothing here can write.
DateKind DatesOfFormat(TextView name);

// Of 2015-01-31 or 2015-01-31T12:30:00.25: in the format E8601DA or E8601DT.
int DateTextWidth(bool hasTime, int decimals);

// How other programs get such numbers.
struct DateText {
  std::shared_ptr<const Format> format;
  std::size_t width;
};
DateText DateTextFor(DateKind kind, int decimals);

}  // namespace zolt
