// As a function of zeta, the density is that of a normal distribution times zeta / u(zeta), where u = x /
// mean - 1 solves u u' = zeta (1 + u) (1 - p - p u). The series of this factor is integrated term by term. It
// converges far beyond the tails that doubles can distinguish from 0.
#include "numeric/distributions/large_shape.h"

#include <cmath>

#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

constexpr int kTerms = 30;

// The coefficients of zeta / u(zeta), computed one by one.
class Factor {
 public:
  explicit Factor(double mean) : p(mean), q(1 - mean) {
    u[0] = square[0] = square[1] = 0;
    u[1] = std::sqrt(q);
    square[2] = q;
    factor[0] = 1 / u[1];
  }

  double Next() {
    const int n = count++;
    if (n == 0) return factor[0];
    // (u^2)' = 2 zeta (q + (q - p) u - p u^2)
    square[n + 2] = 2.0 / (n + 2) * ((q - p) * u[n] - p * square[n]);
    double rest = square[n + 2];
    for (int i = 2; i <= n; ++i) rest -= u[i] * u[n + 2 - i];
    u[n + 1] = rest / (2 * u[1]);
    rest = 0;
    for (int i = 1; i <= n; ++i) rest -= u[i + 1] * factor[n - i];
    return factor[n] = rest / u[1];
  }

 private:
  double p, q;
  int count = 0;
  double u[kTerms + 2], square[kTerms + 2], factor[kTerms];  // coefficients of u, u^2 and zeta / u
};

}  // namespace

double LargeShapeRatio(double a, double p, double zeta) {
  const double z = std::fabs(zeta), sign = std::copysign(1, zeta);
  Factor factor(p);
  // Integrals of t^n e^(-a (t^2 - z^2) / 2) from z to infinity, for the last even and the last odd n.
  double integrals[2] = {0, 1 / a};
  zmillsr(z * std::sqrt(a), &integrals[0]);
  integrals[0] /= std::sqrt(a);

  double sum = factor.Next() * integrals[0], last = sum, power = 1;
  for (int n = 1; n < kTerms; ++n) {
    double& integral = integrals[n % 2];
    if (n > 1) integral = (power + (n - 1) * integral) / a;
    const double term = factor.Next() * (n % 2 == 0 ? integral : sign * integral);
    sum += term;
    if (std::fabs(term) + std::fabs(last) < 1e-17 * sum) break;
    last = term;
    power *= z;
  }
  return sum;
}

}  // namespace zolt
