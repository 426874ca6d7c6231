// Measures of association between the bins of a column and a target, such as weight of evidence, information
// value and chi-square.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

#include "host/api/missing.h"

namespace zolt {

// Totals of one bin. Rows count by their weights.
struct BinTotals {
  double rows = 0;
  double min = std::numeric_limits<double>::max(), max = std::numeric_limits<double>::lowest();
  double sum = 0;
  double withoutTarget = 0;  // rows
  // Of numeric targets, shifted by a constant that is the same for all bins.
  double targetSum = 0, targetSumSquares = 0;

  void Merge(const BinTotals& other) {
    rows += other.rows;
    min = std::min(min, other.min);
    max = std::max(max, other.max);
    sum += other.sum;
    withoutTarget += other.withoutTarget;
    targetSum += other.targetSum;
    targetSumSquares += other.targetSumSquares;
  }
};

// The requested measures for one column; the others are missing.
struct Association {
  enum Statistic : std::uint32_t {
    kWoeSum = 0x1,
    kIV = 0x2,
    kGini = 0x4,
    kChiSquare = 0x8,
    kG2 = 0x10,
    kF = 0x20,
    kOfEvents = kWoeSum | kIV | kGini,
    kOfClasses = kOfEvents | kChiSquare | kG2,
  };

  double woeSum = kMissing, iv = kMissing, gini = kMissing;
  double chiSquare = kMissing, g2 = kMissing, classDF = kMissing;
  double f = kMissing, binDF = kMissing, rowDF = kMissing;
};

// The bins of one column, with counts of the target's classes.
struct ClassedBins {
  std::span<const BinTotals> bins;
  std::span<const double> counts;  // by bin, then class
  std::size_t classes = 0;
  std::size_t event = 0;  // the event class for the weight of evidence
  double adjustment = 0;  // added to the counts of each bin, so that none has an infinite weight of evidence
  bool skipsEmpty = false;  // bins without rows don't count for the measures of events

  double Count(std::size_t bin, std::size_t classNumber) const { return counts[bin * classes + classNumber]; }
  double Events(std::size_t bin) const { return Count(bin, event); }
  double NonEvents(std::size_t bin) const { return bins[bin].rows - bins[bin].withoutTarget - Events(bin); }
};

// Weight of evidence, by bin.
struct Evidence {
  explicit Evidence(const ClassedBins& itsBins);
  bool IsKnown() const { return events > 0 && nonEvents > 0; }
  double ShareOfEvents(std::size_t bin) const { return (bins.Events(bin) + bins.adjustment) / events; }
  double ShareOfOthers(std::size_t bin) const { return (bins.NonEvents(bin) + bins.adjustment) / nonEvents; }
  double operator()(std::size_t bin) const;  // missing if undefined

  const ClassedBins bins;
  double events = 0, nonEvents = 0;
};

// Only computes the requested `statistics`.
Association Associate(const ClassedBins& bins, std::uint32_t statistics);

}  // namespace zolt
