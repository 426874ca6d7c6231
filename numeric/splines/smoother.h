// Smooth curves through noisy points: B-splines on equally spaced knots, whose coefficients may differ from
// their neighbours only at a price. The price is chosen so that the curve would predict best.
//
// The points are added up once. No price needs another look at them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// The splines of one degree over a range. Each is positive over degree + 1 intervals.
struct SplineBasis {
  double low = 0, high = 1;
  std::int32_t intervals = 100;
  std::int32_t degree = 2;

  static constexpr std::int32_t kHighestDegree = 15;

  std::int32_t Size() const { return intervals + degree; }
  double Spacing() const { return (high - low) / intervals; }
  double FirstKnot() const { return low - degree * Spacing(); }
  // Of the curve that has these coefficients. It ends at 0 beyond the outer knots.
  double Value(std::span<const double> coefficients, double x) const;
};

// Products of the splines with each other, and with what a first curve leaves of the response. A curve close
// to the points saves the digits that large squares would lose: that of their mean, or one that fits well.
class SplineSums {
 public:
  SplineSums() = default;
  SplineSums(const SplineBasis& itsBasis, std::vector<double> itsFirst);

  // Points within the range. Those that miss a value don't count.
  void Add(const double* x, const double* y, std::size_t count);
  std::span<double> Numbers() { return numbers; }  // that add up

  double Rows() const { return numbers[0]; }
  double Squares() const { return numbers[1]; }
  // Of one spline: the product with the response, then with itself and with those that follow it.
  const double* Of(std::size_t spline) const { return &numbers[2 + spline * width]; }
  std::span<const double> First() const { return first; }  // the coefficients of the first curve
  std::size_t Reach() const { return width - 2; }

 private:
  static constexpr std::size_t kSome = 64;
  template <int kDegree>
  void AddSome(const double* x, const double* y, std::size_t count);

  SplineBasis basis;
  std::size_t width = 0;
  std::vector<double> first, numbers;
};

struct SmoothingRules {
  std::int32_t differences = 1;  // of which order; 0: nothing is smoothed
  double firstPrice = 0.001;
  double firstStep = 0.1;
  double growth = 100;  // of the steps
  double tolerance = 0.01;
  double flatness = 1e-6;  // of a criterion that needs no more looking
  std::int32_t mostSteps = 15;
};

struct SmoothCurve {
  double price = kMissing;  // lambda
  double criterion = kMissing;
  double freedom = kMissing;   // degrees of it that the curve uses
  double residual = kMissing;  // mean of the squares
  std::int32_t steps = -1;
  bool isSettled = false;
  std::vector<double> coefficients;
};

// At a given price.
SmoothCurve FitCurve(const SplineSums& sums, std::int32_t differences, double price);
SmoothCurve FindCurve(const SplineSums& sums, const SmoothingRules& rules);

}  // namespace zolt
