// Columns of a design that were shifted before they were multiplied: what their products and their fit say of
// the columns themselves.
#pragma once

#include <cstdint>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// Sums of squares of the columns themselves and of the response, about their means beside an intercept.
std::vector<double> VariationOf(const LeastSquaresProblem& problem);

// Variances of estimates that are sums of the same few large terms hide what differences between them have.
// Those of the shifted columns don't.
struct ShiftedFit {
  struct Term {
    std::int32_t column;
    double factor;
  };
  std::vector<std::vector<Term>> terms;  // of each estimate, by the estimates of shifted columns
  std::vector<double> matrix;            // as LinearFit has it, in the same shape
};

// Turns the fit of columns that were shifted into that of the columns themselves. Shifted ones may not be
// apart.
void Unshift(LinearFit& fit, const std::vector<ColumnShift>& shifts);

}  // namespace zolt
