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
  // The first of the degree + 1 splines that aren't 0 at x, and their values. Some may lie outside the range
  // and don't exist.
  std::int64_t Find(double x, double* values) const;
  double Value(std::span<const double> coefficients, double x) const;
};

// Products of the splines with each other and with the response, of all points.
class SplineSums {
 public:
  SplineSums() = default;
  // The response is added up without `itsShift`, so that it keeps its digits.
  SplineSums(const SplineBasis& basis, double itsShift);

  void Add(const SplineBasis& basis, double x, double y);
  std::span<double> Numbers() { return numbers; }  // that add up

  double Rows() const { return numbers[0]; }
  double Squares() const { return numbers[1]; }
  std::span<const double> Responses() const { return std::span(numbers).subspan(2, size); }
  double Product(std::size_t row, std::size_t column) const;  // column <= row

  double shift = 0;

 private:
  std::size_t size = 0, width = 0;  // splines, and how many of them overlap
  std::vector<double> numbers;      // rows, squares, responses, then the band below and on the diagonal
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
SmoothCurve FitCurve(const SplineBasis& basis, const SplineSums& sums, std::int32_t differences,
                     double price);
SmoothCurve FindCurve(const SplineBasis& basis, const SplineSums& sums, const SmoothingRules& rules);
// The criterion of Hurvich, Simonoff and Tsai.
double SmoothingCriterion(double rows, double residual, double freedom);

}  // namespace zolt
