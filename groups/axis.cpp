/*
 * Numbers the steps of an axis and gives their labels, for time intervals and for bins of equal
 * width. Make() refuses a bad range, then Initialize() derives the origin, the last step and the
 * window length, on which the other methods depend; after that nothing changes. Time axes apply
 * the window shift to a value before they find its step, while number axes apply both shifts only
 * to labels, places and windows.
 */
#include "groups/axis.h"

#include <algorithm>
#include <cmath>

#include "numeric/statistics/binning.h"
#include "runtime/time/interval_types.h"
#include "runtime/util/number_order.h"

namespace zolt {
namespace {

// Steps are compared by their bits, so -0 must become 0.
double WithOneZero(double step) { return step + 0.0; }

// Steps are passed as doubles, which hold each whole number up to 2^53 exactly.
constexpr double kMostSteps = 0x1p53;

class TimeAxis final : public Axis {
 public:
  explicit TimeAxis(const TimeSteps& steps) : options(steps) {
    if (options.intervalUnit.code == kNone) options.intervalUnit = ShiftIntervalOf(options.interval);
    if (options.windowUnit.code == kNone) options.windowUnit = ShiftIntervalOf(options.window);
  }

  Status Initialize() {
    // Comes before the first Move(), which shifts nothing while `windowLength` is 0.
    if (options.window.code != kNone && !FindWindowLength()) return ZOLT_E_BIN_INTERVAL;
    first = Move(options.first);
    const double count = CountIntervals(first, Move(options.last), options.interval);
    if (!(count >= 0 && count < kMostSteps)) return ZOLT_E_BIN_INTERVAL;
    last = static_cast<std::int64_t>(count);
    return IsMissing(Label(0)) || IsMissing(Label(count)) ? ZOLT_E_BIN_INTERVAL : Status();
  }

  double StepOf(double value) const override {
    if (IsMissing(value) || CompareDoubleFuzzy(value, options.first) < 0 ||
        CompareDoubleFuzzy(value, options.last) > 0) {
      return kMissing;
    }
    const double moved = Move(value);
    if (IsAfter(moved, options.intervalToDate, options.interval, options.intervalUnit) ||
        IsAfter(moved, options.windowToDate, options.window, options.windowUnit)) {
      return kMissing;
    }
    const double step = WithOneZero(CountIntervals(first, moved, options.interval));
    // A value that differs from the last one only by rounding belongs to the last step.
    return moved == value ? std::clamp(step, 0.0, static_cast<double>(last)) : step;
  }
  // StepOf() leaves out the shift of intervals, which is added here: with months and a shift of
  // 12, step 1 is labelled as the 13th month after that of `first`.
  double Label(double step) const override {
    return StepIntervals(first, step + options.intervalShift, options.interval, options.label);
  }
  double PlaceOf(double value) const override {
    return StepToSamePosition(Move(value), options.intervalShift, options.interval, options.intervalUnit);
  }
  double WindowOf(double step) const override {
    return windowLength == 0 ? 0 : CountIntervals(first, Label(step), options.window);
  }

 private:
  // Tests the window around day 0: it must begin and end at interval boundaries.
  bool FindWindowLength() {
    const auto isEdge = [&](double place, Alignment edge) {
      return !IsMissing(place) && StepIntervals(place, 0, options.interval, edge) == place;
    };
    const double begin = StepIntervals(0, 0, options.window, Alignment::Beginning);
    const double end = StepIntervals(0, 0, options.window, Alignment::End);
    if (!isEdge(begin, Alignment::Beginning) || !isEdge(end, Alignment::End)) return false;
    // The count is that of the boundaries between the first and the last interval, one less than
    // the intervals: January and March are 2 apart, so a quarter has 3 months.
    windowLength = static_cast<std::int64_t>(CountIntervals(begin, end, options.interval)) + 1;
    return windowLength > 0;
  }
  double Move(double value) const {
    if (windowLength == 0 || options.windowShift == 0) return value;
    return StepToSamePosition(value, options.windowShift, options.window, options.windowUnit);
  }
  // Whether the position of `value` within its interval is after the position of `date` in its own.
  static bool IsAfter(double value, double date, const QJIntervalDesc& interval, const QJIntervalDesc& unit) {
    if (IsMissing(date) || interval.code == kNone) return false;
    const double place = StepToSamePosition(date, -CountIntervals(value, date, interval), interval, unit);
    // Brings the date into the interval of the value. For months, with the date March 15 and the
    // value January 20, the count is 2, the date becomes January 15, and the value is after it;
    // January 10 isn't. A place that is NaN counts as passed, which excludes the value.
    return !(value <= place);
  }

  TimeSteps options;
  double first = kMissing;
};

class NumberAxis final : public Axis {
 public:
  explicit NumberAxis(const NumberSteps& steps) : options(steps), width(steps.end - steps.begin) {}

  Status Initialize() {
    if (!(width > 0)) return ZOLT_E_BIN_INTERVAL;
    largest = std::max({std::abs(options.first), std::abs(options.last), std::abs(options.begin)});
    tolerance = EdgeTolerance(width, largest);
    // The bins continue in both directions from the given one. With edges 10 and 20, `first` 3 and
    // `last` 30, the start is 10 + floor(-0.7) * 10 = 0, and there are 3 bins, numbered 0 to 2.
    start = EdgeBelow(options.first, options.begin, width);
    const double count = std::ceil((options.last - start) / width - tolerance);
    if (!(count < kMostSteps)) return ZOLT_E_BIN_INTERVAL;
    last = static_cast<std::int64_t>(std::max(count, 1.0)) - 1;
    if (!IsMissing(options.windowBegin) && !IsMissing(options.windowEnd) && !FindWindowLength()) {
      return ZOLT_E_BIN_EDGES;
    }
    // Needs the window length found above: a shift by 1 window of 5 bins and by 2 bins is one of
    // 7.
    shift = static_cast<double>(options.windowShift) * static_cast<double>(windowLength) + options.binShift;
    return {};
  }

  double StepOf(double value) const override {
    if (IsMissing(value) || CompareDoubleFuzzy(value, options.first) < 0 ||
        CompareDoubleFuzzy(value, options.last) > 0) {
      return kMissing;
    }
    // The last bin includes its upper edge.
    const double place = std::floor((value - start) / width + tolerance);
    const double bin = std::clamp(place, 0.0, static_cast<double>(last));
    // The tolerance can lift a value just below an edge into the next bin; its slightly negative
    // distance from there would otherwise exclude it.
    double inBin = std::max(value - start - bin * width, 0.0);
    if (!IsMissing(options.partOffset)) inBin -= options.partOffset;
    // `partWidth` counts from the offset. In bins of width 10 from 0, with offset 2 and part width
    // 3, the value 14 is 2 into the part and stays, while 11 and 16 get no step.
    const bool isBeyond = !IsMissing(options.partWidth) && CompareDoubleFuzzy(inBin, options.partWidth) > 0;
    return inBin < 0 || isBeyond ? kMissing : WithOneZero(bin);
  }
  double Label(double step) const override {
    const double part = options.label == Alignment::Middle ? 0.5 : options.label == Alignment::End ? 1 : 0;
    return (step + shift) * width + (start + part * width);
  }
  double PlaceOf(double value) const override { return value + shift * width; }
  // Shifted like Label(), so the window is that of the label, not of the original values.
  double WindowOf(double step) const override {
    if (windowLength == 0) return 0;
    const double length = options.windowEnd - options.windowBegin;
    return std::floor(((step + shift) * width + start - windowStart) / length +
                      EdgeTolerance(length, largest));
  }

 private:
  // The highest edge at or below the value, where a value within the tolerance below an edge
  // counts as on it.
  double EdgeBelow(double value, double edge, double length) const {
    return edge + std::floor((value - edge) / length + EdgeTolerance(length, largest)) * length;
  }
  bool FindWindowLength() {
    const double length = options.windowEnd - options.windowBegin;
    if (!(length > 0)) return false;
    windowStart = EdgeBelow(options.first, options.windowBegin, length);
    const auto isWhole = [&](double bins) { return std::abs(bins - std::round(bins)) <= tolerance; };
    // The window may begin before bin 0, but only by whole bins; otherwise a bin would lie in two
    // windows.
    if (!isWhole((windowStart - start) / width) || !isWhole(length / width)) return false;
    windowLength = std::llround(length / width);
    return windowLength > 0;
  }

  const NumberSteps options;
  const double width;
  double largest = 0, tolerance = 0;  // for values at edges
  double start = 0;                   // lower edge of bin 0
  double windowStart = 0;
  double shift = 0;  // in bins
};

template <typename Kind, typename Steps>
Status Make(const Steps& steps, std::shared_ptr<const Axis>& axis) {
  if (IsMissing(steps.first) || !(steps.first <= steps.last)) return ZOLT_E_INVALID_OPTION;
  const auto result = std::make_shared<Kind>(steps);
  // Set before Initialize() can fail, so the axis is usable only if the status is a success.
  axis = result;
  return result->Initialize();
}

}  // namespace

Status MakeTimeAxis(const TimeSteps& steps, std::shared_ptr<const Axis>& axis) {
  return Make<TimeAxis>(steps, axis);
}
Status MakeNumberAxis(const NumberSteps& steps, std::shared_ptr<const Axis>& axis) {
  return Make<NumberAxis>(steps, axis);
}

}  // namespace zolt
