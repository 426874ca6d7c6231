// Conversion of cross-products and fits of shifted columns to the original columns of a design.
#pragma once

#include <cstdint>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// Sums of squares of the original columns and the response, about their means if there is an intercept.
std::vector<double> VariationOf(const LeastSquaresProblem& problem);

// The fit of shifted columns, and how the estimates of the original columns follow from it. If estimates are
// sums of the same few large terms, the variances of their differences can't be computed from their own
// variances, but from those of the shifted columns.
struct ShiftedFit {
  struct Term {
    std::int32_t column;
    double factor;
  };
  std::vector<std::vector<Term>> terms;  // each estimate in terms of the estimates of shifted columns
  std::vector<double> ofResponse;        // what the shifts of the response add to each estimate
  std::vector<double> matrix;            // see LinearFit; has the same shape
  bool isAlongLevels = false;            // whether columns were shifted by others than the intercept
};

// Converts the fit of shifted columns to that of the original columns. Shifted columns must not be apart. The
// response may also have been shifted by a constant, if there is an intercept.
void Unshift(LinearFit& fit, const std::vector<ColumnShift>& shifts, double responseShift = 0);

}  // namespace zolt
