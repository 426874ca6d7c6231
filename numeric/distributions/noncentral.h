#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "host/api/missing.h"
#include "numeric/distributions/tails.h"

namespace zolt {

// The tails at x = infinity.
inline constexpr LogTails kAllBelow{0, kLogOfZero, kLogOfZero};

// The tails of a mixture whose component k has the weight e^-mean mean^k / k! and the tails at(k). Sums up
// the lower or the upper tail, which should be the smaller one, beginning with the component that contributes
// most: the positive root of k^2 + 2 b k = c. Far from 0 the terms form a smooth curve, so a few equidistant
// terms approximate the sum: the cost doesn't grow with the mean.
template <typename Component>
LogTails PoissonMixture(double mean, double b, double c, bool lower, Component at) {
  const double root = std::sqrt(b * b + c);
  const double start = std::floor(b > 0 ? c / (b + root) : root - b);
  const double step = std::max(1.0, std::floor(0.4 * std::sqrt(start)));

  const auto term = [&](double k) {
    const double weight = k > 0 ? LogGammaSlope(mean, k) - std::log(k) : -mean;
    const LogTails tails = at(k);
    return LogTails{weight + tails.lower, weight + tails.upper, weight + tails.slope};
  };
  const LogTails first = term(start);
  double tail = 1, slope = 1;
  for (const double move : {step, -step}) {
    double k = start;
    for (int terms = 0; terms < 1000 && (k += move) >= 0; ++terms) {
      const LogTails next = term(k);
      const double more = std::exp(lower ? next.lower - first.lower : next.upper - first.upper);
      const double steeper = std::exp(next.slope - first.slope);
      tail += more;
      slope += steeper;
      if (!(more >= 1e-17 * tail || steeper >= 1e-17 * slope)) break;
    }
  }
  const double sum = std::min(0.0, (lower ? first.lower : first.upper) + std::log(step * tail));
  const double other = LogComplement(sum);
  return {lower ? sum : other, lower ? other : sum, first.slope + std::log(step * slope)};
}

// Processes the request record of a noncentral distribution. `evaluate` computes the tails at x, `density`
// the log density; both return 0 or 1. `quantile` returns the x with the given tails, or NaN.
template <typename Record, typename Evaluate, typename Quantile, typename Density>
std::int32_t ServeRequest(Record& r, Evaluate evaluate, Quantile quantile, Density density) {
  if (r.request <= 0 || r.request > 15) return 1;
  r.eps = std::max(r.eps, 8.881784197001256e-16);
  const auto find = [&](const LogTails& wanted) {
    const double x = quantile(wanted);
    if (!(x > 0)) return 1;
    r.x = x;
    return evaluate();
  };
  if (r.request & 8) {
    const bool found = r.q > 0 && r.q < 1 && find(LogTails::OfUpper(r.q)) == 0;
    if (!found) r.x = kMissing;
    return found ? 0 : 1;
  }
  if (r.request & 4) return r.p > 0 && r.p <= kMostLowerProb ? find(LogTails::OfLower(r.p)) : 1;
  if (r.request & 1 && evaluate() != 0) return 1;
  return r.request & 2 ? density() : 0;
}

}  // namespace zolt
