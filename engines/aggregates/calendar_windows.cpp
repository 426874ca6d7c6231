#include "engines/aggregates/calendar_windows.h"

#include <algorithm>
#include <cmath>

#include "runtime/time/interval_types.h"

namespace zolt {

CalendarWindows::CalendarWindows(const Axis& axis, const TimeSteps& steps)
    : interval(steps.interval),
      window(steps.window),
      unit(steps.windowUnit.code == kNone ? ShiftIntervalOf(window) : steps.windowUnit),
      first(StepIntervals(axis.Label(0), -steps.intervalShift, interval)),
      longest(static_cast<double>(axis.WindowLength())) {}

std::shared_ptr<const CalendarWindows> CalendarWindows::Create(const Axis& axis, const TimeSteps& steps) {
  constexpr std::int64_t kMostListed = 1 << 16;
  constexpr int kSamples = 28;  // as many years have all combinations of leap years and weekdays
  if (steps.window.code == kNone || steps.window.code == kCustomInterval) return nullptr;
  const std::shared_ptr<CalendarWindows> all(new CalendarWindows(axis, steps));
  const double usual = all->longest;
  bool isSame = true;
  for (int i = 0; i < kSamples; ++i) {
    const double length = all->LengthOf(i);
    isSame = isSame && length == usual;
    all->longest = std::fmax(all->longest, length);
  }
  if (isSame) return nullptr;
  for (std::int64_t step = -1; step <= std::min(axis.Last(), kMostListed); ++step) {
    all->ends.push_back(all->Find(static_cast<double>(step)));
  }
  return all;
}

// The length of the window with this number after that of day 0.
double CalendarWindows::LengthOf(double number) const {
  return CountIntervals(StepIntervals(0, number, window), StepIntervals(0, number + 1, window), interval);
}

// A day belongs to the windows until the same day of the next month. If that doesn't exist, it belongs to
// them until the end of the month, so that no window has the same day of two months.
double CalendarWindows::Find(double step) const {
  const double begin = StepIntervals(first, step, interval), unitBegin = StepIntervals(begin, 0, unit);
  const double next = StepToSamePosition(unitBegin, 1, window, unit);
  const double end = std::min(next + (begin - unitBegin), StepIntervals(next, 0, unit, Alignment::End));
  return std::fmin(CountIntervals(first, end, interval), step + longest);  // missing outside the calendar
}

}  // namespace zolt
