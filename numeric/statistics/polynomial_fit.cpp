#include "numeric/statistics/polynomial_fit.h"

#include <algorithm>
#include <cmath>

#include "numeric/distributions/f_distribution.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"

namespace zolt {
namespace {

// Variation of a scaled variable below which it is constant except for rounding errors.
constexpr double kNoSpread = 1.110223024625157e-12;
constexpr double kNoPivot = 1.110223024625157e-11;

// Adds powers of x to the model, or drops them, by sweeping the cross-products.
class Fitter {
 public:
  explicit Fitter(const PolynomialSums& sums) : size(sums.Size()), matrix(sums.Matrix()) {
    std::fill_n(flags.begin(), size, '0');
    for (int i = 0; i < size; ++i) diagonal[Index(i)] = At(i, i);
  }

  double At(int i, int j) const { return matrix[static_cast<std::size_t>(PackedRow(i) + j)]; }
  double Residual() const { return std::max(At(size - 1, size - 1), 0.0); }
  double Coefficient(int power) const { return IsSwept(power) ? At(size - 1, power) : 0; }
  bool IsSwept(int pivot) const { return flags[Index(pivot)] == '1'; }

  void Add(int pivot) {
    const double tolerance =
        diagonal[Index(pivot)] == 0 ? kNoPivot : std::abs(diagonal[Index(pivot)]) * kNoPivot;
    Sweep(pivot, tolerance);
  }
  void Drop(int pivot) { Sweep(pivot, 0); }

 private:
  static std::size_t Index(int i) { return static_cast<std::size_t>(i); }
  void Sweep(int pivot, double tolerance) {
    double work[kHighestOrder + 2];
    qjzsweep(matrix.data(), pivot, size, flags.data(), work, tolerance);
  }

  const int size;
  std::array<double, 15> matrix;
  std::array<char, kHighestOrder + 2> flags;
  std::array<double, kHighestOrder + 2> diagonal{};
};

// Decreases the order until the highest coefficient is significant.
int SelectOrder(const OrderSelection& selection, double n, int highest,
                const std::array<double, 4>& residuals, Fitter& fit) {
  double freedom = n;
  for (int power = 0; power <= highest; ++power) freedom -= fit.IsSwept(power);
  int order = highest;
  for (int power = highest; power >= 1; --power, --order) {
    if (!fit.IsSwept(power)) continue;
    if (freedom <= 0) return power;
    const double b = fit.Coefficient(power);
    const double variance = fit.Residual() / freedom * fit.At(power, power);
    if (variance <= 0) {
      if (std::abs(b) >= kNoSpread) return power;
    } else if (zprbf(b * b / variance, 1, freedom) <= selection.probability) {
      const double before = residuals[static_cast<std::size_t>(power) - 1];
      const double gain = before > 0 ? 1 - residuals[static_cast<std::size_t>(power)] / before : 1;
      if (power == 1 || gain >= selection.leastGain) return power;
    }
    fit.Drop(power);
    ++freedom;
  }
  return order;
}

// Converts the coefficients of scaled values to those of x.
void Expand(const Fitter& fit, int order, const ValueScale& x, const ValueScale& y, PolynomialFit& result) {
  std::array<double, 4> total{}, power{1};  // the coefficients of ((x - middle) / reach) ^ i
  for (int i = 0; i <= order; ++i) {
    for (std::size_t j = 0; j < total.size(); ++j) total[j] += fit.Coefficient(i) * power[j];
    for (std::size_t j = total.size() - 1; j > 0; --j)
      power[j] = (power[j - 1] - x.middle * power[j]) / x.scale;
    power[0] = -x.middle * power[0] / x.scale;
  }
  for (std::size_t j = 0; j < total.size(); ++j) result.coefficients[j] = total[j] * y.scale;
  result.coefficients[0] += y.middle;
}

double RSquare(double total, double residual) {
  if (total < kNoSpread && residual < kNoSpread) return kMissing;
  if (total - residual < kNoSpread) return 0;
  return total < kNoPivot ? kMissing : 1 - residual / total;
}

}  // namespace

void PolynomialSums::Add(std::span<const double> x, std::span<const double> y) {
  const int size = Size();
  for (std::size_t i = 0; i < x.size(); ++i) {
    if (IsMissing(x[i]) || IsMissing(y[i])) continue;
    const double square = x[i] * x[i];
    double terms[kHighestOrder + 2] = {1, x[i], square, square * x[i]};
    terms[size - 1] = y[i];
    double* sum = sums.data();
    for (int row = 0; row < size; ++row) {
      for (int column = 0; column <= row; ++column) *sum++ += terms[row] * terms[column];
    }
  }
}

void PolynomialSums::Merge(const PolynomialSums& other) {
  for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += other.sums[i];
}

PolynomialFit FitPolynomial(const PolynomialSums& sums, const ValueScale& x, const ValueScale& y,
                            const OrderSelection* selection) {
  const int highest = sums.Order(), last = sums.Size() - 1;
  Fitter fit(sums);
  PolynomialFit result;
  const double n = result.n = fit.At(0, 0);
  if (n <= 0) return result;
  const auto deviation = [n](double squares, double sum, double scale) {
    return n > 1 ? std::sqrt(std::max(squares - sum * sum / n, 0.0) / (n - 1)) * scale : 0;
  };
  result.meanX = x.middle + fit.At(1, 0) / n * x.scale;
  result.meanY = y.middle + fit.At(last, 0) / n * y.scale;
  result.stdX = deviation(fit.At(1, 1), fit.At(1, 0), x.scale);
  result.stdY = deviation(fit.At(last, last), fit.At(last, 0), y.scale);

  std::array<double, 4> residuals{};
  for (int power = 0; power <= highest; ++power) {
    fit.Add(power);
    residuals[static_cast<std::size_t>(power)] = fit.Residual();
  }
  result.order = selection ? SelectOrder(*selection, n, highest, residuals, fit) : highest;
  result.total = residuals[0] * y.scale * y.scale;
  result.residual = fit.Residual() * y.scale * y.scale;
  result.rSquare = RSquare(residuals[0], fit.Residual());
  Expand(fit, result.order, x, y, result);
  if (result.order == 1 && result.stdX > 0 && !IsMissing(result.rSquare)) {
    result.correlation = std::copysign(std::sqrt(result.rSquare), result.coefficients[1]);
  }
  return result;
}

}  // namespace zolt
