// Distributions of responses in generalized linear models: how far they vary about their mean, how likely
// they are, and from where a fit may start.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "numeric/likelihood/links.h"

namespace zolt {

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
  double tDF = 3;  // of kT

  static Link::Kind UsualLink(Kind kind);
  // Whether responses are events: one, or some out of trials.
  bool HasEvents() const { return kind == kBinary || kind == kBinomial; }
  bool IsLogistic() const { return HasEvents() && link.kind == Link::kLogit; }
  // Whether the link leads to the mean of responses, not to another parameter.
  bool PredictsMean() const { return kind != kWeibull && kind != kFoldedNormal; }
  // Whether any predictor is a chance. The likelihood is concave then, and has a largest value unless columns
  // tell some events for certain.
  bool HasChances() const;
  // Whether it has a parameter of its own beside the mean: a shape for gamma, the inverse shape for Weibull,
  // a precision for beta, squared scales for normal and t.
  bool HasScale() const;
  // Whether that depends on the units of the response, so that any number may be usual.
  bool HasScaleInUnits() const;
};

// Of one row. A weight divides the variance of its response.
struct Observation {
  double response;
  double trials = 1;
  double weight = 1;
  double offset = 0;
};

// The mean of a response by the parameter to which the link leads.
double MeanOfDist(const Family& family, double mu, double scale);
// The variance of a response, which has `trials` where that is not null. Missing where there is none.
double VarianceofDist(const Family& family, double mu, const double* scale, const double* trials);

// The logarithm of the likelihood of a row without what depends on no parameter, and its derivatives.
struct RowLikelihood {
  double value;                                          // missing when the parameters can't be right
  double slope, curvature;                               // by the linear predictor
  double scaleSlope = 0, scaleCurvature = 0, mixed = 0;  // by the scale, and by both
};
RowLikelihood LikelihoodOf(const Family& family, const Observation& row, double eta, double scale);
// What it lacks.
double LikelihoodConstant(const Family& family, const Observation& row);

// A response on the scale of the linear predictor, and its weight there: least squares of these are a good
// start. False for a row that has none.
struct WorkingResponse {
  double response, weight;
};
bool GetPseudoData(const Family& family, const Observation& row, WorkingResponse& working);
// Of such a fit, by its error sum of squares, the number of rows, their mean response and their weights.
double DetermineScale(const Family& family, double errorSS, double observations, double meanResponse);

// Fails for a response that no such distribution has.
Status CheckResponseValue(Family::Kind kind, double response);

}  // namespace zolt
