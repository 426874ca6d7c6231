#include "numeric/splines/penalized_spline.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "host/api/interruption.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// A symmetric band matrix. Each row contains its elements from the diagonal on. There are additional zero
// rows after the last one, so that loops needn't check for the end.
struct Band {
  Band(std::size_t itsSize, std::size_t itsBandwidth)
      : size(itsSize), bandwidth(itsBandwidth), elements((size + bandwidth) * (bandwidth + 1)) {}

  double* operator[](std::size_t row) { return &elements[row * (bandwidth + 1)]; }
  const double* operator[](std::size_t row) const { return &elements[row * (bandwidth + 1)]; }
  double At(std::size_t i, std::size_t j) const { return (*this)[std::min(i, j)][i < j ? j - i : i - j]; }

  std::size_t size, bandwidth;
  std::vector<double> elements;
};

// The factorization L D L' of a positive definite band matrix. Zero rows are ignored; their solution is 0.
class BandFactor {
 public:
  explicit BandFactor(Band matrix) : l(std::move(matrix)), inverseD(l.size) {
    for (std::size_t i = 0; i < l.size; ++i) {
      if (l[i][0] > 0) {
        Eliminate(i);
      } else {
        std::fill_n(l[i], l.bandwidth + 1, 0.0);
        for (std::size_t back = 1; back <= std::min(i, l.bandwidth); ++back) l[i - back][back] = 0;
      }
    }
  }

  std::vector<double> Solve(std::vector<double> b) const {
    b.resize(l.size + l.bandwidth);
    for (std::size_t i = 0; i < l.size; ++i) {
      for (std::size_t k = 1; k <= l.bandwidth; ++k) b[i + k] -= l[i][k] * b[i];
    }
    for (std::size_t i = l.size; i-- > 0;) {
      b[i] *= inverseD[i];
      for (std::size_t k = 1; k <= l.bandwidth; ++k) b[i] -= l[i][k] * b[i + k];
    }
    b.resize(l.size);
    return b;
  }

  // Only the elements within the band.
  Band Inverse() const {
    Band inverse(l.size, l.bandwidth);
    for (std::size_t i = l.size; i-- > 0;) {
      double* const row = inverse[i];
      for (std::size_t k = l.bandwidth + 1; k-- > 0;) {
        if (k == 0) row[0] = inverseD[i];
        for (std::size_t m = 1; m <= l.bandwidth; ++m) row[k] -= l[i][m] * inverse.At(i + m, i + k);
      }
    }
    return inverse;
  }

 private:
  void Eliminate(std::size_t i) {
    double* const row = l[i];
    inverseD[i] = 1 / row[0];
    for (std::size_t k = 1; k <= l.bandwidth; ++k) {
      const double factor = row[k] * inverseD[i];
      for (std::size_t m = k; m <= l.bandwidth; ++m) l[i + k][m - k] -= factor * row[m];
    }
    for (std::size_t k = 1; k <= l.bandwidth; ++k) row[k] *= inverseD[i];
  }

  Band l;
  std::vector<double> inverseD;  // elements of the inverse of D
};

constexpr double kTooFree = 1e6;  // criterion of curves with nearly as many degrees of freedom as points

// The corrected Akaike criterion of Hurvich, Simonoff and Tsai. Missing if the sum of squares of the response
// is 0.
double Criterion(double rows, double residual, double df) {
  constexpr double kExact = 1.232595164407832e-32, kOfNoError = -91.84200142419276, kNothing = 0.01;
  const double rest = rows - 2 - df;
  if (!std::isfinite(residual)) return kMissing;
  // Otherwise the best curve would interpolate all points. Makes smoother ones better.
  if (rest < kNothing) return kTooFree * (1 + kNothing - rest);
  if (residual <= kExact) return kOfNoError;
  return std::log(residual) + 1 + 2 * (df + 1) / rest;
}

// A point at which the function was evaluated.
struct Trial {
  double x = 0, f = 0;
};

bool IsBetween(double x, double a, double b) { return (x - a) * (x - b) < 0; }

// Minimizes a function of one variable in a limited number of steps: first brackets the minimum by three
// points, then narrows the interval.
class BracketingSearch {
 public:
  BracketingSearch(const SmoothingRules& itsRules, std::function<double(double)> itsFunction)
      : rules(itsRules), function(std::move(itsFunction)), left(rules.mostSteps + 2) {}

  Trial Find() {
    isSettled = Bracket();
    if (isSettled && !isFlat) Narrow();
    return b;
  }
  bool IsSettled() const { return isSettled; }
  // As expected by clients: includes the begin and the end of the second phase.
  std::int32_t Steps() const { return rules.mostSteps + 2 - left + (isFlat ? 0 : isSettled ? 2 : 1); }

 private:
  bool Try(double x, Trial& trial) {
    if (left == 0) return false;
    CheckInterruption();
    --left;
    trial = {x, function(x)};
    return true;
  }

  // The minimum of the parabola through the three points.
  double Parabola() const {
    const double r = (b.x - a.x) * (b.f - c.f), q = (b.x - c.x) * (b.f - a.f), difference = q - r;
    const double scale = std::copysign(std::max(std::abs(difference), 1e-20), difference);
    return b.x - ((b.x - c.x) * q - (b.x - a.x) * r) / (2 * scale);
  }

  // Returns false if there are no steps left.
  bool Bracket() {
    double step = rules.firstStep;
    if (!Try(rules.firstPenalty, a) || !Try(a.x + step, b)) return false;
    step *= rules.growth;
    if (a.f < b.f) {
      std::swap(a, b);
      step = -step;
    }
    if (!Try(b.x + step, c)) return false;
    step *= rules.growth;
    while (c.f <= b.f) {
      Trial next;
      const double lowest = Parabola();
      if (IsBetween(lowest, a.x, c.x) && lowest != b.x) {
        if (!Try(lowest, next)) return false;
        if (next.f < c.f) {
          (IsBetween(lowest, a.x, b.x) ? c : a) = b;
          b = next;
          return true;
        }
      }
      if (!Try(c.x + step, next)) return false;
      step = std::copysign(rules.growth * std::abs(next.x - c.x), step);
      const double most = std::max({std::abs(a.f - next.f), std::abs(a.f - b.f), std::abs(a.f - c.f)});
      isFlat = next.f <= c.f && rules.flatness * std::abs(next.x - a.x) > most;
      if (isFlat) return true;
      a = b, b = c, c = next;
    }
    return true;
  }

  void Narrow() {
    constexpr double kGolden = 0.38196601125010515, kLeast = 1e-10;
    const double tolerance = std::max(rules.tolerance, kRootOfRounding);
    double low = std::min(a.x, c.x), high = std::max(a.x, c.x), e = 0, d = 0;
    Trial w = b, v = b;
    for (;;) {
      const double middle = (low + high) / 2, near = tolerance * std::abs(b.x) + kLeast;
      if (std::abs(b.x - middle) <= 2 * near - (high - low) / 2) return;
      if (b.x != w.x && std::abs(b.f - w.f) < rules.flatness * std::abs(high - low)) return;
      bool isParabola = std::abs(e) > near;
      if (isParabola) {
        const double r = (b.x - w.x) * (b.f - v.f);
        double q = (b.x - v.x) * (b.f - w.f), p = (b.x - v.x) * q - (b.x - w.x) * r;
        q = 2 * (q - r);
        if (q > 0) p = -p;
        q = std::abs(q);
        const double before = std::exchange(e, d);
        isParabola = std::abs(p) < std::abs(q * before / 2) && p > q * (low - b.x) && p < q * (high - b.x);
        if (isParabola) {
          d = p / q;
          const double u = b.x + d;
          if (u - low < 2 * near || high - u < 2 * near) d = std::copysign(near, middle - b.x);
        }
      }
      if (!isParabola) {
        e = b.x >= middle ? low - b.x : high - b.x;
        d = kGolden * e;
      }
      Trial u;
      if (!Try(std::abs(d) >= near ? b.x + d : b.x + std::copysign(near, d), u)) return;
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
  std::int32_t left;
  bool isFlat = false, isSettled = false;
  Trial a, b, c;
};

// The degree + 1 splines that aren't 0 in an interval, at the relative position t from 0 to 1.
inline void FindValues(std::int32_t degree, double t, double* values) {
  values[0] = 1;
  for (std::int32_t d = 1; d <= degree; ++d) {
    const double share = 1.0 / d;
    double before = 0;
    for (std::int32_t i = 0; i < d; ++i) {
      const double old = values[i];
      values[i] = (before * (t + d - i) + old * (i + 1 - t)) * share;
      before = old;
    }
    values[d] = before * t * share;
  }
}

}  // namespace

double SplineBasis::Value(std::span<const double> coefficients, double x) const {
  const double place = (x - FirstKnot()) / Spacing(), interval = std::floor(place);
  if (!(interval >= 0 && interval < Size() + degree)) return 0;
  double values[kHighestDegree + 1], sum = 0;
  FindValues(degree, place - interval, values);
  for (std::int32_t i = 0; i <= degree; ++i) {
    const std::int32_t spline = static_cast<std::int32_t>(interval) - degree + i;
    if (spline >= 0 && spline < Size()) sum += values[i] * coefficients[static_cast<std::size_t>(spline)];
  }
  return sum;
}

SplineSums::SplineSums(const SplineBasis& itsBasis, std::vector<double> itsFirst)
    : basis(itsBasis),
      width(static_cast<std::size_t>(basis.degree) + 2),
      first(std::move(itsFirst)),
      numbers(2 + first.size() * width) {}

// Processes several points at a time: reading spline values immediately after writing them would stall the
// processor.
template <int kDegree>
void SplineSums::AddSome(const double* x, const double* y, std::size_t count) {
  const int degree = kDegree > 0 ? kDegree : basis.degree;
  const double scale = 1 / basis.Spacing();
  double values[kSome][(kDegree > 0 ? kDegree : SplineBasis::kHighestDegree) + 1];
  std::int32_t intervals[kSome];
  for (std::size_t point = 0; point < count; ++point) {
    const double place = IsMissing(x[point]) ? 0 : (x[point] - basis.low) * scale;
    intervals[point] = std::min(static_cast<std::int32_t>(place), basis.intervals - 1);
    FindValues(degree, place - intervals[point], values[point]);
  }
  for (std::size_t point = 0; point < count; ++point) {
    if (IsMissing(x[point]) || IsMissing(y[point])) continue;
    const double* const value = values[point];
    const auto interval = static_cast<std::size_t>(intervals[point]);
    const double* const curve = &first[interval];
    double rest = y[point] - curve[0];  // the splines sum up to 1
    for (int i = 1; i <= degree; ++i) rest -= value[i] * (curve[i] - curve[0]);
    ++numbers[0];
    numbers[1] += rest * rest;
    double* sums = &numbers[2 + interval * (static_cast<std::size_t>(degree) + 2)];
    for (int i = 0; i <= degree; ++i, sums += degree + 2) {
      sums[0] += value[i] * rest;
      for (int k = i; k <= degree; ++k) sums[1 + k - i] += value[i] * value[k];
    }
  }
}

void SplineSums::Add(const double* x, const double* y, std::size_t count) {
  for (std::size_t some; count > 0; x += some, y += some, count -= some) {
    some = std::min(count, kSome);
    switch (basis.degree) {
      case 1: AddSome<1>(x, y, some); break;
      case 2: AddSome<2>(x, y, some); break;
      case 3: AddSome<3>(x, y, some); break;
      default: AddSome<0>(x, y, some);
    }
  }
}

namespace {

// The normal equations for the difference between the best curve and the first one, to which the sums refer.
struct Equations {
  Band matrix;
  std::vector<double> response;

  explicit Equations(const SplineSums& sums)
      : matrix(sums.First().size(), sums.Bandwidth()), response(matrix.size) {
    for (std::size_t i = 0; i < matrix.size; ++i) {
      response[i] = sums.Of(i)[0];
      std::copy_n(sums.Of(i) + 1, matrix.bandwidth + 1, matrix[i]);
    }
  }
  void AddPenalty(std::span<const double> first, std::int32_t differences, double penalty);
};

// Adds the penalty on squared differences between adjacent coefficients: 1 -1, 1 -2 1, ...
void Equations::AddPenalty(std::span<const double> first, std::int32_t differences, double penalty) {
  std::vector<double> pattern{1};
  for (std::int32_t i = 0; i < differences; ++i) {
    pattern.push_back(0);
    for (std::size_t k = pattern.size() - 1; k > 0; --k) pattern[k] -= pattern[k - 1];
  }
  const std::size_t wide = pattern.size();
  for (std::size_t begin = 0; differences > 0 && begin + wide <= matrix.size; ++begin) {
    double difference = 0;
    for (std::size_t i = 0; i < wide; ++i) difference += pattern[i] * first[begin + i];
    for (std::size_t i = 0; i < wide; ++i) {
      response[begin + i] -= penalty * pattern[i] * difference;
      for (std::size_t k = i; k < wide; ++k) matrix[begin + i][k - i] += penalty * pattern[i] * pattern[k];
    }
  }
}

// The largest product of a spline with itself, which grows with the number of points near it.
double LargestProduct(const SplineSums& sums) {
  double most = 0;
  for (std::size_t i = 0; i < sums.First().size(); ++i) most = std::max(most, sums.Of(i)[1]);
  return most;
}

}  // namespace

SmoothCurve FitCurve(const SplineSums& sums, std::int32_t differences, double penalty) {
  const std::span<const double> first = sums.First();
  const std::size_t size = first.size(), bandwidth = sums.Bandwidth();
  // If the points don't determine a coefficient, its neighbours must do so, not rounding errors: between
  // points, the difference to the first curve changes evenly. A large penalty must not hide the points by
  // rounding errors, either.
  constexpr double kHardly = 1e-11, kMost = 1e10;
  const double most = LargestProduct(sums);
  Equations equations(sums);
  equations.AddPenalty(first, differences, std::min(penalty, kMost * most));
  for (std::size_t i = 0; i < size; ++i) {
    double* const own = equations.matrix[i];
    own[0] += 10 * kRounding * own[0];
    if (i + 1 == size) continue;
    own[0] += kHardly * most;
    own[1] -= kHardly * most;
    equations.matrix[i + 1][0] += kHardly * most;
  }
  const BandFactor factor(std::move(equations.matrix));
  const Band inverse = factor.Inverse();
  std::vector<double> change = factor.Solve(std::move(equations.response));
  change.resize(size + bandwidth);
  double df = 0, squares = sums.Squares();
  for (std::size_t i = 0; i < size; ++i) {
    const double* const products = sums.Of(i) + 1;
    squares += change[i] * (change[i] * products[0] - 2 * products[-1]);
    df += products[0] * inverse[i][0];
    for (std::size_t k = 1; k <= bandwidth; ++k) {
      squares += 2 * change[i] * change[i + k] * products[k];
      df += 2 * products[k] * inverse[i][k];
    }
  }
  SmoothCurve curve{.penalty = penalty, .df = df, .coefficients = {first.begin(), first.end()}};
  for (std::size_t i = 0; i < size; ++i) curve.coefficients[i] += change[i];
  curve.residual = std::max(squares, 0.0) / sums.Rows();
  curve.criterion = Criterion(sums.Rows(), curve.residual, df);
  return curve;
}

namespace {

// Returns the best penalty of any magnitude if it is clearly better than `found`. Differences of the
// criterion shrink with the number of rows, so that a search may end where it only seems flat.
Trial BestOfAll(const std::function<double(double)>& criterion, Trial found, double largest, double rows) {
  constexpr double kLeast = 1e-4, kMost = 1e10, kClear = 1, kHardly = 0.01, kRounding = 1e-6, kClose = 1.01;
  Trial best = found;
  const auto attempt = [&](double x, double leastGain) {
    CheckInterruption();
    if (const double f = criterion(x); rows * (best.f - f) > leastGain) best = {x, f};
  };
  // The largest penalties of a nearly straight line differ by rounding errors only.
  double factor = 10;
  for (double x = kLeast * largest; x < kMost * largest; x *= factor) attempt(x, kHardly);
  if (!(rows * (found.f - best.f) > kClear)) return found;
  while (factor > kClose) {
    factor = std::sqrt(factor);
    const double middle = best.x;
    attempt(middle * factor, kRounding);
    attempt(middle / factor, kRounding);
  }
  return best;
}

}  // namespace

SmoothCurve FindCurve(const SplineSums& sums, const SmoothingRules& rules) {
  const double largest = LargestProduct(sums), least = std::min(rules.leastPenalty * largest, 1.0);
  const auto fit = [&](double more) {
    return FitCurve(sums, rules.differences, least + std::max(more, 0.0));
  };
  const auto criterion = [&](double more) { return fit(more).criterion; };
  BracketingSearch search(rules, criterion);
  Trial best = search.Find();
  if (rules.triesAll) best = BestOfAll(criterion, best, largest, sums.Rows());
  SmoothCurve curve = fit(best.x);
  curve.steps = search.Steps();
  curve.isSettled = search.IsSettled() && curve.criterion < kTooFree;  // false if the criterion is missing
  return curve;
}

}  // namespace zolt
