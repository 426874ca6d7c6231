// Running descriptive statistics of a variable, which can be merged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>

#include "host/api/missing.h"

namespace zolt {

// Statistics of the values seen so far. Fills exactly one cache line, so that tables of groups are efficient.
struct SummaryStats {
  // These four are adjacent, so that a single vector addition updates them.
  double n = 0;  // number of values that aren't missing
  double sum = 0;
  // Deviations from a value close to the mean: their squares are more precise than those of the values.
  double sumDev = 0;
  double sumSqDev = 0;

  double shift = 0;
  double min = std::numeric_limits<double>::max();
  double max = std::numeric_limits<double>::lowest();
  double nMiss = 0;

  void Add(double value);
  void Add(std::span<const double> values);  // several times faster for many values
  // Adds values of different groups: each to stats[place * step], or to none if its place is kNoPlace.
  static constexpr std::uint32_t kNoPlace = 0xFFFFFFFF;
  static void AddEach(std::span<const double> values, const std::uint32_t* places, SummaryStats* stats,
                      std::size_t step);
  void Merge(const SummaryStats& other);

 private:
  bool Widen(double value);
};
static_assert(sizeof(SummaryStats) == 64);

// For values outside of the current range. Returns false for missing values.
inline bool SummaryStats::Widen(double value) {
  if (IsMissing(value)) return ++nMiss, false;
  if (n == 0) shift = min = max = value;
  if (value < min) min = value;
  if (value > max) max = value;
  return true;
}

inline void SummaryStats::Add(double value) {
  if (!(value >= min && value <= max) && !Widen(value)) return;  // soon rare and therefore well predicted
  using Sums = double __attribute__((vector_size(4 * sizeof(double))));
  const double dev = value - shift;
  Sums sums;
  std::memcpy(&sums, this, sizeof sums);
  sums += Sums{1, value, dev, dev * dev};
  std::memcpy(this, &sums, sizeof sums);
}

// The reported statistics. Undefined ones are missing.
struct SimpleStats {
  double n, nMiss, min, max, mean, sum;
  double std, stdErr, var;  // with the divisor n - 1
  double uss, css;          // uncorrected and corrected sums of squares
  double cv;                // in percent
  double t;                 // for the hypothesis that the mean is 0
};

// Statistics based on squares are missing if these exceed the range of doubles.
SimpleStats FinishSimpleStats(const SummaryStats& stats);

}  // namespace zolt
