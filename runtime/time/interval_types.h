// The standard intervals as data: what they are called and how they divide time.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/time/time_scale.h"

namespace zolt {

// Codes of intervals, as they stand in descriptors. Those below kDay measure the time of day or no time at
// all.
enum IntervalCode : std::uint8_t {
  kNone = 0,
  kObservations = 1,
  kSecond = 10,
  kMinute = 15,
  kHour = 20,
  kDay = 25,
  kWeekday = 27,
  kWeek = 30,
  kTenDay = 35,
  kSemimonth = 40,
  kMonth = 45,
  kQuarter = 50,
  kSemiyear = 55,
  kYear = 60,
};

struct IntervalType {
  std::uint8_t code;
  std::uint8_t shiftCode;   // of the interval that shifts count in
  std::uint8_t shiftUnits;  // in one interval
  TimeScale scale;
  std::int16_t unitLength;  // of a shift unit on the scale
  std::int8_t origin;       // where an interval begins on the scale
  std::string_view names;   // in capitals; the first one is its own

  std::string_view Name() const { return names.substr(0, names.find(' ')); }
};

// Null when no standard interval has the code or the name.
const IntervalType* FindIntervalType(std::int32_t code);
const IntervalType* FindIntervalType(std::string_view name);

}  // namespace zolt
