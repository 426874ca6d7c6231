/*
 * Checks analytic derivatives of link functions and likelihoods against central differences, and
 * likelihoods computed in batches against those of single rows. The rows in kRows feed two tests:
 * one differentiates by the predictor and the scale, the other sums the probabilities of counts.
 * The optimizer tests drive a search that never calls the function itself: while IsRunning(), the
 * test reads Point(), computes value, gradient and Hessian there and hands them to Tell().
 * Hessians are passed as the lower triangle by rows, so two variables take three numbers: xx, xy,
 * yy.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "host/api/missing.h"
#include "numeric/likelihood/family.h"
#include "numeric/likelihood/vectorized.h"
#include "numeric/optimize/newton.h"

namespace zolt {
namespace {

TEST(Links, AreInvertible) {
  const struct {
    Link link;
    double mu;
  } cases[] = {{{Link::kIdentity}, -3},    {{Link::kLogit}, 0.3},
               {{Link::kProbit}, 0.3},     {{Link::kLog}, 2},
               {{Link::kCLogLog}, 0.3},    {{Link::kLogLog}, 0.3},
               {{Link::kReciprocal}, 1.5}, {{Link::kPowerMinus2}, 0.5},
               {{Link::kPower, 2}, 3},     {{Link::kPower, 3, true}, -2},
               {{Link::kPower, 0}, 3}};
  for (const auto& [link, mu] : cases) {
    SCOPED_TRACE(link.kind);
    constexpr double kStep = 1e-5;
    // In spite of its name, this goes from the mean to the predictor, and InverseLink goes back.
    // For the power 2 and a mean of 3, eta is 9.
    const double eta = LinpFromInverseLink(link, mu);
    EXPECT_NEAR(InverseLink(link, eta), mu, 1e-9);
    // Recomputes the mean at the given predictor, so that DerMuDerLinp gets a matching pair. The
    // init capture is there because C++17 lambdas can't capture a structured binding.
    const auto slope = [&, &its = link](double at) { return DerMuDerLinp(its, InverseLink(its, at), at); };
    const double before = InverseLink(link, eta - kStep), after = InverseLink(link, eta + kStep);
    EXPECT_NEAR(slope(eta), (after - before) / (2 * kStep), 1e-8);
    // Differences of the analytic slope, not second differences of the mean: those would divide
    // rounding errors near 1e-16 by the squared step 1e-10, which leaves about 1e-6, more than the
    // tolerance.
    EXPECT_NEAR(Der2MuDerLinp2(link, mu, eta), (slope(eta + kStep) - slope(eta - kStep)) / (2 * kStep), 1e-7);
  }
}

TEST(Links, HaveNoValueOutsideTheirDomain) {
  // Doubles end near exp(709.78), so this mean overflows and must be missing, not infinite. At the
  // other end exp(-710) is about 4.5e-309, a subnormal number, for which exactly 0 is expected.
  EXPECT_TRUE(IsMissing(InverseLink({Link::kLog}, 710)));
  EXPECT_EQ(InverseLink({Link::kLog}, -710), 0);
  EXPECT_EQ(InverseLink({Link::kLogit}, 800), 1);
  EXPECT_EQ(InverseLink({Link::kLogit}, -800), 0);
  EXPECT_TRUE(IsMissing(InverseLink({Link::kPower, 2}, -4)));
  EXPECT_TRUE(IsMissing(InverseLink({Link::kReciprocal}, 0)));
  EXPECT_TRUE(IsMissing(InverseLink({Link::kPowerMinus2}, 0)));
  EXPECT_TRUE(IsMissing(LinpFromInverseLink({Link::kReciprocal}, 0)));
  // The log odds of a mean of 0 are infinite. Callers get a finite predictor instead, one below
  // the logarithm of kSmallMean.
  EXPECT_NEAR(LinpFromInverseLink({Link::kLogit}, 0), std::log(kSmallMean) - 1, 1e-12);
}

// Valid responses at which the likelihood is smooth.
const struct {
  Family family;
  // Response, trials and weight: {3, 7, 2} is 3 successes in 7 trials with weight 2.
  Observation row;
  // The scale matters to the derivative test only where HasScale() is true. It must exceed the
  // difference step of 1e-5, since the test also evaluates at scale - kStep; the smallest here is
  // 0.005.
  double eta, scale;
} kRows[] = {{{Family::kNormal, {Link::kIdentity}}, {2.5, 1, 2}, 1.2, 0.7},
             {{Family::kPoisson, {Link::kLog}}, {3, 1, 1.5}, 0.4, 1},
             {{Family::kBinomial, {Link::kCLogLog}}, {3, 7}, -0.4, 1},
             {{Family::kBinomial, {Link::kLogit}}, {3, 7, 2}, -0.4, 1},
             {{Family::kBinary, {Link::kProbit}}, {1}, 0.4, 1},
             {{Family::kBinary, {Link::kProbit}}, {0}, 9, 1},  // the mean rounds to 1
             {{Family::kBinary, {Link::kCLogLog}}, {0}, 4, 1},
             {{Family::kBinary, {Link::kLogLog}}, {1}, -4, 1},
             {{Family::kGamma, {Link::kLog}}, {2.5, 1, 1.5}, 0.4, 1.7},
             {{Family::kInverseGaussian, {Link::kPowerMinus2}}, {2.5, 1, 1.5}, 0.4, 0.6},
             {{Family::kNegativeBinomial, {Link::kLog}}, {4}, 0.9, 0.6},
             {{Family::kNegativeBinomial, {Link::kLog}}, {4}, 0.9, 0.005},
             {{Family::kGeometric, {Link::kLog}}, {4}, 0.9, 1},
             {{Family::kExponential, {Link::kLog}}, {1.4}, 0.9, 1},
             {{Family::kBeta, {Link::kLogit}}, {0.3}, 0.2, 4},
             {{Family::kGeneralizedPoisson, {Link::kLog}}, {4}, 0.9, 0.2},
             {{Family::kBetaBinomial, {Link::kLogit}}, {3, 8}, 0.2, 4},
             {{Family::kT, {Link::kIdentity}, 4}, {2.5, 1, 2}, 1.2, 0.7},
             {{Family::kWeibull, {Link::kLog}}, {2.5}, 0.8, 0.6},
             {{Family::kFoldedNormal, {Link::kIdentity}}, {0.8}, 0.5, 0.7}};

TEST(Families, HaveCorrectDerivatives) {
  for (const auto& [family, row, eta, scale] : kRows) {
    SCOPED_TRACE(family.kind);
    constexpr double kStep = 1e-5;
    const auto at = [&, &its = family, &of = row](double x, double phi) {
      return LikelihoodOf(its, of, x, phi);
    };
    const RowLikelihood here = at(eta, scale), low = at(eta - kStep, scale), high = at(eta + kStep, scale);
    // The checks build on each other: the slope is compared with differences of the value, then
    // the curvature with differences of the slope. If both fail, look at the slope first.
    EXPECT_NEAR(here.slope, (high.value - low.value) / (2 * kStep), 1e-7);
    EXPECT_NEAR(here.curvature, (high.slope - low.slope) / (2 * kStep), 1e-7);
    if (!family.HasScale()) continue;
    const RowLikelihood less = at(eta, scale - kStep), more = at(eta, scale + kStep);
    EXPECT_NEAR(here.scaleSlope, (more.value - less.value) / (2 * kStep), 1e-7);
    EXPECT_NEAR(here.scaleCurvature, (more.scaleSlope - less.scaleSlope) / (2 * kStep), 1e-6);
    // The mixed derivative is the change of the predictor's slope with the scale, so the predictor
    // stays fixed here.
    EXPECT_NEAR(here.mixed, (more.slope - less.slope) / (2 * kStep), 1e-7);
  }
}

// The probabilities of all counts must sum to 1 and have the variance of the family.
TEST(Families, AreDistributions) {
  for (const auto& [family, row, eta, scale] : kRows) {
    const bool isCount = family.kind == Family::kPoisson || family.kind == Family::kNegativeBinomial ||
                         family.kind == Family::kGeometric || family.kind == Family::kGeneralizedPoisson ||
                         family.kind == Family::kBinomial || family.kind == Family::kBetaBinomial;
    // The sums below need plain probabilities of single observations, so rows with weights such as
    // 1.5 or 2 are skipped.
    if (!isCount || row.weight != 1) continue;
    SCOPED_TRACE(family.kind);
    const bool hasTrials = row.trials > 1;
    double all = 0, sum = 0, squares = 0;
    // With trials the range is complete: 7 trials have 8 possible counts. Other counts have no
    // upper end, but their mean is exp(0.9), about 2.46, so what lies beyond 400 is negligible.
    for (int y = 0; y <= (hasTrials ? row.trials : 400); ++y) {
      const Observation one{double(y), row.trials};
      // The value leaves out terms that depend on neither predictor nor scale. LikelihoodConstant,
      // which gets neither, supplies them; without it the sum wouldn't be 1.
      const double p =
          std::exp(LikelihoodOf(family, one, eta, scale).value + LikelihoodConstant(family, one));
      // The mean of a family with trials is a proportion, so 3 of 7 counts as 0.43. The variance
      // expected below is therefore that of the proportion too, not of the count.
      const double share = y / row.trials;
      all += p;
      sum += p * share;
      squares += p * share * share;
    }
    const double mu = InverseLink(family.link, eta);
    EXPECT_NEAR(all, 1, 1e-10);
    EXPECT_NEAR(sum, mu, 1e-8);
    EXPECT_NEAR(squares - sum * sum, VarianceofDist(family, mu, &scale, hasTrials ? &row.trials : nullptr),
                1e-7);
  }
}

TEST(NewtonSearch, FindsAMinimum) {
  NewtonSearch search({-1.2, 1}, {});
  while (search.IsRunning()) {
    const double x = search.Point()[0], y = search.Point()[1], away = y - x * x;
    // Derivatives of 100(y - x²)² + (1 - x)² + 1, a curved valley with its minimum of 1 at (1, 1).
    // At the start away is -0.44 and the value 25.2.
    const double gradient[] = {-400 * x * away - 2 * (1 - x), 200 * away};
    const double hessian[] = {-400 * (away - 2 * x * x) + 2, -400 * x, 200};
    search.Tell(100 * away * away + (1 - x) * (1 - x) + 1, gradient, hessian);
  }
  EXPECT_TRUE(search.HasConverged());
  EXPECT_NEAR(search.Best()[0], 1, 1e-7);
  EXPECT_NEAR(search.Best()[1], 1, 1e-7);
  EXPECT_LT(search.Steps().size(), 40u);
}

TEST(NewtonSearch, StopsAtBoundsAndLimits) {
  const auto run = [](NewtonSearch::Limits limits, auto tell) {
    NewtonSearch search({1}, std::move(limits));
    while (search.IsRunning()) tell(search, search.Point()[0]);
    return search;
  };
  const auto falls = [](NewtonSearch& search, double x) {
    const double slope = std::exp(x), hessian = slope;
    search.Tell(slope + 5, {&slope, 1}, {&hessian, 1});
  };
  // The exponential function falls forever to the left, so the bound decides. The search must
  // count as converged although the slope there is still exp(-3), about 0.05.
  const NewtonSearch bounded = run({.lower = {-3}, .upper = {9}}, falls);
  EXPECT_TRUE(bounded.HasConverged());
  EXPECT_NEAR(bounded.Best()[0], -3, 1e-4);
  // The slope never reaches the tolerance 0, and a value tolerance of -1 mustn't end the search
  // either, so the limit of 5 steps does.
  EXPECT_EQ(run({.gradient = 0, .value = -1, .mostSteps = 5}, falls).HowItEnded(),
            NewtonSearch::kTooManySteps);
  const auto nowhere = [](NewtonSearch& search, double x) { search.Tell(kMissing, {&x, 1}, {&x, 1}); };
  EXPECT_EQ(run({}, nowhere).HowItEnded(), NewtonSearch::kNoValue);
}

// The minimum is at -2 for both variables, but one has a bound.
TEST(NewtonSearch, OptimizesFreeVariablesAtABound) {
  // At y = 0 the best x is 0. A search that took the full Newton step to (-2, -2) and merely
  // clipped y would leave x at -2; x has to be optimized with y held at its bound.
  NewtonSearch search({1, 1}, {.lower = {-9, 0}});
  while (search.IsRunning()) {
    const double x = search.Point()[0], y = search.Point()[1];
    const double gradient[] = {2 * (x - y), 2 * (y - x) + y + 2}, hessian[] = {2, -2, 3};
    search.Tell((x - y) * (x - y) + y * y / 2 + 2 * y + 1, gradient, hessian);
  }
  EXPECT_TRUE(search.HasConverged());
  EXPECT_NEAR(search.Best()[0], 0, 1e-6);
  EXPECT_NEAR(search.Best()[1], 0, 1e-6);
}

// The function isn't convex anywhere.
TEST(NewtonSearch, ReportsUnboundedFunctions) {
  NewtonSearch search({1}, {.lower = {1e-8}, .upper = {10}});
  while (search.IsRunning()) {
    // The Hessian is negative, so a plain Newton step leads uphill: at x = 1 it is -0.5 / -0.5 =
    // 1, towards 2. The search must go down regardless.
    const double x = search.Point()[0], gradient[] = {0.5 / x}, hessian[] = {-0.5 / x / x};
    search.Tell(std::log(x) / 2, gradient, hessian);
  }
  EXPECT_FALSE(search.HasConverged());
  EXPECT_LT(search.Best()[0], 0.1);
}

// With minimal overdispersion the negative binomial distribution equals the Poisson distribution.
TEST(Likelihoods, OfNegativeBinomialCountsApproachPoisson) {
  for (const double count : {0.0, 1.0, 7.0, 2.5}) {
    const Family family{Family::kNegativeBinomial, {Link::kLog}}, poisson{Family::kPoisson, {Link::kLog}};
    const RowLikelihood found = LikelihoodOf(family, {count}, 0.9, 1e-8);
    const RowLikelihood expected = LikelihoodOf(poisson, {count}, 0.9, 1);
    const double mean = std::exp(0.9);
    EXPECT_NEAR(found.value, expected.value, 1e-6);
    EXPECT_NEAR(found.slope, expected.slope, 1e-6);
    // The limit of the scale's slope as the scale goes to 0. For a count of 0 it is 2.46² / 2,
    // about 3.02. Terms with 1 / scale, here 1e8, nearly cancel, so this is where lost digits
    // would show.
    EXPECT_NEAR(found.scaleSlope, ((count - mean) * (count - mean) - count) / 2, 1e-6);
  }
}

// For various responses and predictors.
TEST(Likelihoods, AreTheSameInBatches) {
  // Not a multiple of 2, 4 or 8, so that a loop over vectors has rows left at the end. As 37 is
  // prime, i * 17 % 37 takes every value from 0 to 36 once and mixes small and large responses
  // with the predictors.
  constexpr std::size_t kCount = 37;
  const Family families[] = {{Family::kNormal, {Link::kIdentity}},
                             {Family::kPoisson, {Link::kLog}},
                             {Family::kExponential, {Link::kLog}},
                             {Family::kGamma, {Link::kLog}}};
  std::vector<double> predictors(kCount), responses(kCount);
  for (std::size_t i = 0; i < kCount; ++i) {
    predictors[i] = static_cast<double>(i) - 18;
    responses[i] = std::exp2(static_cast<double>(i * 17 % kCount) - 12.3);
  }
  for (const Family& family : families) {
    SCOPED_TRACE(family.kind);
    // Zero is a valid response for the other three families, but the gamma likelihood needs its
    // logarithm.
    responses[0] = family.kind == Family::kGamma ? 1 : 0;
    constexpr double kScale = 1.7;
    std::vector<double> found[6];
    for (std::vector<double>& column : found) column.resize(kCount);
    ASSERT_TRUE(FindLikelihoods(family, predictors.data(), responses.data(), kCount, kScale,
                                {found[0].data(), found[1].data(), found[2].data(), found[3].data(),
                                 found[4].data(), found[5].data()}));
    for (std::size_t i = 0; i < kCount; ++i) {
      const RowLikelihood its = LikelihoodOf(family, {responses[i]}, predictors[i], kScale);
      const double expected[] = {its.value,      its.slope,          its.curvature,
                                 its.scaleSlope, its.scaleCurvature, its.mixed};
      // Without a scale only value, slope and curvature are defined; the other columns aren't
      // compared.
      for (std::size_t k = 0; k < (family.HasScale() ? 6 : 3); ++k) {
        // Relative to the value as well, because a small derivative can be the difference of large
        // terms.
        EXPECT_NEAR(found[k][i], expected[k], 1e-13 * (1 + std::abs(expected[k]) + std::abs(its.value)))
            << i << ", " << k;
      }
    }
  }
  // A combination without a batch version is refused. With null pointers and no rows, the answer
  // has to come from family and link alone.
  EXPECT_FALSE(FindLikelihoods({Family::kGamma, {Link::kIdentity}}, nullptr, nullptr, 0, 1, {}));
}

// Where the mean of a row can't be represented, a search must not take the likelihood for constant.
TEST(Likelihoods, ArentFiniteForExtremePredictors) {
  // exp(800) overflows and exp(-800) becomes 0, by which the response is divided. Limiting the
  // predictor would give finite values that no longer change with it.
  const std::pair<Family::Kind, double> extremes[] = {
      {Family::kPoisson, 800}, {Family::kExponential, -800}, {Family::kGamma, -800}};
  for (const auto& [kind, predictor] : extremes) {
    const double response = 3;
    double found[6];
    ASSERT_TRUE(FindLikelihoods({kind, {Link::kLog}}, &predictor, &response, 1, 1.7,
                                {found, found + 1, found + 2, found + 3, found + 4, found + 5}));
    EXPECT_FALSE(std::isfinite(found[0])) << kind;
  }
}

}  // namespace
}  // namespace zolt
