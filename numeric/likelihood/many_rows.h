// Likelihoods of many rows at the speed of vector registers, for the distributions and links that are used
// most. What they find is what LikelihoodOf finds.
#pragma once

#include <cstddef>

#include "numeric/likelihood/family.h"

namespace zolt {

// Column by column.
struct RowLikelihoods {
  double *values, *slopes, *curvatures;
  double *scaleSlopes, *scaleCurvatures, *mixed;  // only with a scale
};

// Of each row the logarithm of the likelihood and its derivatives by the predictor. Events are counted out of
// `trials`.
void FindLogistic(const double* predictors, const double* events, const double* trials, std::size_t count,
                  double* values, double* slopes, double* curvatures);

// The same for rows without weights, where the predictor is the mean of a normal distribution or the
// logarithm of the mean of a Poisson, an exponential or a gamma distribution. False for others.
bool FindLikelihoods(const Family& family, const double* predictors, const double* responses,
                     std::size_t count, double scale, const RowLikelihoods& found);

}  // namespace zolt
