// Detects the interval of a time series from its times: days, months, quarters, or steps of any length.
// Periods are numbered, so that gaps are visible.
//
//   const Calendar months({0, 31, 91}, DateKind::Dates);  // January, February and April 1960
//   months.PlaceOf(2);  // 3: March is missing
//   months.TimeAt(4);   // 121, the first of May
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "engines/forecast/written_times.h"
#include "runtime/time/date_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

// What happens if most periods have no rows, or if the times are irregular.
enum class ManyGaps {
  Close,  // the times are treated as consecutive
  Keep,   // a known interval remains, and the periods of irregular dates are days
};

// The times, in ascending order, without the few that are far from all others, such as 1970 after the clock
// of a device was reset.
std::span<const double> WithoutStrays(std::span<const double> times);

// Whether most times, in ascending order, have about the same distance, such as a day or a month.
bool AreRegular(const std::vector<double>& times);

class Calendar {
 public:
  // `itsTimes` are in ascending order, one for each period, not necessarily at its start. `itsNotation` tells
  // whether numbers are times.
  Calendar(std::vector<double> itsTimes, DateKind itsKind, std::string_view knownInterval = {},
           ManyGaps gaps = ManyGaps::Close, const WrittenTimes& itsNotation = {});

  std::int64_t PlaceOf(std::size_t period) const { return places[period]; }
  std::int64_t LastPlace() const { return places.back(); }
  // Missing beyond the range of dates.
  double TimeAt(std::int64_t place) const;
  // The beginning of the period with this time, such as the first day of a month, if the interval is known.
  double BeginOf(double time) const;

  // False if the times are treated as consecutive.
  bool HasInterval() const { return !isInOrder; }
  // Whether these are probably the times of several series: irregular, or with steps of some seconds.
  bool MayBeMixed() const {
    constexpr double kMinute = 60;
    return isInOrder || (kind == DateKind::DateTimes && interval == "OBS" && step < kMinute);
  }
  DateKind KindOfTimes() const { return kindShown; }
  const WrittenTimes& Notation() const { return notation; }
  std::string_view Interval() const { return interval; }
  // Number of periods in a seasonal cycle, such as 24 hours, and in a longer one, such as a week of hours; 1
  // if there is none.
  std::size_t Season() const { return season; }
  std::size_t LongSeason() const { return longSeason; }
  // Number of periods in a year, if they are weeks or shorter; otherwise 0.
  double Year() const { return stepsPerYear; }
  // The date at this place if periods are days.
  std::optional<std::int32_t> DayAt(std::int64_t place) const;

 private:
  bool Count(std::string_view knownInterval, ManyGaps gaps);
  bool FindMonths();
  // `rounding`: of a step. By default, the step is the shortest distance.
  bool FindSteps(double rounding = 0.01, double knownStep = 0);
  bool FindNamedSteps(double rounding);
  void TakeInOrder();
  void Name(std::string_view its);
  double NextTimeAt(std::int64_t place) const;

  const std::vector<double> timesShown;
  const DateKind kindShown;
  const WrittenTimes notation;
  const std::vector<double> times;  // datetimes, if numbers are times
  const DateKind kind;
  std::vector<std::int64_t> places;
  std::string_view interval = "OBS";
  std::size_t season = 1, longSeason = 1;
  double stepsPerYear = 0;
  bool isInOrder = false;

  QJIntervalDesc knownPeriod{};    // code 0: unknown
  QJIntervalDesc placeInPeriod{};  // code 0: the periods aren't those of the known interval
  double step = 1;
  std::int32_t months = 0;  // in a period; 0: periods are `step` apart
  std::int32_t first = 0;   // period, counted from year 0
  std::int32_t month = 0;   // median position of the times within a period
  std::int32_t day = 1;
};

}  // namespace zolt
