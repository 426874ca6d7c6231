/*
 * Turns counts and statistics given by segment into lift tables, ROC points and rank correlations.
 * Both lift functions plan the bin sizes from the total number of rows, then walk segments and
 * bins side by side, splitting a segment that crosses a bin boundary, and finally derive the table
 * from what each bin collected. The ROC and rank functions pass once over their groups with
 * running totals, so their results depend on the order of the input: ascending predictions for ROC
 * points, descending ones for ranks. The functions share no state.
 */
#include "numeric/statistics/assessment.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zolt {
namespace {

// The desired number of rows in each bin.
std::vector<double> SizesOf(double rows, std::int32_t bins) {
  const double count = std::min(static_cast<double>(bins), rows);
  // Rounding up fills the first bins and leaves the shortage to the last ones: 10 rows in 4 bins
  // give 3, 3, 3 and 1, while 10 rows in 6 bins give five bins of 2 and one of 0. Code that uses
  // the sizes must therefore cope with empty bins.
  const double most = count > 0 ? std::ceil(rows / count) : 0;
  std::vector<double> sizes;
  for (double left = rows; static_cast<double>(sizes.size()) < count; left -= sizes.back()) {
    sizes.push_back(std::min(most, left));
  }
  return sizes;
}

// Calls visit(bin, segment, share) for each overlap of a segment and a bin.
template <typename RowsOf, typename Visit>
void DistributeSegments(std::span<const double> sizes, std::size_t segments, RowsOf rowsOf, Visit visit) {
  std::size_t segment = 0;
  double left = rowsOf(segment);
  for (std::size_t bin = 0; bin < sizes.size(); ++bin) {
    for (double wanted = sizes[bin]; wanted > 0;) {
      // Skips segments without rows as well as used-up ones, so the share below never divides by
      // zero. For bins of 3, 3, 3 and 1 rows and segments of 4 and 6, the second bin gets 1/4 of
      // the first segment and 1/3 of the second.
      while (left == 0) {
        if (++segment == segments) return;
        left = rowsOf(segment);
      }
      const double taken = std::min(wanted, left);
      visit(bin, segment, taken / rowsOf(segment));
      wanted -= taken;
      left -= taken;
    }
  }
}

double Ratio(double part, double whole) { return whole > 0 ? part / whole : 0; }

}  // namespace

std::vector<LiftBin> ComputeAssessLift(std::span<const double> rows, std::span<const double> events,
                                       std::int32_t bins) {
  const std::vector<double> sizes = SizesOf(std::accumulate(rows.begin(), rows.end(), 0.0), bins);
  const double all = std::accumulate(events.begin(), events.end(), 0.0);
  const auto count = static_cast<double>(sizes.size());
  std::vector<LiftBin> table(sizes.size());
  DistributeSegments(
      sizes, rows.size(), [&](std::size_t i) { return rows[i]; },
      [&](std::size_t bin, std::size_t segment, double share) {
        table[bin].events += share * events[segment];
      });
  double rowsSoFar = 0, eventsSoFar = 0, bestSoFar = 0, expected = 0;
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    LiftBin& bin = table[i];
    bin.depth = static_cast<double>(i + 1) * (100 / count);
    bin.rows = sizes[i];
    // Without events the other columns keep the zeros they were created with, as the ratios below
    // would divide by zero.
    if (all == 0) continue;
    // The best ranking fills the bins with events from the top: 4 events in bins of 3, 3, 3 and 1
    // rows give 3, 1, 0 and 0.
    bin.eventsBest = std::min(bin.rows, all - bestSoFar);
    rowsSoFar += bin.rows;
    eventsSoFar += bin.events;
    bestSoFar += bin.eventsBest;
    const bool isLast = i + 1 == sizes.size();
    // Every bin is expected to hold the same number of events, even if the last one has fewer
    // rows. The last sum is set to the total, so it carries no rounding error.
    expected = isLast ? all : expected + all / count;
    const double usual = expected / rowsSoFar * 100;
    bin.resp = bin.events / all * 100;
    bin.respBest = bin.eventsBest / all * 100;
    bin.lift = bin.events / (all / count);
    bin.liftBest = bin.eventsBest / (all / count);
    bin.cumResp = bin.resp + (i > 0 ? table[i - 1].cumResp : 0);
    bin.cumRespBest = bin.respBest + (i > 0 ? table[i - 1].cumRespBest : 0);
    bin.cumLift = isLast ? 1 : eventsSoFar / expected;
    bin.cumLiftBest = isLast ? 1 : bestSoFar / expected;
    bin.pctResp = Ratio(bin.events, bin.rows) * 100;
    bin.pctRespBest = Ratio(bin.eventsBest, bin.rows) * 100;
    bin.cumPctResp = eventsSoFar / rowsSoFar * 100;
    bin.cumPctRespBest = bestSoFar / rowsSoFar * 100;
    // The rows cancel out, which leaves the cumulative events relative to the expected ones, minus
    // 1: 3 events where 2 are expected give 0.5.
    bin.gain = bin.cumPctResp / usual - 1;
    bin.gainBest = bin.cumPctRespBest / usual - 1;
  }
  return table;
}

std::vector<LiftRegBin> ComputeAssessLiftReg(std::span<const PredictedRows> segments, std::int32_t bins) {
  double rows = 0;
  for (const PredictedRows& segment : segments) rows += segment.rows;
  const std::vector<double> sizes = SizesOf(rows, bins);
  std::vector<PredictedRows> found(sizes.size());
  DistributeSegments(
      sizes, segments.size(), [&](std::size_t i) { return segments[i].rows; },
      [&](std::size_t bin, std::size_t segment, double share) {
        // Only the sums can be divided. The extremes count in full for each bin that the segment
        // touches, since nothing tells which of its rows go where.
        PredictedRows part = segments[segment];
        part.prediction.sum *= share;
        part.target.sum *= share;
        found[bin].Merge(part);
      });
  std::vector<LiftRegBin> table;
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    const ValueRange &p = found[i].prediction, &t = found[i].target;
    const double depth = static_cast<double>(i + 1) * (100 / static_cast<double>(sizes.size()));
    // Divides by the planned size because found[i].rows adds up whole segments, even where a bin
    // took only a part. An empty bin has no mean, and its extremes would still be the initial
    // limits of ValueRange.
    table.push_back(
        sizes[i] > 0
            ? LiftRegBin{depth, sizes[i], p.sum / sizes[i], p.min, p.max, t.sum / sizes[i], t.min, t.max}
            : LiftRegBin{depth, 0, kMissing, kMissing, kMissing, kMissing, kMissing, kMissing});
  }
  return table;
}

double RootMeanSquareError(std::span<const PredictedRows> segments) {
  double rows = 0, squares = 0;
  for (const PredictedRows& segment : segments) {
    rows += segment.rows;
    squares += segment.squares;
  }
  return rows > 0 ? std::sqrt(squares / rows) : kMissing;
}

std::vector<double> CutOffs(double step) {
  // Fixing the count beforehand keeps rounding in the repeated addition from adding or losing a
  // cut-off. A step of 0.25 gives 4 values up to 0.75; 0.3 also gives 4, as 3 steps end at 0.9,
  // below 1.
  const double whole = std::trunc(1 / step), count = whole + (whole * step < 1 ? 1 : 0);
  std::vector<double> cutOffs;
  for (double cutOff = 0; static_cast<double>(cutOffs.size()) < count; cutOff += step) {
    cutOffs.push_back(cutOff);
  }
  return cutOffs;
}

std::vector<RocPoint> ComputeAssessROC(std::span<const double> events, std::span<const double> others,
                                       std::span<const double> cutOffs) {
  const double allEvents = std::accumulate(events.begin(), events.end(), 0.0);
  const double allOthers = std::accumulate(others.begin(), others.end(), 0.0), rows = allEvents + allOthers;
  std::vector<RocPoint> points;
  if (rows < 1) return points;
  double tp = allEvents, fp = allOthers, largest = 0;
  std::size_t best = 0;
  for (std::size_t i = 0; i < cutOffs.size(); ++i) {
    // Group i lies just below cut-off i, so removing it first leaves the rows at or above the
    // cut-off as predicted events.
    tp -= events[i];
    fp -= others[i];
    const double fn = allEvents - tp, tn = allOthers - fp, specificity = Ratio(tn, fp + tn);
    points.push_back({.cutOff = std::min(cutOffs[i], 1.0),
                      .tp = tp,
                      .fp = fp,
                      .fn = fn,
                      .tn = tn,
                      .sensitivity = Ratio(tp, tp + fn),
                      .specificity = specificity,
                      .ks = 0,
                      .fpr = 1 - specificity,
                      .acc = (tp + tn) / rows,
                      .fdr = Ratio(fp, tp + fp),
                      .f1 = Ratio(2 * tp, 2 * tp + fp + fn)});
    // With 3 of 4 events above the cut-off and 3 of 6 others below it, this is |0.75 - 1 + 0.5| =
    // 0.25. The first of equal maxima wins.
    const double distance = std::abs(points[i].sensitivity - 1 + specificity);
    if (distance > largest) largest = distance, best = i;
  }
  points[best].ks = 1;
  return points;
}

RankMeasures CompareRanks(std::span<const double> events, std::span<const double> others, double rows) {
  const double allEvents = std::accumulate(events.begin(), events.end(), 0.0);
  const double allOthers = std::accumulate(others.begin(), others.end(), 0.0), pairs = allEvents * allOthers;
  if (pairs == 0) return {};
  double eventsSoFar = 0, othersSoFar = 0, tied = 0, concordant = 0, discordant = 0, distance = 0;
  for (std::size_t i = 0; i < events.size(); ++i) {
    // The sums so far must exclude the current segment here, since its own pairs are tied. Events
    // of 2 and 1 with others of 1 and 2 give 4 tied, 4 concordant and 1 discordant of 9 pairs, so
    // `c` is 6/9 and `gini` 3/9.
    tied += events[i] * others[i];
    discordant += events[i] * othersSoFar;
    concordant += others[i] * eventsSoFar;
    eventsSoFar += events[i];
    othersSoFar += others[i];
    distance = std::max(distance, std::abs(eventsSoFar / allEvents - othersSoFar / allOthers));
  }
  const double more = concordant - discordant, ordered = concordant + discordant;
  return {.c = (0.5 * tied + concordant) / pairs,
          .gini = more / pairs,
          .gamma = ordered > 0 ? more / ordered : kMissing,
          .tau = more / (0.5 * rows * (rows - 1)),
          .ks = distance};
}

}  // namespace zolt
