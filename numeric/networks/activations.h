// Activation and error functions of neural networks, vectorized over many rows.
#pragma once

#include <cstddef>

#include "numeric/networks/network.h"

namespace zolt {

// Exponential function with arguments limited to this range, so that neither a result nor the sum of a
// hundred of them is infinite.
inline constexpr double kLeastExponent = -708.3964185, kMostExponent = 704.782712893384;
void ExpMany(double* x, std::size_t count);

// Applies the activation function to the inputs of a layer's nodes, in place. Nodes are `stride` apart. The
// results of a softmax layer sum up to 1.
void Activate(Activation activation, double* layer, std::size_t nodes, std::size_t stride, std::size_t rows);

// Converts derivatives by the outputs of a layer to those by its inputs. `cosines` is needed for sine
// activations.
void MultiplyBySlopes(Activation activation, const double* layer, const double* cosines, double* deltas,
                      std::size_t nodes, std::size_t stride, std::size_t rows);

// The error of an output that training minimizes. The numeric codes are used by clients; the last two are the
// same function.
enum class ErrorFunction : std::int32_t { Gamma = 1, Normal, Poisson, Deviance, SameDeviance };

// The weighted sum of the errors of an output. Stores their derivatives in `deltas` unless it is null. Only
// the normal error supports targets other than 0 and 1.
double SumErrors(ErrorFunction error, const double* targets, const double* values, const double* weights,
                 double* deltas, std::size_t rows);

}  // namespace zolt
