// Precomputed constants of distributions for repeated parameters. A stream caches the last one of each.
#pragma once

#include <cstdint>
#include <limits>

namespace zolt {

// Compares unequal to all parameters, including itself.
inline constexpr double kNoParameter = std::numeric_limits<double>::quiet_NaN();

// Constants for gamma variates.
struct GammaSetup {
  GammaSetup() = default;
  explicit GammaSetup(double shape);
  bool IsFor(double a) const { return a == shape; }

  double shape = kNoParameter;
  double spread, base, slope;  // for shapes above 1
  double left;                 // for shapes below 1: the probability of the left piece
};

// Constants for beta variates.
struct BetaSetup {
  BetaSetup() = default;
  BetaSetup(double a, double b);
  bool IsFor(double p, double q) const { return p == a && q == b; }

  double a = kNoParameter;
  double b;
  double smaller, larger, sum;
  // For both parameters below 1: the boundary between the pieces, and its distance from 1.
  double split, splitRest;
  double left;              // likewise: the probability of the left piece
  double beta, gamma;       // for both parameters above 1
  double k1, k2, overflow;  // for one parameter below 1 and one above, with beta
};

// Constants for binomial variates.
struct BinomialSetup {
  BinomialSetup() = default;
  BinomialSetup(std::int64_t n, double p);
  bool IsFor(std::int64_t trials, double probability) const { return trials == n && probability == p; }

  std::int64_t n;
  double p = kNoParameter;
  bool normal;             // whether to round a normal variate
  double mean, deviation;  // of the normal distribution
  double first, ratio;     // otherwise: the probability of 0 for the rarer outcome, and its odds
};

// Constants for Poisson variates.
struct PoissonSetup {
  PoissonSetup() = default;
  explicit PoissonSetup(double lambda);
  bool IsFor(double mean) const { return mean == lambda; }

  double lambda = kNoParameter;
  double zero;               // the probability of 0
  double mode;               // floor(lambda)
  double modeMass, modeSum;  // Poisson(mode) at its mode: the probability and the distribution function
  double remainderZero;      // the probability of 0 for the mean lambda - mode
};

// What a stream caches between calls.
struct VariateState {
  GammaSetup gamma;
  BetaSetup beta;
  BinomialSetup binomial;
  PoissonSetup poisson;
  bool spareReady = false;  // the second normal variate of the last pair is available
  double spare = 0;
};

// Returns the constants for these parameters; recomputes them only if the parameters have changed.
template <typename Setup, typename... Parameters>
const Setup& Prepare(Setup& cached, Parameters... parameters) {
  if (!cached.IsFor(parameters...)) cached = Setup(parameters...);
  return cached;
}

}  // namespace zolt
