#include <algorithm>
#include <cmath>

#include "host/api/calendar.h"
#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_types.h"
#include "runtime/time/intervals.h"

namespace zolt {
namespace {

// The intervals of a standard type, such as all months: consecutive ranges of equal length on a time scale.
// Calculates in doubles, which represent the product of any multiplier and scale exactly. Returns missing
// values for values that are missing, outside the calendar or of a different kind.
class StandardIntervals {
 public:
  explicit StandardIntervals(const QJIntervalDesc& interval);

  // Both arguments must be integers.
  double NumberOf(double value) const { return std::floor((UnitOf(value) - anchor) / length); }
  double BeginOf(double number) const { return ValueOf(number * length + anchor + lead); }
  IntervalBounds BoundsOf(double value) const;

  bool IsOfDays() const { return scale >= TimeScale::Days; }
  bool IsOfWorkdays() const { return scale == TimeScale::Workdays; }
  double ValuesOfDay() const { return ofDatetimes ? kDayLength : 1; }

 private:
  double UnitOf(double value) const;
  double ValueOf(double timeUnit) const;

  TimeScale scale = TimeScale::Numbers;
  WorkWeek workWeek = 0;
  bool ofDatetimes;
  double length = 1;
  double anchor = kMissing;  // beginning of interval 0; missing if the kind of values is invalid
  double lead = 0;
};

WorkWeek WorkWeekOf(const QJIntervalDesc& interval) {
  unsigned days = 0;
  for (unsigned day = 0; day < 7; ++day) {
    if (!interval.weekendDays[day]) days |= 1u << (day + 1) % 7;
  }
  return static_cast<WorkWeek>(days);
}

StandardIntervals::StandardIntervals(const QJIntervalDesc& interval) : ofDatetimes(interval.kind == 's') {
  const IntervalType* const type = FindIntervalType(interval.code);
  if (!type) return;
  scale = type->scale;
  const bool ofTime = ofDatetimes || interval.kind == 'd';
  if (type->code == kObservations ? interval.kind != 'o' : type->code != kNone && !ofTime) return;
  if (IsOfWorkdays()) {
    workWeek = WorkWeekOf(interval);
    if (workWeek == 0) return;
  }
  length = static_cast<double>(std::max(interval.multiplier, 1)) * type->shiftUnits * type->unitLength;
  anchor = static_cast<double>(interval.shiftIndex) * type->unitLength + type->origin;
  // Observations are numbered without the shift.
  if (type->code == kObservations) std::swap(anchor, lead);
}

double StandardIntervals::UnitOf(double value) const {
  constexpr double kLargest = 1.3407807929942597e+152;
  if (!(std::abs(value) <= kLargest)) return kMissing;
  if (!IsOfDays()) return scale == TimeScale::Seconds && !ofDatetimes ? value * kDayLength : value;
  const double day = ofDatetimes ? std::floor(value / kDayLength) : value;
  if (!(day >= kFirstDay && day <= kLastDay)) return kMissing;
  return UnitOfDay(scale, static_cast<std::int32_t>(day), workWeek);
}

double StandardIntervals::ValueOf(double timeUnit) const {
  if (!IsOfDays())
    return IsMissing(timeUnit) || (scale == TimeScale::Seconds && !ofDatetimes) ? kMissing : timeUnit;
  // No scale has higher numbers than days.
  if (!(timeUnit >= kFirstDay && timeUnit <= kLastDay)) return kMissing;
  const std::int64_t day = DayOfUnit(scale, static_cast<std::int32_t>(timeUnit), workWeek);
  return day >= kFirstDay && day <= kLastDay ? static_cast<double>(day) * ValuesOfDay() : kMissing;
}

// If a bound is outside the calendar, the value itself is used.
IntervalBounds StandardIntervals::BoundsOf(double value) const {
  const double number = NumberOf(value);
  if (IsMissing(number)) return {};
  const double begin = ValueOf(number * length + anchor), next = ValueOf((number + 1) * length + anchor);
  return {IsMissing(begin) ? value : begin, IsMissing(next) ? value : next - 1};
}

// Rounds down, tolerating rounding errors just below an integer.
double Whole(double value) { return IsMissing(value) ? value : std::floor(value + 1e-12); }

bool IsStep(double n) { return std::abs(n) <= 0x1p53; }

double Middle(double begin, double end) { return std::floor((begin + end) * 0.5); }

double AlignCustom(double start, double n, const QJIntervalDesc& interval, Alignment alignment) {
  if (!IsCustomValue(start)) return kMissing;
  const auto found = StepCustom(interval, Whole(start), Whole(n));
  if (!found) return kMissing;
  const bool isOpen = IsPlace(found->begin, kBeforeIntervals);
  if (IsMissing(found->begin) && !isOpen) return found->begin;
  if (alignment == Alignment::End) return found->end;
  if (alignment != Alignment::Middle) return found->begin;
  if (isOpen) return kMissing;
  return IsMissing(found->end) ? found->end : Middle(found->begin, found->end);
}

}  // namespace

IntervalBounds BoundsOf(double value, const QJIntervalDesc& interval) {
  const double whole = std::floor(value);
  if (interval.code != kCustomInterval) return StandardIntervals(interval).BoundsOf(whole);
  const auto found = IsMissing(value) ? std::nullopt : findIndexC(interval, whole);
  if (!found) return {};
  const auto bound = [&](double end, double place, double open) {
    return IsPlace(end, place) ? open : IsMissing(end) ? whole : end;
  };
  return {bound(found->begin, kBeforeIntervals, -HUGE_VAL), bound(found->end, kAfterIntervals, HUGE_VAL)};
}

double CountIntervals(double from, double to, const QJIntervalDesc& interval) {
  if (interval.code == kCustomInterval) {
    if (!IsCustomValue(from) || !IsCustomValue(to)) return kMissing;
    const auto whole = [](double value) { return IsMissing(value) ? value : std::floor(value); };
    return CountCustom(interval, whole(from), whole(to));
  }
  const StandardIntervals intervals(interval);
  const double count = intervals.NumberOf(std::floor(to)) - intervals.NumberOf(std::floor(from));
  return IsMissing(count) ? kMissing : count;
}

double StepIntervals(double start, double n, const QJIntervalDesc& interval, Alignment alignment) {
  if (!IsStep(n)) return kMissing;
  if (interval.code == kCustomInterval) return AlignCustom(start, n, interval, alignment);
  const StandardIntervals intervals(interval);
  const double number = intervals.NumberOf(Whole(start)) + Whole(n);
  const double begin = intervals.BeginOf(number);
  if (IsMissing(begin)) return kMissing;
  if (alignment != Alignment::End && alignment != Alignment::Middle) return begin;
  const double next = intervals.BeginOf(number + 1);
  if (IsMissing(next)) return kMissing;
  return alignment == Alignment::End ? next - 1 : Middle(begin, next - 1);
}

// The result has the same offset from the beginning of its interval, in whole shift units and within the last
// unit. Nonexistent dates such as 31 February are replaced by the preceding day.
double StepToSamePosition(double start, double n, const QJIntervalDesc& interval,
                          const QJIntervalDesc& shift) {
  if (interval.code == kCustomInterval) return StepIntervals(start, n, interval);
  if (!IsStep(n) || (shift.kind != interval.kind && shift.code != kNone)) return kMissing;
  const StandardIntervals intervals(interval), unit(shift);
  const double whole = Whole(start);
  const double number = intervals.NumberOf(whole), ownUnit = unit.NumberOf(whole);
  const double target = number + Whole(n), begin = intervals.BeginOf(target);
  if (IsMissing(begin)) return kMissing;
  const double targetUnit = unit.NumberOf(begin) + ownUnit - unit.NumberOf(intervals.BeginOf(number));
  const double position = unit.BeginOf(targetUnit) + (start - unit.BeginOf(ownUnit));
  const double day = unit.ValuesOfDay();
  // At the end of the calendar the next beginning is missing, and fmin ignores it.
  const double limit = std::fmin(intervals.BeginOf(target + 1), unit.BeginOf(targetUnit + 1));
  if (!(position >= limit)) {
    return unit.IsOfDays() && !(position < (kLastDay + 1) * day) ? kMissing : position;
  }
  if (!unit.IsOfDays()) return limit - 1;
  const double last = unit.IsOfWorkdays() ? unit.BeginOf(unit.NumberOf(limit) - 1) : limit - day;
  return day == 1 ? last : last + (start - std::floor(whole / day) * day);
}

}  // namespace zolt
