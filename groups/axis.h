// Binning of numeric columns for grouping: days by months, times by hours, numbers by equal-width bins.
//
//   std::shared_ptr<const Axis> months;
//   RETURN_IF_FAILED(MakeTimeAxis({.interval = month, .first = 0, .last = 364}, months));
//   months->StepOf(31);  // 1, as for any day of February
//   months->Label(1);    // 31, the first of them
#pragma once

#include <cstdint>
#include <memory>

#include "host/api/missing.h"
#include "host/api/status.h"
#include "runtime/time/intervals.h"

namespace zolt {

// Steps are numbered from 0 to Last() without gaps. Values outside this range have no step.
class Axis {
 public:
  virtual ~Axis() = default;

  // The number of the step that contains the value; missing if there is none.
  virtual double StepOf(double value) const = 0;
  // The value that represents the step in results.
  virtual double Label(double step) const = 0;
  // The value shifted by the axis's interval and window shifts.
  virtual double PlaceOf(double value) const = 0;
  // The number of the window that contains the step, or 0 without windows. Windows are consecutive and
  // consist of whole steps.
  virtual double WindowOf(double step) const = 0;

  std::int64_t Last() const { return last; }
  // Number of steps in the first window; 0 without windows.
  std::int64_t WindowLength() const { return windowLength; }

 protected:
  std::int64_t last = 0;
  std::int64_t windowLength = 0;
};

// Options of a time axis, whose steps are intervals such as months.
struct TimeSteps {
  QJIntervalDesc interval{};
  double first = kMissing, last = kMissing;  // the range of values, inclusive
  Alignment label = Alignment::Beginning;    // position of Label() in its step
  QJIntervalDesc window{};                   // code kNone: no windows
  // Units in which a shifted value keeps its position within its interval or window; kNone chooses a suitable
  // one.
  QJIntervalDesc intervalUnit{}, windowUnit{};
  // Shifts each value forward by this number of intervals or windows.
  std::int32_t intervalShift = 0, windowShift = 0;
  // "To date" comparisons: excludes values whose position in their interval or window is after that of this
  // date.
  double intervalToDate = kMissing, windowToDate = kMissing;
};
// Fails with ZOLT_E_BIN_INTERVAL if a window doesn't consist of whole intervals or the range is invalid.
Status MakeTimeAxis(const TimeSteps& steps, std::shared_ptr<const Axis>& axis);

// Options of a numeric axis, whose steps are bins of equal width.
struct NumberSteps {
  double begin = 0, end = 1;  // edges of any bin
  double first = kMissing, last = kMissing;
  Alignment label = Alignment::Beginning;
  double windowBegin = kMissing, windowEnd = kMissing;  // edges of any window
  std::int32_t binShift = 0, windowShift = 0;
  // Restricts each bin to a part of it; other values have no step.
  double partOffset = kMissing, partWidth = kMissing;
};
// Fails with ZOLT_E_BIN_EDGES if a window doesn't consist of whole bins.
Status MakeNumberAxis(const NumberSteps& steps, std::shared_ptr<const Axis>& axis);

}  // namespace zolt
