// Columns by which rows are grouped in steps: days in months, times in hours, numbers in bins.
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

// Steps are whole numbers from 0 to Last(), without gaps. Values beyond them belong to none.
class Axis {
 public:
  virtual ~Axis() = default;

  // Missing for a value of no step.
  virtual double StepOf(double value) const = 0;
  // The value that stands for a step.
  virtual double Label(double step) const = 0;
  // The value itself, as much later as the axis counts it.
  virtual double PlaceOf(double value) const = 0;
  // Windows hold whole steps, one window after the other. Which one a step is in; 0 for all without windows.
  virtual double WindowOf(double step) const = 0;

  std::int64_t Last() const { return last; }
  // Steps of a window, as the first one has them; 0 without windows.
  std::int64_t WindowLength() const { return windowLength; }

 protected:
  std::int64_t last = 0;
  std::int64_t windowLength = 0;
};

struct TimeSteps {
  QJIntervalDesc interval{};
  double first = kMissing, last = kMissing;  // values, which both belong to steps
  Alignment label = Alignment::Beginning;    // of a step
  QJIntervalDesc window{};                   // code kNone: there are none
  // What shifts count in when a value keeps its place in an interval or a window; kNone: what suits these.
  QJIntervalDesc intervalUnit{}, windowUnit{};
  // Each value counts as so many intervals or windows later.
  std::int32_t intervalShift = 0, windowShift = 0;
  // Only values up to the place that this one has in its interval, or in its window, belong to steps.
  double intervalToDate = kMissing, windowToDate = kMissing;
};
// Fails with ZOLT_E_BIN_INTERVAL for windows that don't hold whole intervals, or a range that can't be.
Status MakeTimeAxis(const TimeSteps& steps, std::shared_ptr<const Axis>& axis);

struct NumberSteps {
  double begin = 0, end = 1;  // of any bin
  double first = kMissing, last = kMissing;
  Alignment label = Alignment::Beginning;
  double windowBegin = kMissing, windowEnd = kMissing;  // of any window
  std::int32_t binShift = 0, windowShift = 0;
  // Only values in this part of their bin belong to it.
  double partOffset = kMissing, partWidth = kMissing;
};
// Fails with ZOLT_E_BIN_EDGES for windows that don't hold whole bins.
Status MakeNumberAxis(const NumberSteps& steps, std::shared_ptr<const Axis>& axis);

}  // namespace zolt
