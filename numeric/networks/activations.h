// What nodes make of what comes to them, and how far outputs are from their targets: for many rows at once.
#pragma once

#include <cstddef>

#include "numeric/networks/network.h"

namespace zolt {

// e to the power of each x, which counts as -708.4 or 704.8 beyond these: no result is infinite, nor is the
// sum of a hundred of them.
inline constexpr double kLeastExponent = -708.3964185, kMostExponent = 704.782712893384;
void ExpMany(double* x, std::size_t count);

// Puts the values of a layer in the place of what has come to its nodes, which stand `stride` apart. Those of
// a softmax layer add up to 1.
void Activate(Activation activation, double* layer, std::size_t nodes, std::size_t stride, std::size_t rows);

// Turns derivatives by the values of a layer into those by what came to its nodes. `cosines` are those of a
// layer of sines.
void MultiplyBySlopes(Activation activation, const double* layer, const double* cosines, double* deltas,
                      std::size_t nodes, std::size_t stride, std::size_t rows);

enum class ErrorFunction : std::int32_t { Gamma = 1, Normal, Poisson, Deviance, SameDeviance };

// The errors of one output, weighted and summed up. Unless it is null, `deltas` gets their derivatives. Only
// the normal error knows other targets than 0 and 1.
double SumErrors(ErrorFunction error, const double* targets, const double* values, const double* weights,
                 double* deltas, std::size_t rows);

}  // namespace zolt
