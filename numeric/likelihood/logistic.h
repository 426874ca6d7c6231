// Many rows whose chance of an event follows from a linear predictor by the logit link, at the speed of
// vector registers.
#pragma once

#include <cstddef>

namespace zolt {

// Of each row the logarithm of the likelihood and its derivatives by the predictor. Events are counted out of
// `trials`.
void FindLogistic(const double* predictors, const double* events, const double* trials, std::size_t count,
                  double* values, double* slopes, double* curvatures);

}  // namespace zolt
