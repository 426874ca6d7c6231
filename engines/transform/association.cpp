/*
 * Computes measures of association from the totals and class counts of bins. Associate calls up to
 * three passes, depending on the requested statistics: one compares events with non-events, one
 * compares the counts of all classes with those expected under independence, and one compares the
 * means of a numeric target. Each pass fills its own fields of the result and leaves those that it
 * can't determine missing.
 */
#include "engines/transform/association.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engines/transform/tolerances.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// Gives all values that IsMissing recognizes the same representation in the results.
double Known(double value) { return IsMissing(value) ? kMissing : value; }

void FindEvidence(const ClassedBins& bins, std::uint32_t statistics, Association& found) {
  const Evidence evidence(bins);
  // Without events or without non-events the shares would divide by zero, so all three measures
  // stay missing.
  if (!evidence.IsKnown()) return;
  double sum = 0, value = 0, ordered = 0, nonEventsBelow = 0;
  for (std::size_t bin = 0; bin < bins.bins.size(); ++bin) {
    // An adjustment would otherwise give even a bin without rows a share of both sides.
    if (bins.skipsEmpty && !(bins.Events(bin) + bins.NonEvents(bin) > 0)) continue;
    const double weight = evidence(bin);
    sum += weight;
    value += 2 * weight * (evidence.ShareOfEvents(bin) - evidence.ShareOfOthers(bin));
    // Non-events above the events of a bin, less those below.
    const double above = evidence.nonEvents - nonEventsBelow - bins.NonEvents(bin);
    // Non-events of the same bin are ties and count for neither side. Events 3 and 1 with
    // non-events 1 and 3 add 3 * (3 - 0) and 1 * (0 - 1), which gives a Gini of 8 / 16 = 0.5. It
    // is positive if events gather in the lower bins.
    ordered += bins.Events(bin) * (above - nonEventsBelow);
    nonEventsBelow += bins.NonEvents(bin);
  }
  if (statistics & Association::kWoeSum) found.woeSum = Known(sum);
  if (statistics & Association::kIV) found.iv = Known(value);
  if (statistics & Association::kGini) found.gini = ordered / (evidence.events * evidence.nonEvents);
}

void CompareClasses(const ClassedBins& bins, std::uint32_t statistics, Association& found) {
  std::vector<double> ofClass(bins.classes);
  double all = 0, filled = 0;
  for (std::size_t bin = 0; bin < bins.bins.size(); ++bin) {
    double rows = 0;
    for (std::size_t i = 0; i < bins.classes; ++i)
      rows += bins.Count(bin, i), ofClass[i] += bins.Count(bin, i);
    all += rows;
    filled += rows > 0;
  }
  const auto present = std::ranges::count_if(ofClass, [](double rows) { return rows > 0; });
  // Classes and bins without rows add no freedom: 3 present classes in 4 filled bins have 2 * 3 =
  // 6 degrees.
  found.classDF = (static_cast<double>(present) - 1) * (filled - 1);
  if (!(all > 0)) return;
  double chiSquare = 0, g2 = 0;
  for (std::size_t bin = 0; bin < bins.bins.size(); ++bin) {
    const double rows = bins.bins[bin].rows - bins.bins[bin].withoutTarget;
    for (std::size_t i = 0; i < bins.classes; ++i) {
      // The lower bound prevents a division by zero for absent classes and empty bins. For 10 rows
      // in the bin and 30 of 100 in the class, 3 are expected.
      const double expected = std::max(rows * ofClass[i] / all, kLeastExpected), count = bins.Count(bin, i);
      chiSquare += (count - expected) * (count - expected) / expected;
      // A count of 0 contributes nothing, as in the limit; its logarithm would spoil the sum.
      if (count > 0) g2 += 2 * count * std::log(count / expected);
    }
  }
  if (statistics & Association::kChiSquare) found.chiSquare = chiSquare;
  if (statistics & Association::kG2) found.g2 = g2;
}

// One-way analysis of variance. The constant shift of the target cancels out, since only distances
// from means matter.
void CompareMeans(const ClassedBins& bins, Association& found) {
  double rows = 0, sum = 0, filled = 0;
  for (const BinTotals& bin : bins.bins) {
    const double count = bin.rows - bin.withoutTarget;
    rows += count, sum += bin.targetSum, filled += count > 0;
  }
  // A single filled bin has nothing to compare with, so F and both degrees of freedom stay
  // missing.
  if (filled < 2) return;
  const double mean = sum / rows;
  double within = 0, between = 0, freedom = 0;
  for (const BinTotals& bin : bins.bins) {
    const double count = bin.rows - bin.withoutTarget;
    if (!(count > 0)) continue;
    const double distance = bin.targetSum / count - mean;
    // For the two values 2 and 4, this is 20 - 36 / 2 = 2.
    within += bin.targetSumSquares - bin.targetSum * bin.targetSum / count;
    between += count * distance * distance;
    freedom += count - 1;
  }
  found.binDF = filled - 1;
  found.rowDF = freedom;
  const double variance = within / freedom;
  // If the variation within bins is no more than rounding error, F stays missing instead of
  // becoming huge, but the degrees of freedom are set.
  if (freedom > 0 && within > kRounding * (within + between)) found.f = between / found.binDF / variance;
}

}  // namespace

// Copies the spans but not their arrays, which must outlive this object. The totals don't include
// the adjustment.
Evidence::Evidence(const ClassedBins& itsBins) : bins(itsBins) {
  for (std::size_t bin = 0; bin < bins.bins.size(); ++bin) {
    events += bins.Events(bin);
    nonEvents += bins.NonEvents(bin);
  }
}

double Evidence::operator()(std::size_t bin) const {
  const double odds = ShareOfEvents(bin) / ShareOfOthers(bin);
  // Odds aren't finite if the share of the others is 0. A bin with 20 of 40 events and 10 of 80
  // non-events has odds of 0.5 / 0.125 = 4.
  return std::isfinite(odds) ? SafeLog(odds) : kMissing;
}

Association Associate(const ClassedBins& bins, std::uint32_t statistics) {
  Association found;
  if (statistics & Association::kOfEvents) FindEvidence(bins, statistics, found);
  if (statistics & (Association::kChiSquare | Association::kG2)) CompareClasses(bins, statistics, found);
  if (statistics & Association::kF) CompareMeans(bins, found);
  return found;
}

}  // namespace zolt
