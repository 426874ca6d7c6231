// Running statistics of one variable, over any number of values in any number of parts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>

#include "host/api/missing.h"

namespace zolt {

// Fills one cache line, so that a table can have one for each of its groups.
struct SummaryStats {
  // What each value changes, side by side: one addition does it.
  double n = 0;  // values that aren't missing
  double sum = 0;
  // Deviations from a value close to the mean: their squares keep the digits that those of the values lose.
  double sumDev = 0;
  double sumSqDev = 0;

  double shift = 0;
  double min = std::numeric_limits<double>::max();
  double max = std::numeric_limits<double>::lowest();
  double nMiss = 0;

  void Add(double value);
  void Add(std::span<const double> values);  // many at once, several times as fast
  // Adds values of different groups: each to stats[place * step], or to none where the place is kNoPlace.
  static constexpr std::uint32_t kNoPlace = 0xFFFFFFFF;
  static void AddEach(std::span<const double> values, const std::uint32_t* places, SummaryStats* stats,
                      std::size_t step);
  void Merge(const SummaryStats& other);

 private:
  bool Widen(double value);
};
static_assert(sizeof(SummaryStats) == 64);

// For values beyond those that have come before. False for missing ones.
inline bool SummaryStats::Widen(double value) {
  if (IsMissing(value)) return ++nMiss, false;
  if (n == 0) shift = min = max = value;
  if (value < min) min = value;
  if (value > max) max = value;
  return true;
}

inline void SummaryStats::Add(double value) {
  if (!(value >= min && value <= max) && !Widen(value)) return;  // soon rare, which processors foresee
  using Sums = double __attribute__((vector_size(4 * sizeof(double))));
  const double dev = value - shift;
  Sums sums;
  std::memcpy(&sums, this, sizeof sums);
  sums += Sums{1, value, dev, dev * dev};
  std::memcpy(this, &sums, sizeof sums);
}

// What is reported. A statistic that the values don't determine is the missing value.
struct SimpleStats {
  double n, nMiss, min, max, mean, sum;
  double std, stdErr, var;  // with the divisor n - 1
  double uss, css;          // sums of squares, uncorrected and corrected for the mean
  double cv;                // percent
  double t;                 // of the mean against 0
};

// Values whose squares pass the range of doubles have no statistics that are made of these.
SimpleStats FinishSimpleStats(const SummaryStats& stats);

}  // namespace zolt
