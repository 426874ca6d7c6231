#include "engines/models/row_scores.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

constexpr double kTiny = 1.110223024625157e-13;  // relative rounding error of a sum
constexpr double kNearlyAll = 1e-12;             // remaining part of a leverage that counts as 0

// The indices of statistics in Values.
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
  kLikeDist,
  kPearson,
  kDevResid,
  kDifDev,
  kDifChiSq,
  kCBar,
  kStdResChi
};

// Leave-one-out statistics of linear models.
void FindInfluence(const FittedModel& model, double residual, double weight, double leverage, double variance,
                   RowScores::Values& scores) {
  const double df = model.DF(), rank = model.fit.rank, left = 1 - leverage;
  const double press = scores[kPress] = residual / left;
  if (rank * variance > 0) scores[kCookD] = leverage * weight * press * press / (rank * variance);
  if (df <= 1 + kTiny) return;
  const double errorSS = df * variance - weight * residual * press;
  if (!(errorSS > kTiny * df * variance)) return;
  const double without = errorSS / (df - 1), error = std::sqrt(without);
  scores[kRStudent] = std::sqrt(weight / left) * residual / error;
  scores[kDffits] = std::sqrt(leverage / left) * scores[kRStudent];
  if (rank > 0) scores[kCovRatio] = std::pow(without / variance, rank) / left;
  scores[kLikeDist] = df * std::log(without / variance) - 1 + weight * (press / error) * (press / error);
}

double LogOf(double x) { return x > 0 ? std::log(x) : 0; }

// The signed square root of the row's contribution to the deviance.
double DevianceResidual(const Observation& row, double mu) {
  const double events = row.response * row.trials, others = row.trials - events;
  const double sum =
      events * (LogOf(row.response) - GuardedLog(mu)) + others * (LogOf(1 - row.response) - GuardedLog1m(mu));
  return std::copysign(std::sqrt(std::max(2 * row.weight * sum, 0.0)), row.response - mu);
}

// The leverage of a row, given the variance `square` of its prediction.
double LogisticLeverage(const Family& family, Observation row, double eta, double square) {
  if (family.link.kind != Link::kLogit && family.link.kind != Link::kProbit) return kMissing;
  if (IsMissing(row.response)) {
    if (family.link.kind == Link::kProbit) return 1;
    row.response = 0;
  }
  row.response *= row.trials;
  const double leverage = -square * LikelihoodOf(family, row, eta, 1).curvature;
  return family.link.kind == Link::kProbit ? std::clamp(leverage, 0.0, 1.0) : leverage;
}

// Leave-one-out statistics of logistic models.
void FindLogisticInfluence(double leverage, RowScores::Values& scores) {
  const double left = 1 - leverage, deviance = scores[kDevResid], pearson = scores[kPearson];
  const double fromPearson = scores[kStdResChi] = pearson / std::sqrt(left);
  scores[kCBar] = leverage * pearson * pearson / left;
  if (leverage > kNearlyAll) scores[kDifChiSq] = scores[kCBar] / leverage;
  scores[kDifDev] = scores[kCBar] + deviance * deviance;
  const double fromDeviance = deviance / std::sqrt(left);
  const double distance =
      std::sqrt(leverage * fromPearson * fromPearson + left * fromDeviance * fromDeviance);
  scores[kLikeDist] = std::copysign(distance, deviance);
}

}  // namespace

RowScores::RowScores(const ModelDesign& design, const FittedModels& itsModels, std::uint32_t itsWanted,
                     double itsAlpha, bool isOurClient)
    : kind(design.kind),
      fitted(itsModels),
      wanted(itsWanted),
      alpha(itsAlpha),
      forOurClient(isOurClient),
      predictions(design, fitted),
      quantiles(fitted.models.size(), kMissing) {}

double RowScores::Quantile(std::size_t model) {
  double& quantile = quantiles[model];
  if (IsMissing(quantile) && zqt(&quantile, 1 - alpha / 2, fitted.models[model].DF()) != 0)
    quantile = kMissing;
  return quantile;
}

RowScores::Values RowScores::Of(std::size_t row) {
  Values scores;
  scores.fill(kMissing);
  if (forOurClient && IsMissing(predictions.rows.values.offset[row])) return scores;
  scores[kPred] = scores[kILink] = predictions.values[row];
  if (IsMissing(scores[kPred])) return scores;
  if (kind == ModelKind::Logistic) {
    ScoreLogistic(row, scores);
  } else if (kind == ModelKind::Generalized) {
    ScoreGeneralized(row, scores);
  } else {
    ScoreLinear(row, scores);
  }
  for (double& score : scores) {
    if (std::isnan(score)) score = kMissing;
  }
  return scores;
}

void RowScores::ScoreLinear(std::size_t row, Values& scores) {
  constexpr std::uint32_t kPlain = 0x3;  // require no leverage
  constexpr double kOwnModel = 0.999999999999;
  const double predicted = scores[kPred];
  const RowValues& values = predictions.rows.values;
  const double residual = scores[kResid] = values.response[row] - predicted;
  if (!(wanted & ~kPlain)) return;

  const std::size_t place = predictions.models[row];
  const FittedModel& model = fitted.models[place];
  const bool isValidation = values.flags[row] & row_flag::validation;
  const double variance = model.DF() > 0 ? model.Variance() : 0, quantile = Quantile(place);
  const double share = std::max(predictions.Leverage(row), 0.0), weight = values.weight[row];
  const bool isWeighted = weight > 0;

  scores[kStdP] = std::sqrt(share * variance);
  const auto setLimits = [&](Place lower, Place upper, double error) {
    if (IsMissing(quantile)) return;
    scores[lower] = predicted - quantile * error;
    scores[upper] = predicted + quantile * error;
  };
  setLimits(kLclm, kUclm, scores[kStdP]);
  if (!isWeighted) return;

  const double leverage = scores[kLeverage] = weight * share;
  scores[kStdI] = std::sqrt((leverage + 1) * variance / weight);
  setLimits(kLcl, kUcl, scores[kStdI]);
  if (IsMissing(residual)) return;
  const bool isOwnModel = leverage >= kOwnModel;  // the residual is 0 by construction
  if (isValidation) {
    scores[kStdR] = scores[kStdI];
  } else if (!(values.frequency[row] > 0)) {
    scores[kStdR] = std::sqrt((1 / weight + leverage) * variance);
  } else if (!isOwnModel) {
    scores[kStdR] = std::sqrt((1 - leverage) * variance / weight);
  }
  if (isOwnModel) return;
  const double error = std::sqrt((isValidation ? 1 + leverage : 1 - leverage) * variance / weight);
  if (error > 0) scores[kStudent] = residual / error;
  if (!isValidation) FindInfluence(model, residual, weight, leverage, variance, scores);
}

Observation RowScores::ObservationOf(std::size_t row) const {
  const RowValues& values = predictions.rows.values;
  const double weight = values.weight[row];
  return {values.response[row] / values.trials[row], values.trials[row], weight > 0 ? weight : kMissing};
}

void RowScores::ScoreLogistic(std::size_t row, Values& scores) {
  const Family& family = fitted.family;
  const Observation its = ObservationOf(row);
  const double eta = scores[kPred], mu = scores[kILink] = InverseLink(family.link, eta);
  const double square = predictions.Leverage(row);
  if (square >= 0) {
    const double error = scores[kStdP] = std::sqrt(square), quantile = zprobit(1 - alpha / 2);
    scores[kLcl] = eta - quantile * error;
    scores[kUcl] = eta + quantile * error;
    scores[kLclm] = InverseLink(family.link, scores[kLcl]);
    scores[kUclm] = InverseLink(family.link, scores[kUcl]);
    if (!IsMissing(its.weight)) scores[kLeverage] = LogisticLeverage(family, its, eta, square);
  }
  const double residual = its.response - mu;
  if (IsMissing(residual)) return;
  const double slope = DerMuDerLinp(family.link, mu, eta);
  if (slope > 0) scores[kResid] = residual / slope;
  if (IsMissing(its.weight)) return;
  scores[kDevResid] = DevianceResidual(its, mu);
  const double variance = VarianceofDist(family, mu, nullptr, &its.trials);
  if (variance > 0) scores[kPearson] = residual / std::sqrt(variance / its.weight);
  const bool isValidation = predictions.rows.values.flags[row] & row_flag::validation;
  const double leverage = scores[kLeverage];
  if (!isValidation && 1 - leverage > kNearlyAll) FindLogisticInfluence(leverage, scores);
}

void RowScores::ScoreGeneralized(std::size_t row, Values& scores) {
  const Family& family = fitted.family;
  const Observation its = ObservationOf(row);
  const double mu = InverseLink(family.link, scores[kPred]);
  const double scale = fitted.models[predictions.models[row]].likelihood.scale;
  const double mean = scores[kILink] = forOurClient ? MeanOfDist(family, mu, scale) : mu;
  const double residual = scores[kResid] = its.response - mean;
  const double variance = VarianceofDist(family, mu, &scale, &its.trials);
  if (variance > 0) scores[kPearson] = residual / std::sqrt(variance / its.weight);
}

}  // namespace zolt
