// Response distributions of generalized linear models: variances, likelihoods and initial values.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "numeric/likelihood/links.h"

namespace zolt {

// A distribution with its link function.
struct Family {
  enum Kind : std::int32_t {
    kNone,  // least squares
    kNormal,
    kPoisson,
    kBinomial,  // events out of trials
    kBinary,
    kGamma,
    kInverseGaussian,
    kNegativeBinomial,
    kGeometric,
    kExponential,
    kBeta,
    kGeneralizedPoisson,
    kBetaBinomial,
    kT,
    kWeibull,
    kFoldedNormal
  };

  Kind kind = kNone;
  Link link{};
  double tDF = 3;  // for kT

  static Link::Kind UsualLink(Kind kind);
  // Whether responses are events: a single one, or a number out of trials.
  bool HasEvents() const { return kind == kBinary || kind == kBinomial; }
  bool IsLogistic() const { return HasEvents() && link.kind == Link::kLogit; }
  // Whether the link function applies to the mean of responses instead of another parameter.
  bool PredictsMean() const { return kind != kWeibull && kind != kFoldedNormal; }
  // Whether the inverse link is a probability for any predictor. Then the likelihood is concave and has a
  // maximum unless the data are separated.
  bool PredictsProbability() const;
  // Whether there is a parameter besides the mean: a shape for gamma, the inverse shape for Weibull, a
  // precision for beta, squared scales for normal and t.
  bool HasScale() const;
  // Whether this parameter depends on the units of the response, so that it may have any magnitude.
  bool HasScaleInUnits() const;
  // Whether responses vary less if this parameter is larger.
  bool HasPrecision() const { return kind == kGamma || kind == kBeta || kind == kBetaBinomial; }
};

// Data of one row. The variance of the response is divided by the weight.
struct Observation {
  double response;
  double trials = 1;
  double weight = 1;
  double offset = 0;
};

// The mean of a response as a function of the parameter to which the link function applies.
double MeanOfDist(const Family& family, double mu, double scale);
// The variance of a response, given the number of `trials` unless null. Missing if undefined.
double VarianceofDist(const Family& family, double mu, const double* scale, const double* trials);

// The log likelihood of a row, without terms that depend on no parameter, and its derivatives.
struct RowLikelihood {
  double value;                                          // missing for invalid parameters
  double slope, curvature;                               // by the linear predictor
  double scaleSlope = 0, scaleCurvature = 0, mixed = 0;  // by the scale, and by both
};
// `isPreliminary` leads near the maximum where Newton's method wouldn't find it. The t distribution then has
// the second derivatives for constant weights, so that Newton's method takes the steps of reweighted least
// squares. Counts and events without a scale get a maximum within the limits of the mean, the nearer the
// smaller `scale` is.
RowLikelihood LikelihoodOf(const Family& family, const Observation& row, double eta, double scale,
                           bool isPreliminary = false);
// The terms that LikelihoodOf omits.
double LikelihoodConstant(const Family& family, const Observation& row);

// A transformed response on the scale of the linear predictor with its weight; their least-squares fit
// provides initial values. Returns false if a row has none.
struct WorkingResponse {
  double response, weight;
};
bool GetPseudoData(const Family& family, const Observation& row, WorkingResponse& working);
// The initial scale, given the error sum of squares of this fit, the number of rows, their mean response and
// their weights.
double DetermineScale(const Family& family, double errorSS, double observations, double meanResponse);

// Fails for a response outside the range of the distribution.
Status CheckResponseValue(Family::Kind kind, double response);

}  // namespace zolt
