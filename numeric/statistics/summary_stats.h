// Running statistics of one variable, over any number of values in any number of parts.
#pragma once

#include <algorithm>
#include <limits>
#include <span>

#include "host/api/missing.h"

namespace zolt {

// Fills one cache line, so that a table can have one for each of its groups.
struct SummaryStats {
  double n = 0;  // values that aren't missing
  double nMiss = 0;
  double min = std::numeric_limits<double>::max();
  double max = std::numeric_limits<double>::lowest();
  double sum = 0;

  // Deviations from a value close to the mean: their squares keep the digits that those of the values lose.
  double shift = 0;
  double sumDev = 0;
  double sumSqDev = 0;

  void Add(double value);
  void Add(std::span<const double> values);  // many at once, several times as fast
  void Merge(SummaryStats other);

 private:
  void MoveShift(double to);
};
static_assert(sizeof(SummaryStats) == 64);

inline void SummaryStats::Add(double value) {
  if (IsMissing(value)) {
    ++nMiss;
    return;
  }
  if (n == 0) shift = min = max = value;
  ++n;
  if (value < min) min = value;  // soon rare, which processors foresee
  if (value > max) max = value;
  sum += value;
  const double dev = value - shift;
  sumDev += dev;
  sumSqDev += dev * dev;
}

// What is reported. A statistic that the values don't determine is the missing value.
struct SimpleStats {
  double n, nMiss, min, max, mean, sum;
  double std, stdErr, var;  // with the divisor n - 1
  double uss, css;          // sums of squares, uncorrected and corrected for the mean
  double cv;                // percent
  double t;                 // of the mean against 0
};

// Values whose squares pass the range of doubles have no statistics but their counts.
SimpleStats FinishSimpleStats(const SummaryStats& stats);

}  // namespace zolt
