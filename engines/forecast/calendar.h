// How far the periods of series are apart, found from their times: days, months, quarters, or steps of any
// length. Periods have whole numbers as places, so that gaps show.
//
//   const Calendar months({0, 31, 91}, DateKind::Dates);  // January, February and April 1960
//   months.PlaceOf(2);  // 3: March is missing
//   months.TimeAt(4);   // 121, the first of May
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/time/date_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

class Calendar {
 public:
  // Times in ascending order, each of a period of its own. It needn't be where the period begins.
  Calendar(std::vector<double> itsTimes, DateKind itsKind, std::string_view knownInterval = {});

  std::int64_t PlaceOf(std::size_t period) const { return places[period]; }
  // Missing where dates end.
  double TimeAt(std::int64_t place) const;

  DateKind KindOfTimes() const { return kind; }
  std::string_view Interval() const { return interval; }
  // Periods until they may begin again, 1: never, as a day of hours, and a longer such time, as a week of
  // them.
  std::size_t Season() const { return season; }
  std::size_t LongSeason() const { return longSeason; }

 private:
  bool Count(std::string_view knownInterval);
  bool FindMonths();
  bool FindSteps();
  void TakeInOrder();
  void Name(std::string_view its);

  const std::vector<double> times;
  DateKind kind;
  std::vector<std::int64_t> places;
  std::string_view interval = "OBS";
  std::size_t season = 1, longSeason = 1;

  QJIntervalDesc knownPeriod{}, placeInPeriod{};  // without them, the others say how periods were found
  double step = 1;
  std::int32_t months = 0;  // of a period; 0: it has `step`
  std::int32_t first = 0;   // period, counted from year 0
  std::int32_t month = 0;   // where the times of most periods are in these
  std::int32_t day = 1;
};

}  // namespace zolt
