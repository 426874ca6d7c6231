// Uses arbitrary bytes as an interval name and as values to count, step and format with it.
#include "runtime/time/intervals.h"

#include <cstdlib>
#include <cstring>

#include "host/api/calendar.h"
#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_formats.h"

namespace {

using namespace zolt;

void Check(bool holds) {
  if (!holds) std::abort();
}

// Defines a custom interval for every name that begins with "C", based on its first letters.
class AnySet : public QJCustomIntervalSet {
 public:
  bool HasInterval(TextView name) const override { return name.starts_with(U'C'); }
  Status LoadDefinitions(TextView name, const QJCustomIntervalDefs*& definitions) const override {
    // The length of the name selects the definitions, so the fuzzer reaches both: "C" gets those
    // with ends, "CD" those with begins alone.
    definitions = name.size() % 2 ? &withEnds : &open;
    return {};
  }

 private:
  QJCustomIntervalDefs withEnds{*this, {{10, 20, kMissing, 50}, {15, 29, 35, 60}, {1, 2}, U"DATE", 9}};
  QJCustomIntervalDefs open{*this, {{10, 20, 30}, {}, {}, {}, 0}};
};

// Steps n intervals from the value and checks the way back. Calls whose results are ignored are
// there to run the code under the sanitizers.
void Try(double value, double n, const QJIntervalDesc& interval) {
  const double begin = StepIntervals(value, n, interval);
  const double back = CountIntervals(value, begin, interval);
  const bool isCalendar = interval.code >= 25 && interval.code != kCustomInterval;
  // Custom intervals follow their own definitions and a step may end in a missing value, so
  // neither is held to the calendar's limits.
  if (isCalendar && !IsMissing(begin)) {
    // Intervals of kind 's' count seconds, so the limits in days are multiplied by 86400.
    const double unit = interval.kind == 's' ? 86400 : 1;
    Check(begin >= kFirstDay * unit && begin <= kLastDay * unit);
    // A fractional n is rounded down, -2.5 to -3. The small addition lets an n just below a whole
    // number count as that number.
    if (value == std::floor(value)) Check(back == std::floor(n + 1e-12));
  }
  for (const Alignment alignment : {Alignment::Middle, Alignment::End}) {
    StepIntervals(value, n, interval, alignment);
  }
  StepToSamePosition(value, n, interval, ShiftIntervalOf(interval));
  const IntervalBounds bounds = BoundsOf(value, interval);
  // From 2^52 on, doubles can't hold fractions, so bounds are checked for smaller values only.
  const bool isExact = std::abs(value) < 0x1p52;
  // A value and the first value of its interval have no boundary between them. The negated
  // comparison also accepts a NaN.
  if (isExact && bounds.Hold(value)) Check(!(CountIntervals(bounds.first, value, interval) > 0));
  FormatOf(&interval);
  FormatOfValue(&interval, value);
  FormatOfLength(&interval);
  FormatOfSpan(&interval, value, n);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const AnySet set;
  double numbers[2] = {0, 1};
  // The last 16 bytes become the value and the step, and the rest is the name: 20 bytes leave four
  // letters. Shorter inputs are all name and use 0 and 1.
  if (size > sizeof numbers) {
    size -= sizeof numbers;
    std::memcpy(numbers, data + size, sizeof numbers);
  }
  QJIntervalDesc interval{};
  if (ParseInterval(Text(data, data + size), {&set}, interval) != kIntervalParsed) return 0;
  Check(interval.multiplier > 0 && interval.shiftIndex >= 0);

  const QJIntervalDesc shift = ShiftIntervalOf(interval);
  // The unit of a shift must be a plain interval, with neither a multiple nor a shift of its own.
  Check(shift.multiplier == 1 && shift.shiftIndex == 0);
  for (const double value : {numbers[0], -400.0, 12.0, 1e6, 1e10}) {
    for (const double n : {numbers[1], 0.0, -3.0}) Try(value, n, interval);
  }
  return 0;
}
