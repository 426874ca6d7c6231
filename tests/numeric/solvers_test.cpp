// The quantile solver, quadrature and normal mixtures, which other modules call with their own distributions.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "host/api/missing.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/normal.h"
#include "numeric/distributions/normal_mixture.h"
#include "numeric/distributions/quadrature.h"
#include "numeric/distributions/quantile_solver.h"

namespace zolt {
namespace {

// An exponential distribution, or a normal one when steps are taken in x, on any of the three scales.
struct Distribution {
  double unit = 1;
  double value = 0;
  int calls = 0;
};

std::int32_t EvaluateDistribution(QuantProblem* p) {
  auto& d = *static_cast<Distribution*>(p->context);
  ++d.calls;
  double lower, upper, density;
  if (p->stepMode == 1) {
    zlognrm(p->x / d.unit, &lower, &upper, &density);
  } else {
    upper = -p->x / d.unit;
    lower = std::log(-std::expm1(upper));
  }
  d.value = p->scale == 0 ? std::exp(lower) : p->scale == 1 ? lower : upper;
  return p->x < 0 && p->stepMode == 2 ? 1 : 0;
}

std::int32_t GuessOne(QuantProblem* p) {
  p->startX = 1;
  p->growFactor = 1.5;
  p->shrinkFactor = 0.7;
  return 0;
}

TEST(QuantileSolver, FindsQuantiles) {
  struct {
    std::int32_t stepMode;
    double unit, p, x;
  } const cases[] = {{2, 1, 0.5, std::numbers::ln2},         {2, 1e9, 0.5, 1e9 * std::numbers::ln2},
                     {2, 1e-9, 0.999, 6.907755278982137e-9}, {2, 1, 1e-6, 1.0000005000003333e-6},
                     {1, 1, 0.975, 1.9599639845400536},      {1, 10, 0.01, -23.263478740408408}};
  for (const auto& c : cases) {
    for (std::int32_t scale = 0; scale < 3; ++scale) {
      for (const bool bisect : {false, true}) {
        Distribution d{c.unit};
        d.value = scale == 0 ? c.p : scale == 1 ? std::log(c.p) : std::log1p(-c.p);
        QuantProblem p{};
        p.scale = scale, p.stepMode = c.stepMode, p.valueTolerance = 1e-13, p.bisect = bisect;
        if (c.stepMode == 1) p.lowerBound = -1e300;
        p.value = &d.value, p.context = &d;
        p.initialGuess = GuessOne, p.evaluate = EvaluateDistribution;
        EXPECT_EQ(zquant(&p), 0);
        EXPECT_NEAR(p.x, c.x, 1e-6 * std::fabs(c.x)) << c.p << " scale " << scale << " bisect " << bisect;
      }
    }
  }
}

TEST(QuantileSolver, StartsFromABracket) {
  Distribution d;
  QuantProblem p{};
  p.stepMode = 2, p.haveBracket = 1, p.belowX = 0.01, p.aboveX = 9, p.currentValue = 0.5;
  p.value = &d.value, p.context = &d, p.evaluate = EvaluateDistribution;
  EXPECT_EQ(zquant(&p), 0);
  EXPECT_NEAR(p.x, std::numbers::ln2, 1e-7);
}

TEST(QuantileSolver, ReportsFailures) {
  Distribution d;
  const auto problem = [&](double target, double startX) {
    d = {1, target};
    QuantProblem p{};
    p.stepMode = 2, p.startX = startX, p.growFactor = 1.5, p.shrinkFactor = 0.7;
    p.value = &d.value, p.context = &d, p.evaluate = EvaluateDistribution;
    return p;
  };
  QuantProblem p = problem(0.5, -1);
  EXPECT_EQ(zquant(&p), 1);
  EXPECT_EQ(p.status, 12345677);
  EXPECT_EQ(d.calls, 0);

  p = problem(kMissing, 1);
  EXPECT_EQ(zquant(&p), 1);
  EXPECT_EQ(p.status, 12345677);

  p = problem(0.5, 1);
  p.value = nullptr;
  EXPECT_EQ(zquant(&p), 1);

  p = problem(0.5, 1);
  p.scale = 3;
  EXPECT_EQ(zquant(&p), 1);

  p = problem(0.5, 1);  // a constant function
  p.evaluate = [](QuantProblem* q) {
    return *q->value = 0.25, ++static_cast<Distribution*>(q->context)->calls, 0;
  };
  EXPECT_EQ(zquant(&p), 1);
  EXPECT_EQ(p.status, 1);
  EXPECT_EQ(d.calls, 71);

  p = problem(0.5, std::numbers::ln2);  // the start is the quantile
  p.status = 7;
  EXPECT_EQ(zquant(&p), 0);
  EXPECT_TRUE(p.converged);
  EXPECT_EQ(d.calls, 1);
  EXPECT_EQ(p.status, 7);
}

QuadratureState Integral(std::int32_t mode, double lower, double upper, double centre,
                         std::int32_t (*integrand)(void*, double, double*)) {
  QuadratureState s{};
  s.eps = 1e-15, s.mode = mode, s.lower = lower, s.upper = upper, s.centre = centre, s.step0 = 0.5;
  s.maxLevels = 10, s.criterion = 1, s.integrand = integrand;
  return s;
}

TEST(Quadrature, ComputesIntegrals) {
  const auto bell = [](void*, double x, double* value) { return *value = std::exp(-x * x), 0; };
  const auto decay = [](void*, double x, double* value) { return *value = std::exp(-x), 0; };
  const auto root = [](void*, double x, double* value) { return *value = 1 / std::sqrt(x), 0; };
  struct {
    QuadratureState state;
    double integral;
  } cases[] = {{Integral(1, 0, 0, 0, bell), std::sqrt(std::numbers::pi)},
               {Integral(1, 0, 0, 0.3, bell), std::sqrt(std::numbers::pi)},
               {Integral(2, 3, 0, 4, decay), std::exp(-3)},
               {Integral(3, 0, 4, 2, root), 4},
               {Integral(3, -1, 1, 1, decay), 2 * std::sinh(1)}};
  for (auto& c : cases) {
    double integral = 0;
    EXPECT_EQ(zhrdys(&c.state, &integral), 0);
    EXPECT_NEAR(integral, c.integral, 1e-13 * c.integral);
    EXPECT_GT(c.state.nLeft, 0);
    EXPECT_LT(c.state.relChange, 1e-7);
  }
}

// x^5000 e^-x, scaled to avoid overflow.
std::int32_t GammaIntegrand(void* userData, double x, double* value) {
  auto& s = **static_cast<QuadratureState**>(userData);
  const double logarithm = 5000 * std::log(x) - x;
  if (logarithm > s.termExponent) s.termExponent = static_cast<std::int32_t>(logarithm);
  *value = std::exp(logarithm - s.termExponent);
  return 0;
}

TEST(Quadrature, ComputesIntegralsBeyondTheRangeOfDoubles) {
  QuadratureState s = Integral(2, 0, 0, 5000, GammaIntegrand), *self = &s;
  s.scaled = 1, s.base = std::numbers::e, s.sumExponent = s.termExponent = -2147483647, s.step0 = 0.01;
  s.userData = &self;
  double integral = 0;
  EXPECT_EQ(zhrdys(&s, &integral), 0);
  EXPECT_NEAR(std::log(integral) + s.termExponent, zlgamma(5001), 1e-14 * zlgamma(5001));
}

TEST(Quadrature, ReportsFailures) {
  const auto fails = [](QuadratureState s) {
    double integral = 7;
    return zhrdys(&s, &integral) == 1 && integral == 7;
  };
  EXPECT_TRUE(fails(Integral(1, 0, 0, 0, [](void*, double, double*) { return 1; })));
  EXPECT_TRUE(fails(Integral(1, 0, 0, 0, [](void*, double, double* value) { return *value = 0, 0; })));
  EXPECT_TRUE(fails(Integral(1, 0, 0, 0, [](void*, double, double* value) { return *value = kMissing, 0; })));
  EXPECT_TRUE(fails(Integral(1, 0, 0, 0, [](void*, double, double* value) { return *value = 1, 0; })));
  QuadratureState strict =
      Integral(3, 1, 4, 2, [](void*, double x, double* value) { return *value = 1 / (x - 1), 0; });
  strict.strictEnds = 1;
  EXPECT_TRUE(fails(strict));
  EXPECT_TRUE(fails(Integral(5, 0, 1, 0.5, [](void*, double, double* value) { return *value = 1, 0; })));
}

// A mixture of normal distributions, with the arrays to which its record points.
struct Mixture : NormalMixtureRecord {
  std::vector<double> w, m, s;
  Mixture(std::vector<double> weightValues, std::vector<double> meanValues, std::vector<double> deviations)
      : NormalMixtureRecord{},
        w(std::move(weightValues)),
        m(std::move(meanValues)),
        s(std::move(deviations)) {
    count = static_cast<std::int64_t>(w.size());
    weights = w.data(), means = m.data(), stdDevs = s.data();
  }
};

TEST(NormalMixture, HasQuantiles) {
  struct {
    double p, x;
    std::int32_t side;
  } const cases[] = {{0.5, 1.43405, 2}, {0.01, -1.91766, 1}, {0.99, 4.18935, 3}, {1e-300, -35.03747, 1}};
  for (const auto& c : cases) {
    Mixture mixture({0.6, 1.4}, {-1, 2}, {0.5, 1});
    mixture.request = 2, mixture.prob = c.p;
    EXPECT_EQ(zmxnorm(&mixture), 0);
    EXPECT_EQ(mixture.side, c.side);
    EXPECT_NEAR(mixture.x, c.x, 1e-5);
    EXPECT_NEAR(mixture.logCdf, std::log(c.p), 1e-12 * std::fabs(std::log(c.p)));
    EXPECT_DOUBLE_EQ(mixture.w[0], 0.3);
  }
  // Between two distant components, and within one that is nearly a point mass.
  Mixture flat({1, 1, 2}, {-1e6, 1e6, 5}, {1, 1, 0});
  flat.request = 4, flat.upperProb = 0.25;
  EXPECT_EQ(zmxnorm(&flat), 0);
  EXPECT_NEAR(flat.logSdf, std::log(0.25), 1e-9);
  flat.upperProb = 0.5;
  EXPECT_EQ(zmxnorm(&flat), 0);
  EXPECT_NEAR(flat.x, 5, 1e-12);
}

TEST(NormalMixture, HasAccurateTailsAndReportsFailures) {
  Mixture one({3}, {0}, {1});
  one.x = -60;
  EXPECT_EQ(zmxnorm(&one), 0);
  EXPECT_NEAR(one.logCdf, -1805.0135606805671, 1e-11);
  EXPECT_EQ(one.logSdf, 0);
  EXPECT_NEAR(one.logPdf, -1800.9189385332047, 1e-11);

  const auto status = [](Mixture mixture, std::int32_t request, double p) {
    mixture.weights = mixture.w.data(), mixture.means = mixture.m.data(), mixture.stdDevs = mixture.s.data();
    mixture.request = request, mixture.prob = mixture.upperProb = p;
    return zmxnorm(&mixture);
  };
  EXPECT_EQ(status({{0, 0}, {0, 1}, {1, -1}}, 0, 0), 20);
  EXPECT_EQ(status({{1, -1}, {0, 1}, {1, 1}}, 0, 0), 3);
  EXPECT_EQ(status({{1, 1}, {0, 1}, {1, -2}}, 0, 0), 5);
  EXPECT_EQ(status({{}, {}, {}}, 2, 0.5), 1);
  for (const std::int32_t request : {3, 6}) EXPECT_EQ(status({{1}, {0}, {1}}, request, 0.5), 1);
  for (const double p : {0.0, 1.0, -0.5, kMissing}) EXPECT_EQ(status({{1}, {0}, {1}}, 2, p), 1);
}

}  // namespace
}  // namespace zolt
