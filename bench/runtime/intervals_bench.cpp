// Time interval functions, which aggregation by time calls at least once per row.
#include "runtime/time/intervals.h"

#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

namespace zolt {
namespace {

// A table of a thousand custom intervals of five weeks.
class Periods : public QJCustomIntervalSet {
 public:
  bool HasInterval(TextView name) const override { return name == U"PERIOD"; }
  // Hands out a pointer to a member, so the set must outlive its users; Interval keeps it in a
  // static object.
  Status LoadDefinitions(TextView, const QJCustomIntervalDefs*& loaded) const override {
    loaded = &definitions;
    return {};
  }

 private:
  static CustomIntervalTable Table() {
    CustomIntervalTable table;
    for (int row = 0; row < 1000; ++row) {
      // Both bounds belong to the interval: row 0 covers days 0 to 34 and row 1 covers 35 to 69.
      // The thousand rows reach day 34999, beyond the days that Days produces.
      table.begin.push_back(row * 35);
      table.end.push_back(row * 35 + 34);
    }
    return table;
  }
  QJCustomIntervalDefs definitions{*this, Table()};
};

const char* const kNames[] = {"DAY", "WEEK", "MONTH", "MONTH3.2", "WEEKDAY", "R445MON", "HOUR", "PERIOD"};

// Parses the name chosen by the benchmark's argument and shows it as the label. The callers do
// this before their timed loops.
QJIntervalDesc Interval(benchmark::State& state) {
  static const Periods periods;
  const std::string name = kNames[state.range(0)];
  state.SetLabel(name);
  QJIntervalDesc interval{};
  if (ParseInterval(FromAscii(name), {&periods}, interval) != kIntervalParsed) {
    state.SkipWithError("bad name");
  }
  return interval;
}

std::vector<double> Days(bool inOrder) {
  std::mt19937 random(1);
  std::vector<double> days(4096);
  for (std::size_t i = 0; i < days.size(); ++i) {
    // In order, each day occurs eight times in a row, from 20000 to 20511. Otherwise days are
    // scattered over 0 to 29999, and the fixed seed gives every interval the same ones.
    days[i] = inOrder ? static_cast<double>(i / 8 + 20000) : random() % 30000;
  }
  return days;
}

template <typename Operation>
void Run(benchmark::State& state, const std::vector<double>& days, Operation operation) {
  for (auto _ : state) {
    for (const double day : days) benchmark::DoNotOptimize(operation(day));
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * days.size()));
}

void Count(benchmark::State& state) {
  const QJIntervalDesc interval = Interval(state);
  Run(state, Days(false), [&](double day) { return CountIntervals(365, day, interval); });
}

void Step(benchmark::State& state) {
  const QJIntervalDesc interval = Interval(state);
  Run(state, Days(false), [&](double day) { return StepIntervals(day, 1, interval); });
}

void SamePosition(benchmark::State& state) {
  const QJIntervalDesc interval = Interval(state);
  // The shift interval depends on the interval alone, so it is derived once and not per value.
  const QJIntervalDesc shift = ShiftIntervalOf(interval);
  Run(state, Days(false), [&](double day) { return StepToSamePosition(day, 1, interval, shift); });
}

// Like Count, for sorted rows, with the bounds of the last interval cached.
void CountInOrder(benchmark::State& state) {
  const QJIntervalDesc interval = Interval(state);
  IntervalBounds bounds;
  double count = 0;
  Run(state, Days(true), [&](double day) {
    // The count starts from the fixed day 365, so it is equal for all days within one interval and
    // is recomputed just when a day leaves the cached bounds. The initial bounds must hold no day,
    // or the first result would be the 0 set above.
    if (!bounds.Hold(day)) {
      bounds = BoundsOf(day, interval);
      count = CountIntervals(365, day, interval);
    }
    return count;
  });
}

// The last index into kNames; a name added there is picked up by all four benchmarks.
constexpr int kLast = std::size(kNames) - 1;
BENCHMARK(Count)->DenseRange(0, kLast);
BENCHMARK(Step)->DenseRange(0, kLast);
BENCHMARK(SamePosition)->DenseRange(0, kLast);
BENCHMARK(CountInOrder)->DenseRange(0, kLast);

}  // namespace
}  // namespace zolt
