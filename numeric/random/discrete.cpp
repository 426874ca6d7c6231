// Discrete variates. For small means by inversion (a search through the cumulative probabilities), for large
// ones by rounding a normal variate.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "numeric/random/draw.h"

#include "numeric/precision.h"

namespace zolt {
namespace {

// A search ends when the remaining probabilities can't change the distribution function any more.
constexpr double kAlmostOne = 1 - 0x1p-53;
constexpr double kNegligible = kRounding;

// The maximum number of draws without replacement that are simulated one by one.
constexpr std::int64_t kMostDraws = 1'000'000;

double RoundedNormal(ZrandStream& stream, double mean, double deviation, double most) {
  for (Attempts attempts;; attempts.Spend()) {
    const double radius = std::sqrt(-2 * std::log(Uniform(stream)));
    const double angle = 2 * std::numbers::pi * Uniform(stream);
    const double x = std::trunc(0.5 + mean + deviation * radius * std::cos(angle));
    if (x >= 0 && x <= most) return std::fabs(x);  // not -0
  }
}

// A Poisson variate by inversion, searching from 0 upwards; `zero` is the probability of 0.
double SearchFromZero(ZrandStream& stream, double mean, double zero) {
  const double u = Uniform(stream);
  double count = 0;
  double mass = zero;
  for (double sum = zero; sum < u && sum <= kAlmostOne && mass >= kNegligible; sum += mass) {
    ++count;
    mass = mass * mean / count;
  }
  return count;
}

// A Poisson variate with the integer mean setup.mode, searching from the mode.
double SearchFromMode(ZrandStream& stream, const PoissonSetup& setup) {
  const double u = Uniform(stream);
  double count = setup.mode;
  double mass = setup.modeMass;
  double sum = setup.modeSum;
  if (sum >= u) {
    for (sum -= mass; u <= sum && count > 0; sum -= mass) {
      mass = mass * count / setup.mode;
      --count;
    }
    return count;
  }
  do {
    ++count;
    mass = mass * setup.mode / count;
    sum += mass;
  } while (sum < u && sum < kAlmostOne && mass > kNegligible);
  return count;
}

// Uses the symmetries between marked and drawn items and between marked and unmarked ones to reduce the
// number of draws. The remaining cases are close to a normal distribution or to drawing with replacement.
double DrawMany(ZrandStream& stream, std::int64_t population, std::int64_t successes, std::int64_t draws) {
  if (successes < draws) return DrawHYPERGEOMETRIC(stream, population, draws, successes);
  if (const std::int64_t failures = population - successes; failures < successes) {
    return static_cast<double>(draws) - DrawHYPERGEOMETRIC(stream, population, failures, draws);
  }
  const auto all = static_cast<double>(population);
  const double p = static_cast<double>(successes) / all;
  const double mean = static_cast<double>(draws) * p;
  if (mean <= 5) return DrawBINOMIAL(stream, draws, p);
  const double deviation = std::sqrt(mean * (1 - p) * (static_cast<double>(population - draws) / (all - 1)));
  return RoundedNormal(stream, mean, deviation, static_cast<double>(draws));
}

}  // namespace

BinomialSetup::BinomialSetup(std::int64_t trials, double probability) : n(trials), p(probability) {
  const auto count = static_cast<double>(n);
  const double rarer = std::min(p, 1 - p);
  mean = count * p;
  deviation = std::sqrt((1 - p) * mean);
  normal = n > 300 && count * rarer > 5;
  first = std::exp(count * std::log1p(-rarer));
  ratio = rarer / (1 - rarer);
}

PoissonSetup::PoissonSetup(double mean) : lambda(mean), mode(std::floor(mean)) {
  zero = std::exp(-lambda);
  remainderZero = std::exp(mode - lambda);
  modeMass = modeSum = std::exp(-mode);
  for (int k = 1; k <= mode; ++k) {
    modeMass = modeMass * mode / k;
    modeSum += modeMass;
  }
}

double DrawBERNOULLI(ZrandStream& stream, double p) {
  if (!(p >= 0 && p <= 1)) return kMissing;
  return Uniform(stream) <= p ? 1 : 0;
}

double DrawBINOMIAL(ZrandStream& stream, std::int64_t n, double p) {
  if (!(n >= 0 && p >= 0 && p <= 1)) return kMissing;
  const BinomialSetup& setup = Prepare(stream.variates.binomial, n, p);
  const auto most = static_cast<double>(n);
  if (setup.normal) return RoundedNormal(stream, setup.mean, setup.deviation, most);

  const double u = Uniform(stream);
  double count = 0;
  double mass = setup.first;
  for (double sum = mass; sum < u && sum <= kAlmostOne && mass > 0 && count < most; sum += mass) {
    ++count;
    mass *= (most + 1) * setup.ratio / count - setup.ratio;
  }
  return p > 0.5 ? most - count : count;
}

// The number of trials up to the first success.
double DrawGEOMETRIC(ZrandStream& stream, double p) {
  if (!(p > 0 && p <= 1)) return kMissing;
  if (p == 1) return 1;
  if (p < 0.001) return std::ceil(std::log(Uniform(stream)) / std::log1p(-p));
  for (int trial = 1; trial <= 1'000'000; ++trial) {
    if (Uniform(stream) <= p) return trial;
  }
  throw EngineStuck();
}

double DrawHYPERGEOMETRIC(ZrandStream& stream, std::int64_t population, std::int64_t successes,
                          std::int64_t draws) {
  if (population <= 0 || successes < 0 || successes > population || draws > population) return kMissing;
  if (draws > kMostDraws) return DrawMany(stream, population, successes, draws);
  const auto marked = static_cast<double>(successes);
  double left = static_cast<double>(population);
  double count = 0;
  for (std::int64_t i = 0; i < draws; ++i, --left) {
    if ((marked - count) / left >= Uniform(stream)) ++count;
  }
  return count;
}

double DrawPOISSON(ZrandStream& stream, double lambda) {
  if (!(lambda >= 0)) return kMissing;
  if (lambda >= 85) {
    return RoundedNormal(stream, lambda, std::sqrt(lambda), std::numeric_limits<double>::infinity());
  }
  const PoissonSetup& setup = Prepare(stream.variates.poisson, lambda);
  if (lambda < 8 && lambda != setup.mode) return SearchFromZero(stream, lambda, setup.zero);
  const double count = SearchFromMode(stream, setup);
  if (lambda == setup.mode) return count;
  return count + SearchFromZero(stream, lambda - setup.mode, setup.remainderZero);
}

// A Poisson variate with a gamma-distributed mean: the number of failures before the r-th success.
double DrawNEGBINOMIAL(ZrandStream& stream, double p, double r) {
  if (!(p > 0 && p <= 1 && r > 0)) return kMissing;
  if (p == 1) return 0;
  return DrawPOISSON(stream, DrawGAMMA(stream, r) * (1 - p) / p);
}

// The first position at which the cumulative probability reaches a uniform number; one beyond the last if it
// never does.
double DrawTABLE(ZrandStream& stream, std::int64_t n, const double* probabilities) {
  const double u = Uniform(stream);
  double sum = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    sum += probabilities[i];
    if (sum >= u) return static_cast<double>(i + 1);
  }
  return static_cast<double>(std::max<std::int64_t>(n, 0) + 1);
}

}  // namespace zolt
