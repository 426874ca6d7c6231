// Vectorized likelihoods of many rows for the most common distributions and links, with the same results as
// LikelihoodOf.
#pragma once

#include <cstddef>

#include "numeric/likelihood/family.h"

namespace zolt {

// The log likelihoods of many rows and their derivatives, as in RowLikelihood; one array per value.
struct RowLikelihoods {
  double *values, *slopes, *curvatures;
  double *scaleSlopes, *scaleCurvatures, *mixed;  // only for distributions with a scale
};

// Logistic regression: the log likelihood of each row and its derivatives by the predictor. `trials` are the
// numbers of trials of the events.
void FindLogistic(const double* predictors, const double* events, const double* trials, std::size_t count,
                  double* values, double* slopes, double* curvatures);

// The same for rows without weights, if the predictor is the mean of a normal distribution or the logarithm
// of the mean of a Poisson, exponential or gamma distribution. Returns false for other models.
bool FindLikelihoods(const Family& family, const double* predictors, const double* responses,
                     std::size_t count, double scale, const RowLikelihoods& found);

}  // namespace zolt
