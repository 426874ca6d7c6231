// Moving windows that follow the calendar: one of a month has 28 to 31 days.
#pragma once

#include <memory>
#include <vector>

#include "groups/axis.h"

namespace zolt {

class CalendarWindows {
 public:
  // `steps` are the options of the axis. Null without windows of time, and if all have the same number of
  // steps.
  static std::shared_ptr<const CalendarWindows> Create(const Axis& axis, const TimeSteps& steps);

  // The first later step whose window doesn't contain this one. Never decreases from step to step.
  double FirstWithout(double step) const {
    const double place = step + 1;
    return place >= 0 && place < static_cast<double>(ends.size()) ? ends[static_cast<std::size_t>(place)]
                                                                  : Find(step);
  }
  double Longest() const { return longest; }  // maximum number of steps in a window

 private:
  CalendarWindows(const Axis& axis, const TimeSteps& steps);
  double LengthOf(double number) const;
  double Find(double step) const;

  const QJIntervalDesc interval, window, unit;
  const double first;  // beginning of step 0
  double longest;
  std::vector<double> ends;  // results for the first steps, from -1 on, which many series share
};

}  // namespace zolt
