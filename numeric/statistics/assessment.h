// How well predictions tell events from other rows, or numbers from each other: lift tables and ROC curves.
//
// For lift, rows lie in segments by their predictions, from the largest on: those above the first boundary,
// those that equal it, those between it and the second one, and so on. Bins take as many rows as they should
// have, and where they end within a segment its rows are shared out in proportion.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

struct LiftBin {
  double depth, rows, events, eventsBest;
  // The second of each two is that of predictions that put all events first.
  double resp, respBest, lift, liftBest, cumResp, cumRespBest, cumLift, cumLiftBest;
  double pctResp, pctRespBest, cumPctResp, cumPctRespBest, gain, gainBest;
};
// `rows` and the `events` among them by segment. Fewer rows than bins get one each.
std::vector<LiftBin> ComputeAssessLift(std::span<const double> rows, std::span<const double> events,
                                       std::int32_t bins);

// Of some rows: of their predictions, or their targets.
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
struct LiftRegBin {
  double depth, rows;
  double meanP, minP, maxP, meanT, minT, maxT;
};
std::vector<LiftRegBin> ComputeAssessLiftReg(std::span<const PredictedRows> segments, std::int32_t bins);
double RootMeanSquareError(std::span<const PredictedRows> segments);  // missing without rows

// From 0 on, as often as the step can be added below 1.
std::vector<double> CutOffs(double step);

struct RocPoint {
  double cutOff, tp, fp, fn, tn;
  double sensitivity, specificity;
  double ks;  // 1 where sensitivity and specificity together are best, else 0
  double fpr, acc, fdr, f1;
};
// Events and other rows by their predictions: those below the first cut-off, then from each one to the next.
// No points without rows.
std::vector<RocPoint> ComputeAssessROC(std::span<const double> events, std::span<const double> others,
                                       std::span<const double> cutOffs);

// What only the order of predictions matters for. Missing where there are no events, or nothing else.
struct RankMeasures {
  double c = kMissing, gini = kMissing, gamma = kMissing, tau = kMissing;
};
// Rows of the same segment have the same rank. The first segment has the largest predictions.
RankMeasures CompareRanks(std::span<const double> events, std::span<const double> others);

}  // namespace zolt
