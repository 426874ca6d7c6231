// Definitions of the standard intervals: their names and how they divide time.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/time/time_scale.h"

namespace zolt {

// Codes of intervals in descriptors. Those below kDay divide the time of day, or no time at all.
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

// How a standard interval such as MONTH divides its time scale.
struct IntervalType {
  std::uint8_t code;
  std::uint8_t shiftCode;   // code of the interval in which shifts are counted
  std::uint8_t shiftUnits;  // number of these per interval
  TimeScale scale;
  std::int16_t unitLength;  // length of a shift unit on the scale
  std::int8_t origin;       // beginning of an interval on the scale
  std::string_view names;   // in upper case; the first one is the official name

  std::string_view Name() const { return names.substr(0, names.find(' ')); }
};

// Returns null if no standard interval has this code or name.
const IntervalType* FindIntervalType(std::int32_t code);
const IntervalType* FindIntervalType(std::string_view name);

}  // namespace zolt
