/*
 * Integrates with the trapezoidal rule after a change of variable that maps the interval to all
 * numbers t. The first pass walks outwards from a centre until the terms become negligible, which
 * fixes the number of terms on each side. Each further level adds the midpoints and halves the
 * step, until two successive results agree. Progress is kept in the caller's state, through which
 * the integrand can also report an overflow or a new exponent.
 */
#include "numeric/distributions/quadrature.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "numeric/precision.h"

namespace zolt {
namespace {

// As the initial magnitude of the last terms, it prevents an adaptive walk from stopping before
// three real terms have been added.
constexpr double kHuge = 1.3407807929943e+154;

// Sums up terms at equal steps of t. If the interval contains all numbers, u is t, else e^t.
class TermSum {
 public:
  explicit TermSum(QuadratureState& state) : s(state) {}

  bool AddCentre() {
    double u = s.centre;
    bool atEnd;
    return Add(u, s.mode == 1 ? 0 : 1, &atEnd);
  }
  // Adds terms that begin `first` steps away from the centre: `count` + 1 terms or, if adaptive, all
  // significant ones, whose number is returned in `count`.
  bool Walk(double first, double step, std::int32_t& count, bool adaptive);

  double sum = 0;

 private:
  // A step in t is a factor of e^t, so one exponential per walk suffices.
  double Move(double u, double by) const { return s.mode == 1 ? u + by : u * by; }
  double StepOf(double t) const { return s.mode == 1 ? t : std::exp(t); }
  bool Add(double& u, double step, bool* atEnd);
  bool Rescale();

  QuadratureState& s;
  double last[3] = {kHuge, kHuge, kHuge};  // magnitudes of the last terms
};

// Adds the term at u and advances u. Returns false if the integration fails.
bool TermSum::Add(double& u, double step, bool* atEnd) {
  double x = u, weight = 1;
  if (s.mode == 2) {
    x = s.lower + u;
    weight = u;
  } else if (s.mode == 3) {
    x = (u * s.upper + s.lower) / (u + 1);
    // This is dx / dt without the constant factor upper - lower, which `Width` supplies. At u = 1,
    // x is the middle of the interval and the weight is 0.25.
    weight = u / (u + 1) / (u + 1);
  }
  *atEnd = s.mode != 1 && (x == s.lower || (s.mode == 3 && x == s.upper));
  // Rounding has moved x onto a bound. The integrand isn't called there, and with strict ends the
  // last term must already be negligible.
  if (*atEnd) {
    s.hitEnd = 1;
    s.endAbscissa = x;
    s.termBeforeEnd = last[2];
    return s.strictEnds == 0 || last[2] <= s.eps * std::max(std::fabs(sum), std::fabs(s.result));
  }
  double value;
  if (s.integrand(s.userData, x, &value) != 0 || s.overflow != 0 || std::isnan(value)) return false;
  // The integrand may have changed the exponent, so the sum must be converted before its value is
  // added.
  if (!Rescale()) return false;
  sum += value * weight;
  last[0] = last[1];
  last[1] = last[2];
  last[2] = std::fabs(value * weight);
  u = Move(u, step);
  if (std::fabs(sum) > kHuge) s.overflow = 1;
  return s.overflow == 0 && u <= kHuge;
}

// Converts the sum to the exponent of the latest term.
bool TermSum::Rescale() {
  if (s.scaled == 0 || s.termExponent == s.sumExponent) return true;
  // With base 2, a sum exponent of 10 and a term exponent of 13, the factor is 1/8: 8 * 2^10 = 1 *
  // 2^13.
  const double exponent = (static_cast<double>(s.sumExponent) - s.termExponent) * std::log(s.base);
  if (exponent > kLargestLog) return false;
  const double factor = std::exp(exponent);
  sum *= factor;
  s.result *= factor;
  for (double& term : last) term *= factor;
  s.sumExponent = s.termExponent;
  return true;
}

bool TermSum::Walk(double first, double step, std::int32_t& count, bool adaptive) {
  std::ranges::fill(last, kHuge);
  double u = Move(s.centre, StepOf(first));
  const double by = StepOf(step);
  for (std::int32_t i = 1; i <= count + 1; ++i) {
    bool atEnd;
    if (!Add(u, by, &atEnd)) return false;
    if (atEnd || (adaptive && last[0] + last[1] + last[2] <= s.eps / 3 * std::fabs(sum))) {
      if (adaptive) count = i;
      return true;
    }
  }
  return true;
}

double Width(const QuadratureState& s) { return s.mode == 3 ? s.upper - s.lower : 1; }

void TransformCentre(QuadratureState& s) {
  const double above = s.centre - s.lower, below = s.upper - s.centre;
  if (s.mode == 2) s.centre = above > 0 ? above : s.step0;
  if (s.mode == 3) {
    const bool atUpper = std::fabs(below) < std::fabs(s.upper) * kRootOfRounding;
    // Converts x to u: in the interval 0 to 10 the centre 2 becomes 2 / 8 = 0.25. A centre outside
    // or almost at the upper bound is replaced by the middle, u = 1.
    s.centre = atUpper || above / below < 0 ? 1 : above / below;
  }
}

// Sums up the terms with the step `offset`.
bool FirstPass(QuadratureState& s, bool adaptive) {
  if (s.mode < 1 || s.mode > 3) return false;
  s.step = s.offset;
  if (adaptive) TransformCentre(s);
  s.result = 0;
  TermSum centre(s);
  if (!centre.AddCentre()) return false;
  s.result = centre.sum;
  // Negligible terms are recognized relative to the sum, so a centre term that is 0, tiny or NaN
  // can't serve as a start.
  if (!(std::fabs(s.result) >= 1 / s.eps / std::numeric_limits<double>::max())) return false;
  TermSum terms(s);
  if (!terms.Walk(s.step, s.step, s.nRight, adaptive)) return false;
  if (!terms.Walk(-s.step, -s.step, s.nLeft, adaptive)) return false;
  s.result = (terms.sum + s.result) * s.step * Width(s);
  return true;
}

// Adds the midpoints between all previous points.
bool Halve(QuadratureState& s, std::int32_t left, std::int32_t right) {
  s.offset = s.step * 0.5;
  TermSum terms(s);
  if (!terms.Walk(s.offset, s.step, right, false) || !terms.Walk(-s.offset, -s.step, left, false))
    return false;
  // The old result already contains the old step, so the mean of it and the midpoint sum is the
  // trapezoidal sum for half the step.
  s.result = (terms.sum * s.step * Width(s) + s.result) * 0.5;
  s.step = s.offset;
  return true;
}

// The value whose convergence is tested: for a scaled integral its logarithm.
double Compared(const QuadratureState& s) {
  return s.scaled == 0 ? s.result : std::log(std::fabs(s.result)) / std::log(s.base) + s.termExponent;
}

bool Agree(const QuadratureState& s, double before, double now) {
  // With eps = 1e-10 the relative tolerance is 1e-5, or about 3.2e-8 with the exponent 0.75.
  const double tolerance = std::pow(s.eps, s.toleranceMode == 1234567 ? 0.75 : 0.5) * std::fabs(now);
  const double difference = std::fabs(before - now);
  if (s.criterion == 0) return difference < std::max(tolerance, s.eps);
  if (s.criterion != 1) return false;
  // The logarithm of a scaled integral near 1 is almost 0, where a purely relative tolerance could
  // hardly be met.
  return difference < tolerance || (s.scaled != 0 && s.nearOneStop != 0 && std::fabs(now) < s.eps);
}

bool Integrate(QuadratureState& s) {
  s.nLeft = s.nRight = 10000;
  s.offset = s.step0;
  if (!FirstPass(s, true)) return false;
  // A smaller limit given by the caller is raised to 32767.
  const std::int32_t mostTerms = std::clamp(s.maxTerms, 32767, 1 << 28);
  std::int32_t left = s.nLeft, right = s.nRight;
  double before = Compared(s);
  for (s.level = 1; s.level <= s.maxLevels; ++s.level) {
    if (!Halve(s, left, right)) return false;
    if (s.nLeft > mostTerms || s.nRight > mostTerms) return false;
    // Half the step needs twice the terms for the same range: 20, 40, 80 and so on.
    s.nLeft += left *= 2;
    s.nRight += right *= 2;
    const double now = Compared(s);
    s.relChange = now == 0 ? kHuge : std::fabs((before - now) / now);
    if (Agree(s, before, now)) return true;
    before = now;
  }
  return false;
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zhrdys(QuadratureState* state, double* integral) {
  if (!Integrate(*state)) return 1;
  *integral = state->result;
  return 0;
}

// Without `adaptive` the centre is taken as u, not x, and the numbers of terms come from the
// state.
std::int32_t shaccum(std::int32_t adaptive, QuadratureState* state) {
  return FirstPass(*state, adaptive != 0) ? 0 : 1;
}
