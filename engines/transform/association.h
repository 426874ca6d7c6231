// How much the bins of a column tell about a target.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

#include "host/api/missing.h"

namespace zolt {

// What is in one bin. Rows count as much as their weights say.
struct BinTotals {
  double rows = 0;
  double min = std::numeric_limits<double>::max(), max = std::numeric_limits<double>::lowest();
  double sum = 0;
  double withoutTarget = 0;                    // rows
  double targetSum = 0, targetSumSquares = 0;  // of numbers, less a number that is the same for all bins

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

// The bins of one column, and how many of their rows have each class of the target.
struct ClassedBins {
  std::span<const BinTotals> bins;
  std::span<const double> counts;  // a row of classes for each bin
  std::size_t classes = 0;
  std::size_t event = 0;  // the class that evidence is for
  double adjustment = 0;  // added to the rows of each bin, so that none is without evidence

  double Count(std::size_t bin, std::size_t classNumber) const { return counts[bin * classes + classNumber]; }
  double Events(std::size_t bin) const { return Count(bin, event); }
  double NonEvents(std::size_t bin) const { return bins[bin].rows - bins[bin].withoutTarget - Events(bin); }
};

// The weight of evidence in each bin.
struct Evidence {
  explicit Evidence(const ClassedBins& itsBins);
  bool IsKnown() const { return events > 0 && nonEvents > 0; }
  double ShareOfEvents(std::size_t bin) const { return (bins.Events(bin) + bins.adjustment) / events; }
  double ShareOfOthers(std::size_t bin) const { return (bins.NonEvents(bin) + bins.adjustment) / nonEvents; }
  double operator()(std::size_t bin) const;  // missing where there is none

  const ClassedBins bins;
  double events = 0, nonEvents = 0;
};

// Only those of `statistics` are worked out.
Association Associate(const ClassedBins& bins, std::uint32_t statistics);

}  // namespace zolt
