// What distributions compute once for parameters that repeat. A stream keeps the last of each.
#pragma once

#include <cstdint>
#include <limits>

namespace zolt {

// Equal to no parameter, itself included.
inline constexpr double kNoParameter = std::numeric_limits<double>::quiet_NaN();

struct GammaSetup {
  GammaSetup() = default;
  explicit GammaSetup(double shape);
  bool IsFor(double a) const { return a == shape; }

  double shape = kNoParameter;
  double spread, base, slope;  // above 1
  double left;                 // below 1: the probability of the left piece
};

struct BetaSetup {
  BetaSetup() = default;
  BetaSetup(double a, double b);
  bool IsFor(double p, double q) const { return p == a && q == b; }

  double a = kNoParameter;
  double b;
  double smaller, larger, sum;
  double split, splitRest;  // both below 1: where the pieces meet, and how far from 1
  double left;              // and the probability of the left one
  double beta, gamma;       // both above 1
  double k1, k2, overflow;  // one below 1, one above, with beta
};

struct BinomialSetup {
  BinomialSetup() = default;
  BinomialSetup(std::int64_t n, double p);
  bool IsFor(std::int64_t trials, double probability) const { return trials == n && probability == p; }

  std::int64_t n;
  double p = kNoParameter;
  bool normal;             // a rounded normal variate will do
  double mean, deviation;  // of that
  double first, ratio;     // else: the probability of 0 for the rarer outcome, and its odds
};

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

struct VariateState {
  GammaSetup gamma;
  BetaSetup beta;
  BinomialSetup binomial;
  PoissonSetup poisson;
  bool spareReady = false;  // the second normal variate of the last pair
  double spare = 0;
};

// The set-up for these parameters, computed unless the last call had the same.
template <typename Setup, typename... Parameters>
const Setup& Prepare(Setup& kept, Parameters... parameters) {
  if (!kept.IsFor(parameters...)) kept = Setup(parameters...);
  return kept;
}

}  // namespace zolt
