/*
 * Computes the statistics of single rows under a fitted model: predictions, residuals, their
 * standard errors, limits and measures of influence. Of starts with missing values throughout and
 * fills them in from the simplest to the most demanding, returning as soon as an ingredient is
 * missing, so what can't be computed stays missing. It reads the row's response, weight and flags
 * from `predictions`, which must hold the batch already. The measures of influence follow from the
 * leverage, without another fit.
 */
#include "engines/models/scores.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {
namespace {

constexpr double kTiny = 1.110223024625157e-13;

// The places of statistics among the values.
enum Place : std::size_t {
  kPred,
  kResid,
  kStudent,
  kRStudent,
  kStdP,
  kStdI,
  kStdR,
  kILink,
  kLclm,
  kUclm,
  kLcl,
  kUcl,
  kLeverage,
  kPress,
  kCookD,
  kDffits,
  kCovRatio,
  kLikeDist
};

// How the model would do without the row.
void FindInfluence(const FittedModel& model, double residual, double weight, double leverage, double variance,
                   Scores::Values& scores) {
  // The caller has excluded leverages of almost 1, so `left` can be a divisor.
  const double df = model.DF(), rank = model.fit.rank, left = 1 - leverage;
  const double press = scores[kPress] = residual / left;
  if (rank * variance > kTiny) scores[kCookD] = leverage * weight * press * press / (rank * variance);
  if (df <= 1 + kTiny) return;
  // Without the row, the error sum of squares shrinks by weight * residual * press. With df 10,
  // variance 2, weight 1, residual 2 and leverage 0.2, press is 2.5, 20 - 5 = 15 remains, and
  // `without` is 15 / 9.
  const double errorSS = df * variance - weight * residual * press;
  if (errorSS <= kTiny || variance <= kTiny) return;
  const double without = errorSS / (df - 1), error = std::sqrt(without);
  scores[kRStudent] = std::sqrt(weight / left) * residual / error;
  scores[kDffits] = std::sqrt(leverage / left) * scores[kRStudent];
  if (rank > 0) scores[kCovRatio] = std::pow(without / variance, rank) / left;
  scores[kLikeDist] = df * std::log(without / variance) - 1 + weight * (press / error) * (press / error);
}

}  // namespace

Scores::Scores(const ModelDesign& design, const FittedModels& itsModels, int process, std::uint32_t itsWanted,
               double itsAlpha)
    : fitted(itsModels),
      wanted(itsWanted),
      alpha(itsAlpha),
      predictions(design, fitted, process),
      quantiles(fitted.models.size(), kMissing) {}

double Scores::Quantile(std::size_t model) {
  double& quantile = quantiles[model];
  // Computed at first use and kept for each model. A failure leaves it missing, and Of then omits
  // the limits.
  if (IsMissing(quantile) && zqt(&quantile, 1 - alpha / 2, fitted.models[model].DF()) != 0)
    quantile = kMissing;
  return quantile;
}

Scores::Values Scores::Of(std::size_t row) {
  constexpr std::uint32_t kPlain = 0x3;  // need no leverage
  constexpr double kOwnModel = 0.999999999999;
  Values scores;
  scores.fill(kMissing);
  const double predicted = scores[kPred] = scores[kILink] = predictions.values[row];
  if (IsMissing(predicted)) return scores;
  const RowValues& values = predictions.rows.values;
  const double residual = scores[kResid] = values.response[row] - predicted;
  if (IsMissing(residual)) scores[kResid] = kMissing;
  if (!(wanted & ~kPlain)) return scores;

  const std::size_t place = predictions.models[row];
  const FittedModel& model = fitted.models[place];
  const bool isKept = values.flags[row] & row_flag::validation;
  const double variance = model.DF() > 0 ? model.Variance() : 0, quantile = Quantile(place);
  // A leverage below 0, as from rounding, would spoil the square roots.
  const double share = std::max(predictions.Leverage(row), 0.0), weight = values.weight[row];
  const bool isWeighted = weight > 0;

  scores[kStdP] = std::sqrt(share * variance);
  const auto setLimits = [&](Place lower, Place upper, double error) {
    if (IsMissing(quantile)) return;
    scores[lower] = predicted - quantile * error;
    scores[upper] = predicted + quantile * error;
  };
  setLimits(kLclm, kUclm, scores[kStdP]);
  if (!isWeighted) return scores;

  const double leverage = scores[kLeverage] = weight * share;
  scores[kStdI] = std::sqrt((leverage + 1) * variance / weight);
  setLimits(kLcl, kUcl, scores[kStdI]);
  if (IsMissing(residual)) return scores;
  const bool isOwnModel = leverage >= kOwnModel;  // nothing is left of the error
  if (isKept) {
    scores[kStdR] = scores[kStdI];
  } else if (!(values.frequency[row] > 0)) {
    scores[kStdR] = std::sqrt((1 / weight + leverage) * variance);
  } else if (!isOwnModel) {
    scores[kStdR] = std::sqrt((1 - leverage) * variance / weight);
  }
  if (isOwnModel) return scores;
  // A row outside the fit adds the uncertainty of its prediction to that of its value. A row
  // within has pulled the fit towards itself, which reduces its residual. With leverage 0.2 the
  // factors are 1.2 and 0.8.
  const double error = std::sqrt((isKept ? 1 + leverage : 1 - leverage) * variance / weight);
  if (error > kTiny) scores[kStudent] = residual / error;
  if (!isKept) FindInfluence(model, residual, weight, leverage, variance, scores);
  return scores;
}

}  // namespace zolt
