/*
 * Fits a smooth curve to points from sums gathered beforehand, and searches for the price of
 * roughness with the lowest criterion. Each point goes through Add, where Find yields the few
 * splines at x, and their products enter one vector of numbers. FitCurve turns these sums and a
 * price into normal equations, sweeps them in place and reads coefficients, degrees of freedom and
 * residual from the result. FindCurve presents such fits to LowestPoint as a function of the
 * price, then fits once more at the price found. Add and FitCurve must get the same basis.
 */
#include "numeric/splines/smoother.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// The squares of the differences between neighbours, as a form of the coefficients: element (row, column).
std::vector<double> PriceOf(std::size_t size, std::size_t order) {
  std::vector<double> pattern{1}, packed(PackedPlace(size, 0));
  if (order == 0) return packed;
  // Each pass subtracts the pattern shifted by one place, backwards so that pattern[j - 1] is
  // still the old value: 1 becomes 1 -1, then 1 -2 1 for order 2.
  for (std::size_t i = 0; i < order; ++i) {
    pattern.push_back(0);
    for (std::size_t j = pattern.size() - 1; j > 0; --j) pattern[j] -= pattern[j - 1];
  }
  // With size 4 and order 2, differences begin at 0 and 1. If size <= order there are none, and
  // the form stays 0.
  for (std::size_t first = 0; first + order < size; ++first) {
    for (std::size_t i = 0; i <= order; ++i) {
      for (std::size_t j = 0; j <= i; ++j)
        packed[PackedPlace(first + i, first + j)] += pattern[i] * pattern[j];
    }
  }
  return packed;
}

struct Trial {
  double x = 0, f = 0;
};

// The lowest point of a function of one number, in a given number of steps: three points with the lowest in
// the middle, then smaller and smaller ones.
class LowestPoint {
 public:
  LowestPoint(const SmoothingRules& itsRules, std::function<double(double)> itsFunction)
      : rules(itsRules), function(std::move(itsFunction)), left(rules.mostSteps + 3) {}

  Trial Find() {
    if (Bracket() && !isFlat) Narrow();
    steps = rules.mostSteps + 3 - left;
    return b;
  }
  bool IsSettled() const { return isSettled; }
  std::int32_t Steps() const { return steps; }

 private:
  bool Try(double x, Trial& trial) {
    if (left == 0) return false;
    --left;
    trial = {x, function(x)};
    return true;
  }
  // For the points (0, 4), (1, 1), (3, 1), r is 0 and q is 6, which gives 2. If the points are on
  // a line, the least scale avoids a division by 0, and the result lands so far away that Bracket
  // rejects it.
  static double Parabola(const Trial& a, const Trial& b, const Trial& c) {
    const double r = (b.x - a.x) * (b.f - c.f), q = (b.x - c.x) * (b.f - a.f), difference = q - r;
    const double scale = std::copysign(std::max(std::abs(difference), 1e-20), difference);
    return b.x - ((b.x - c.x) * q - (b.x - a.x) * r) / (2 * scale);
  }

  // False when there are no steps left.
  bool Bracket() {
    constexpr double kGolden = 1.618033988749895;
    double step = rules.firstStep;
    if (!Try(rules.firstPrice, a)) return false;
    // Find returns b even if the steps run out at the next call, so b must already be an evaluated
    // point.
    b = a;
    if (!Try(a.x + step, b)) return false;
    step *= rules.growth;
    // From here on b is no higher than a, and the step leads downhill. With a first price of 0.001
    // this may lead to negative prices, which FindCurve treats as 0.
    if (a.f < b.f) {
      std::swap(a, b);
      step = -step;
    }
    if (!Try(b.x + step, c)) return false;
    if (c.f > b.f) return Order();
    step *= rules.growth;
    for (;;) {
      // Beyond c, or where a parabola has its lowest point.
      double next = Parabola(a, b, c);
      const double far = c.x + step;
      const double width = std::abs(b.x - c.x);
      // Not strictly between a and the farthest point allowed, or no new point: takes the full
      // step instead.
      if ((next - far) * (next - a.x) >= 0 || next == b.x || next == c.x) {
        next = far;
        step = std::copysign(rules.growth * width, step);
      } else if ((next - a.x) * (next - c.x) >= 0) {
        step = std::copysign(kGolden * width, step);
      }
      Trial u;
      if (!Try(next, u)) return false;
      // Here c.f <= b.f <= a.f, so a point between a and c that is lower than c completes the
      // bracket. Otherwise it is dropped, and a second evaluation goes beyond c.
      if ((u.x - c.x) * (u.x - a.x) < 0) {
        if (u.f < c.f) {
          if ((u.x - a.x) * (u.x - b.x) < 0) {
            c = b;
          } else {
            a = b;
          }
          b = u;
          return Order();
        }
        if (!Try(c.x + step, u)) return false;
      }
      if (u.f > c.f) {
        a = b, b = c, c = u;
        return Order();
      }
      const double least = rules.flatness * std::abs(u.x - a.x);
      isFlat = std::abs(a.f - u.f) < least && std::abs(a.f - b.f) < least && std::abs(a.f - c.f) < least;
      if (isFlat) return isSettled = true;
      a = b, b = c, c = u;
    }
  }
  bool Order() {
    if (a.x > b.x) std::swap(a, c);
    return true;
  }

  // Brent's method: b is the lowest point so far, w the second lowest and v the former w. d is the
  // latest step and e the one before it; as e begins at 0, the first step is a golden section.
  void Narrow() {
    constexpr double kGolden = 0.38196601125010515, kLeast = 1e-10;
    const double tolerance = std::max(rules.tolerance, kRootOfRounding);
    double low = std::min(a.x, c.x), high = std::max(a.x, c.x), e = 0, d = 0;
    Trial w = b, v = b;
    for (;;) {
      const double middle = (low + high) / 2, near = tolerance * std::abs(b.x) + kLeast;
      // The first condition means that both ends are within 2 * near of b. The second needs two
      // distinct points, since w begins as a copy of b and their difference would be 0.
      isSettled = std::abs(b.x - middle) <= 2 * near - (high - low) / 2 ||
                  (b.x != w.x && std::abs(b.f - w.f) < rules.flatness * std::abs(high - low));
      if (isSettled) return;
      bool isParabola = std::abs(e) > near;
      if (isParabola) {
        const double r = (b.x - w.x) * (b.f - v.f);
        double q = (b.x - v.x) * (b.f - w.f), p = (b.x - v.x) * q - (b.x - w.x) * r;
        q = 2 * (q - r);
        if (q > 0) p = -p;
        q = std::abs(q);
        const double before = std::exchange(e, d);
        // Accepts a parabola only if it stays inside the interval and moves less than half the
        // step before last, so that steps keep shrinking. If q is 0 the first comparison fails,
        // and nothing is divided by it.
        isParabola = std::abs(p) < std::abs(q * before / 2) && p > q * (low - b.x) && p < q * (high - b.x);
        if (isParabola) {
          d = p / q;
          const double u = b.x + d;
          if (u - low < 2 * near || high - u < 2 * near) d = std::copysign(near, middle - b.x);
        }
      }
      if (!isParabola) {
        // Steps into the larger part: with low 0, high 10 and b at 4, e is 6 and the next point is
        // about 6.29.
        e = b.x >= middle ? low - b.x : high - b.x;
        d = kGolden * e;
      }
      Trial u;
      if (!Try(std::abs(d) >= near ? b.x + d : b.x + std::copysign(near, d), u)) {
        isSettled = true;  // as far as was asked for
        return;
      }
      // A point as low as b replaces it, and the old b becomes an end of the interval. Otherwise
      // the new point becomes the end, and may still serve as w or v for the next parabola.
      if (u.f <= b.f) {
        (u.x < b.x ? high : low) = b.x;
        v = w, w = b, b = u;
        continue;
      }
      (u.x < b.x ? low : high) = u.x;
      if (u.f <= w.f || w.x == b.x) {
        v = w, w = u;
      } else if (u.f <= v.f || v.x == b.x || v.x == w.x) {
        v = u;
      }
    }
  }

  const SmoothingRules& rules;
  const std::function<double(double)> function;
  std::int32_t left, steps = 0;
  bool isFlat = false, isSettled = false;
  Trial a, b, c;
};

}  // namespace

// Fills values with the degree + 1 splines that aren't 0 at x and returns the index of the first,
// which may be negative or reach beyond the last spline. Callers must skip such indexes.
std::int64_t SplineBasis::Find(double x, double* values) const {
  const double place = (x - FirstKnot()) / Spacing();
  const double interval = std::floor(place), t = place - interval;
  // Written so that NaN fails too, before the conversion to an integer. The index returned makes
  // all degree + 1 splines negative, so callers skip them.
  if (!(std::abs(interval) < 1e9)) {
    std::fill_n(values, degree + 1, 0.0);
    return -degree - 1;
  }
  values[0] = 1;
  // Raises the degree by one per pass, in place; before keeps the value just overwritten. For t =
  // 0.5 the values go from 1 to 0.5 0.5 to 0.125 0.75 0.125, which again sum up to 1.
  for (std::int32_t d = 1; d <= degree; ++d) {
    double before = 0;
    for (std::int32_t i = 0; i < d; ++i) {
      const double old = values[i];
      values[i] = (before * (t + d - i) + old * (i + 1 - t)) / d;
      before = old;
    }
    values[d] = before * t / d;
  }
  // The first knot is degree intervals below low, so x = low gives spline 0.
  return static_cast<std::int64_t>(interval) - degree;
}

double SplineBasis::Value(std::span<const double> coefficients, double x) const {
  double values[kHighestDegree + 1], sum = 0;
  const std::int64_t first = Find(x, values);
  for (std::int32_t i = 0; i <= degree; ++i) {
    const std::int64_t spline = first + i;
    if (spline >= 0 && spline < Size()) sum += values[i] * coefficients[static_cast<std::size_t>(spline)];
  }
  return sum;
}

// The numbers are the rows, the sum of squares, one response product per spline, then a band of
// width elements per spline. With 102 splines of degree 2 that makes 2 + 102 + 306 = 410.
SplineSums::SplineSums(const SplineBasis& basis, double itsShift)
    : shift(itsShift),
      size(static_cast<std::size_t>(basis.Size())),
      width(static_cast<std::size_t>(basis.degree) + 1),
      numbers(2 + size + size * width) {}

void SplineSums::Add(const SplineBasis& basis, double x, double y) {
  double values[SplineBasis::kHighestDegree + 1];
  const std::int64_t first = basis.Find(x, values);
  y -= shift;
  ++numbers[0];
  numbers[1] += y * y;
  for (std::size_t i = 0; i < width; ++i) {
    const std::int64_t spline = first + static_cast<std::int64_t>(i);
    if (spline < 0 || std::cmp_greater_equal(spline, size)) continue;
    numbers[2 + static_cast<std::size_t>(spline)] += values[i] * y;
    double* const band = &numbers[2 + size + static_cast<std::size_t>(spline) * width];
    // Element back is the product with the spline that many places before, so only the lower half
    // is kept.
    for (std::size_t back = 0; back <= i; ++back) band[back] += values[i] * values[i - back];
  }
}

// Needs row >= column: otherwise the unsigned difference wraps around and the result is 0.
double SplineSums::Product(std::size_t row, std::size_t column) const {
  return row - column < width ? numbers[2 + size + row * width + row - column] : 0;
}

// Lower is better. 100 rows, a residual of 1 and 8 degrees of freedom give 0 + 1 + 18 / 90 = 1.2.
// The early return keeps a residual of 0 away from the logarithm.
double SmoothingCriterion(double rows, double residual, double freedom) {
  constexpr double kExact = 1.232595164407832e-32, kOfNoError = -91.84200142419276, kTooFree = 1e6;
  if (residual <= kExact) return kOfNoError;
  const double rest = rows - 2 - freedom;
  return rest > 0 ? std::log(residual) + 1 + 2 * (freedom + 1) / rest : kTooFree;
}

SmoothCurve FitCurve(const SplineBasis& basis, const SplineSums& sums, std::int32_t differences,
                     double price) {
  const auto size = static_cast<std::size_t>(basis.Size());
  const std::vector<double> penalty = PriceOf(size, static_cast<std::size_t>(differences));
  // The lower triangle of the splines' products, plus one last row for the response.
  std::vector<double> matrix(PackedPlace(size + 1, 0));
  for (std::size_t row = 0; row < size; ++row) {
    for (std::size_t column = 0; column <= row; ++column) {
      const std::size_t place = PackedPlace(row, column);
      matrix[place] = sums.Product(row, column) + price * penalty[place];
    }
    matrix[PackedPlace(size, row)] = sums.Responses()[row];
  }
  matrix.back() = sums.Squares();
  SweepParms parms{.n = static_cast<std::int32_t>(size) + 1, .threads = 1, .matrix = matrix.data()};
  SweepObject sweep(parms);
  // Leaves out the response row. Afterwards the matrix holds the inverse among the swept splines,
  // and the coefficients in the last row.
  sweep.Sweep(0, static_cast<std::int32_t>(size));

  // Splines that the points can't tell from others take no part.
  SmoothCurve curve{.price = price, .coefficients = std::vector<double>(size)};
  const auto isIn = [&](std::size_t i) { return sweep.Flags()[i] == '1'; };
  const auto inverse = [&](std::size_t row, std::size_t column) {
    return isIn(row) && isIn(column) ? matrix[PackedPlace(row, column)] : 0;
  };
  double freedom = 0, products = 0;
  for (std::size_t i = 0; i < size; ++i) {
    // A spline that was left out keeps 0 here, and so ends at the shift.
    if (isIn(i)) curve.coefficients[i] = matrix[PackedPlace(size, i)];
  }
  // Products are 0 farther than degree from the diagonal, so the sums below need only this band.
  // Elements off the diagonal count twice, for both halves.
  const auto reach = static_cast<std::size_t>(basis.degree);
  for (std::size_t row = 0; row < size; ++row) {
    for (std::size_t column = row > reach ? row - reach : 0; column <= row; ++column) {
      const double times = (row == column ? 1 : 2) * sums.Product(row, column);
      freedom += times * inverse(row, column);
      products += times * curve.coefficients[row] * curve.coefficients[column];
    }
    products -= 2 * curve.coefficients[row] * sums.Responses()[row];
  }
  curve.freedom = freedom;
  // What rounding leaves of the squares says nothing.
  constexpr double kLeast = 1e-15;
  // Computed from the sums, since the last element of the swept matrix would include the price
  // paid for roughness.
  const double squares = sums.Squares() + products;
  // This also turns slightly negative squares into 0, and avoids dividing by 0 rows.
  curve.residual = squares > kLeast * sums.Squares() ? squares / sums.Rows() : 0;
  curve.criterion = SmoothingCriterion(sums.Rows(), curve.residual, freedom);
  // The splines add up to 1 everywhere, so a shift of the response is one of the coefficients.
  for (double& coefficient : curve.coefficients) coefficient += sums.shift;
  return curve;
}

SmoothCurve FindCurve(const SplineBasis& basis, const SplineSums& sums, const SmoothingRules& rules) {
  LowestPoint search(rules, [&](double price) {
    return FitCurve(basis, sums, rules.differences, std::max(price, 0.0)).criterion;
  });
  const double price = std::max(search.Find().x, 0.0);
  // The search keeps only the criterion of each price, so the curve is fitted again. Steps doesn't
  // count this fit.
  SmoothCurve curve = FitCurve(basis, sums, rules.differences, price);
  curve.steps = search.Steps();
  curve.isSettled = search.IsSettled();
  return curve;
}

}  // namespace zolt
