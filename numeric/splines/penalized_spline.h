// Penalized splines: smooth curves through noisy points. B-splines on equidistant knots with a penalty on the
// differences between adjacent coefficients, which is chosen for the best predictions.
//
// A single pass over the points suffices for any number of penalties.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// The B-splines of one degree over a range. Each is positive in degree + 1 intervals.
struct SplineBasis {
  double low = 0, high = 1;
  std::int32_t intervals = 100;
  std::int32_t degree = 2;

  static constexpr std::int32_t kHighestDegree = 15;

  std::int32_t Size() const { return intervals + degree; }
  double Spacing() const { return (high - low) / intervals; }
  double FirstKnot() const { return low - degree * Spacing(); }
  // The curve with these coefficients. It is 0 beyond the outer knots.
  double Value(std::span<const double> coefficients, double x) const;
};

// Cross-products of the splines with each other, and with the residuals of a first curve. A curve close to
// the points, such as their mean or a previous fit, avoids the loss of precision caused by large squares.
class SplineSums {
 public:
  SplineSums() = default;
  SplineSums(const SplineBasis& itsBasis, std::vector<double> itsFirst);

  // The points must be within the range. Ignores those with missing values.
  void Add(const double* x, const double* y, std::size_t count);
  std::span<double> Numbers() { return numbers; }  // to be summed up over threads and processes

  double Rows() const { return numbers[0]; }
  double Squares() const { return numbers[1]; }
  // For one spline: the product with the response, then with itself and the following ones.
  const double* Of(std::size_t spline) const { return &numbers[2 + spline * width]; }
  std::span<const double> First() const { return first; }  // coefficients of the first curve
  std::size_t Bandwidth() const { return width - 2; }

 private:
  static constexpr std::size_t kSome = 64;
  template <int kDegree>
  void AddSome(const double* x, const double* y, std::size_t count);

  SplineBasis basis;
  std::size_t width = 0;
  std::vector<double> first, numbers;
};

// Parameters of the search for the best penalty, lambda, which begins at `firstPenalty`.
struct SmoothingRules {
  std::int32_t differences = 1;  // order of the differences; 0: no smoothing
  double firstPenalty = 0.001;
  double firstStep = 0.1;
  double growth = 100;  // growth factor of the steps
  double tolerance = 0.01;
  double flatness = 1e-6;  // changes of the criterion below which the search ends
  std::int32_t mostSteps = 15;
  // The smallest penalty, relative to the largest product of a spline with itself, but at most 1. Where most
  // points are close together, they would otherwise leave the curve free to overshoot between all others.
  double leastPenalty = 0;
  // Tries penalties of all magnitudes, as the criterion of thousands of points hardly changes.
  bool triesAll = false;
};

// A fitted curve with its penalty.
struct SmoothCurve {
  double penalty = kMissing;  // lambda
  double criterion = kMissing;
  double df = kMissing;        // effective degrees of freedom
  double residual = kMissing;  // mean squared residual
  std::int32_t steps = -1;
  bool isSettled = false;
  std::vector<double> coefficients;
};

// Fits a curve with a given penalty.
SmoothCurve FitCurve(const SplineSums& sums, std::int32_t differences, double penalty);
// Fits the curve with the best penalty.
SmoothCurve FindCurve(const SplineSums& sums, const SmoothingRules& rules);

}  // namespace zolt
