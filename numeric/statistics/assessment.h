// Lift tables and ROC curves, which assess predictions of events or numbers.
//
// For lift, rows are grouped into segments by their predictions, in descending order: those above the first
// boundary, those equal to it, those between it and the second one, and so on. Each bin takes its number of
// rows from these segments; rows of a segment that overlaps two bins are divided proportionally.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// A row of the lift table for events.
struct LiftBin {
  double depth, rows, events, eventsBest;
  // In each pair, the second value belongs to predictions that rank all events first.
  double resp, respBest, lift, liftBest, cumResp, cumRespBest, cumLift, cumLiftBest;
  double pctResp, pctRespBest, cumPctResp, cumPctRespBest, gain, gainBest;
};
// `rows` and the `events` among them are given by segment. If there are fewer rows than bins, each row gets a
// bin.
std::vector<LiftBin> ComputeAssessLift(std::span<const double> rows, std::span<const double> events,
                                       std::int32_t bins);

// Statistics of the predictions or targets of some rows.
struct ValueRange {
  double sum = 0;
  double min = std::numeric_limits<double>::max(), max = std::numeric_limits<double>::lowest();

  void Add(double value) { Merge({value, value, value}); }
  void Merge(const ValueRange& other) {
    sum += other.sum;
    min = other.min < min ? other.min : min;
    max = other.max > max ? other.max : max;
  }
};
// Statistics of some rows with a prediction and a target.
struct PredictedRows {
  double rows = 0;
  ValueRange prediction, target;
  double squares = 0;  // of the errors

  void Merge(const PredictedRows& other) {
    rows += other.rows;
    squares += other.squares;
    prediction.Merge(other.prediction);
    target.Merge(other.target);
  }
};
// A row of the lift table for numbers.
struct LiftRegBin {
  double depth, rows;
  double meanP, minP, maxP, meanT, minT, maxT;
};
std::vector<LiftRegBin> ComputeAssessLiftReg(std::span<const PredictedRows> segments, std::int32_t bins);
double RootMeanSquareError(std::span<const PredictedRows> segments);  // missing without rows

// From 0 in steps of `step` while they are below 1.
std::vector<double> CutOffs(double step);

// Classification measures for a cut-off.
struct RocPoint {
  double cutOff, tp, fp, fn, tn;
  double sensitivity, specificity;
  double ks;  // 1 at the maximum of sensitivity + specificity (Kolmogorov-Smirnov), else 0
  double fpr, acc, fdr, f1;
};
// `events` and `others` are the numbers of events and other rows by prediction: below the first cut-off, then
// between consecutive ones. Returns no points without rows.
std::vector<RocPoint> ComputeAssessROC(std::span<const double> events, std::span<const double> others,
                                       std::span<const double> cutOffs);

// Rank correlations between predictions and events. Missing if there are no events, or only events.
struct RankMeasures {
  // `c` is the area under the ROC curve.
  double c = kMissing, gini = kMissing, gamma = kMissing, tau = kMissing;
  // Kolmogorov-Smirnov statistic: the maximum difference between the distributions of both.
  double ks = kMissing;
};
// Rows of the same segment have the same rank. The first segment has the largest predictions. `rows` may
// include rows that are in no segment.
RankMeasures CompareRanks(std::span<const double> events, std::span<const double> others, double rows);

}  // namespace zolt
