// Distributions and special functions, compared with values of forty digits, and at the edges of their
// domains.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <string>
#include <tuple>
#include <utility>

#include "host/api/missing.h"
#include "numeric/distributions/beta_distribution.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/distributions/gamma_distribution.h"
#include "numeric/distributions/normal.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {

// A distribution with its parameters, and expected logarithms at x.
struct TailsRow {
  std::string distribution;
  double x;
  // The meaning depends on the distribution. Gamma has its shape in a, and beta uses a and b.
  // Chi-square has its degrees of freedom in a and the noncentrality in b. F has its two degrees
  // of freedom in a and b and the noncentrality in nc. Normal rows need none of them.
  double a, b, nc;
  double logLower, logUpper, logDensity;
};
// TAILS is defined only while references.inc is included, so that text can test for it and nothing
// further down can.
const TailsRow kTails[] = {
#define TAILS
#include "references.inc"
#undef TAILS
};

// Logarithms of the lower and upper probabilities and of the density.
struct Logs {
  double lower, upper, density;
};

// Requests the logarithms at x with request 1, or x itself with request 4 or 8.
Logs Ask(const TailsRow& row, int request, double p, double q, std::int32_t* status) {
  if (row.distribution == "gamma") {
    GammaDistRecord r{};
    // The record carries input and output. Callers fill in just the probability that their request
    // reads, p for 4 and q for 8, and pass 0 for the other. The logarithms returned come from this
    // same call, also if it had to solve for x.
    r.flags = request, r.x = row.x, r.shape = row.a, r.prob = p, r.upperProb = q;
    *status = zloggam(&r);
    return {r.logCdf, r.logSdf, r.logPdf};
  }
  if (row.distribution == "beta") {
    BetaDistRecord r{};
    r.flags = request, r.x = row.x, r.a = row.a, r.b = row.b, r.prob = p, r.upperProb = q;
    *status = zlogbet(&r);
    // Beta is evaluated again after a quantile request: the first call leaves the quantile in r.x,
    // and the second, with flags 1, yields the logarithms there. If the first call fails, its
    // status is kept and there is no second one.
    r.flags = 1;
    if (request > 1 && *status == 0) *status = zlogbet(&r);
    return {r.logCdf, r.logSdf, r.logPdf};
  }
  if (row.distribution == "chi-square") {
    CncRecord r{};
    r.request = request, r.x = row.x, r.df = row.a, r.nc = row.b, r.p = p, r.q = q;
    *status = zlogcnc(&r);
    return {r.logP, r.logQ, r.logDensity};
  }
  if (row.distribution == "F") {
    FncRecord r{};
    r.request = request, r.x = row.x, r.ndf = row.a, r.ddf = row.b, r.nc = row.nc, r.p = p, r.q = q;
    *status = zlogfnc(&r);
    return {r.logP, r.logQ, r.logDensity};
  }
  // Names that match nothing above end up here. zlognrm takes only x, so request, p and q are
  // ignored, which is why the quantile test skips normal rows.
  Logs logs;
  *status = zlognrm(row.x, &logs.lower, &logs.upper, &logs.density);
  return logs;
}

// The tolerance is relative for expected values beyond 1 in size and absolute below that. With
// 5e-14, an expected -700 may be off by 3.5e-11, but an expected -0.01 only by 5e-14. A NaN fails,
// since it makes the comparison false, and so do two equal infinities, as their difference is NaN.
void ExpectClose(double actual, double expected, double tolerance) {
  EXPECT_LE(std::fabs(actual - expected), tolerance * std::max(1.0, std::fabs(expected)))
      << actual << " for " << expected;
}

// gtest can print a tuple as a whole, so a failure names its row without an output operator for
// TailsRow.
std::string Describe(const TailsRow& row) {
  return testing::PrintToString(std::tuple(row.distribution, row.x, row.a, row.b, row.nc));
}

TEST(Distributions, HaveAccurateLogTailsAndDensities) {
  for (const TailsRow& row : kTails) {
    SCOPED_TRACE(Describe(row));
    std::int32_t status;
    const Logs logs = Ask(row, 1, 0, 0, &status);
    EXPECT_EQ(status, 0);
    ExpectClose(logs.lower, row.logLower, 5e-14);
    ExpectClose(logs.upper, row.logUpper, 5e-14);
    ExpectClose(logs.density, row.logDensity, 5e-14);
  }
}

TEST(Distributions, HaveQuantilesThatMatchTheirTails) {
  for (const TailsRow& row : kTails) {
    if (row.distribution == "normal") continue;
    SCOPED_TRACE(Describe(row));
    const double p = std::exp(row.logLower), q = std::exp(row.logUpper);
    std::int32_t status;
    // Far tails are left out because their exponential underflows: exp(-800) is 0, which request 4
    // refuses. The upper bound stays below 0.99999999, which it refuses as well.
    if (p > 1e-300 && p < 0.999999989) {
      const Logs logs = Ask(row, 4, p, 0, &status);
      EXPECT_EQ(status, 0);
      ExpectClose(logs.lower, row.logLower, 1e-11);
    }
    // Request 8 takes small upper probabilities, so no bound just below 1 is needed here. Exactly
    // 1 is left out, as most records refuse it.
    if (q > 1e-300 && q < 1) {
      const Logs logs = Ask(row, 8, 0, q, &status);
      EXPECT_EQ(status, 0);
      ExpectClose(logs.upper, row.logUpper, 1e-11);
    }
  }
}

// A probability, the degrees of freedom and the expected quantile.
struct Quantile {
  // The normal quantiles have no use for df and leave it at 0.
  double p, df, x;
};

TEST(Distributions, HaveAccurateNormalQuantiles) {
  const Quantile cases[] = {{0.975, 0, 1.9599639845400536},    {0.5000001, 0, 2.5066282733116488e-07},
                            {0.01, 0, -2.3263478740408408},    {1e-16, 0, -8.2220822161304348},
                            {9.9e-17, 0, -8.2232871562020762}, {1e-300, 0, -37.047096299361201},
                            {5e-324, 0, -38.467405617144337},  {0, 0, -37.64030867301702},
                            {1, 0, 7.941345326170997}};
  // The tolerance is relative, so the quantile near the median, about 2.5e-07, must be as precise
  // as the large ones. Both ends have finite results. The one for p = 0 is -37.64, which lies
  // above the -38.47 for the smallest positive p, so the function isn't monotonic there.
  for (const Quantile& c : cases) EXPECT_NEAR(zprobit(c.p), c.x, 3e-15 * std::fabs(c.x)) << c.p;
  EXPECT_TRUE(std::isnan(zprobit(-0.1)) && std::isnan(zprobit(1.5)));
}

TEST(Distributions, HaveAccurateStudentQuantiles) {
  // R's qt, except for the neighbour of the median, which is a tangent, and the normal quantile for the
  // largest df.
  const Quantile cases[] = {{1e-100, 1, -3.1830988618379068e+99},
                            {0.025, 1, -12.706204736174707},
                            {0.4999, 1, -0.00031415927569437032},
                            {0.025, 10, -2.2281388519862744},
                            {0.7, 10, 0.54152803875501576},
                            {0.995, 3e6, 2.5758309423990813},
                            {0.7, 1e10, 0.52440051272475585},
                            {0.975, 1e100, 1.9599639845400536},
                            {1e-300, 1e16, -37.047096299361201},
                            {1e-40, 1e140, -13.310921371425172},
                            {0.5, 0.3, 0}};
  for (const Quantile& c : cases) {
    double t;
    EXPECT_EQ(zqt(&t, c.p, c.df), 0);
    // The tolerance shrinks with the expected value. For the median, where 0 is expected, it is 0
    // and the result must be exact.
    EXPECT_NEAR(t, c.x, 1e-13 * std::fabs(c.x)) << c.p << ' ' << c.df;
  }
  // The 7 is a marker: a refused call returns 1 and must leave the output alone, which the check
  // after the loop confirms. Unlike zprobit, zqt refuses the probabilities 0 and 1.
  double t = 7;
  for (const auto& [p, df] :
       {std::pair(0.0, 5.0), {1.0, 5.0}, {0.3, 0.0}, {kMissing, 5.0}, {0.3, kMissing}}) {
    EXPECT_EQ(zqt(&t, p, df), 1);
  }
  EXPECT_EQ(t, 7);
}

TEST(Distributions, HaveAccurateChiSquareQuantiles) {
  // R's qchisq.
  const Quantile cases[] = {{0.95, 1, 3.841458820694124},
                            {0.05, 10, 3.9402991361190605},
                            {0, 5, 0},
                            {1e-9, 0.2, 1.2146096724815936e-90},
                            {0.5, 1e9, 999999999.33333337}};
  for (const Quantile& c : cases) {
    // Both functions have the same signature and must agree on these cases; they differ only in
    // how close to 1 the probability may come, as the last two checks of this test show.
    for (const auto quantile : {zqc, zqcl}) {
      double x;
      EXPECT_EQ(quantile(&x, c.p, c.df), 0);
      EXPECT_NEAR(x, c.x, 1e-13 * c.x) << c.p << ' ' << c.df;
    }
  }
  double x = 7;
  for (const auto& [p, df] :
       {std::pair(-0.1, 5.0), {0.9999999999999, 5.0}, {0.5, 0.0}, {0.5, 1e17}, {0.5, kMissing}}) {
    EXPECT_EQ(zqc(&x, p, df), 1);
    EXPECT_EQ(zqcl(&x, p, df), 1);
  }
  // zqcl already refuses this probability, while zqc still accepts it. Closer to 1, at
  // 0.9999999999999, both refuse.
  EXPECT_EQ(zqcl(&x, 0.99999999, 5), 1);
  EXPECT_EQ(zqc(&x, 0.99999999, 5), 0);
}

// P-values for arguments at the edges; failures are missing values or -1.
TEST(Distributions, HavePValuesAtTheEdges) {
  // zprbf tells its failures apart: -1 for an argument out of range and -2 for a missing one. The
  // last two rows use the fact that F with one numerator degree of freedom is the square of
  // Student's t, so the squared 0.975 quantile must have the p-value 0.05.
  const double cases[][2] = {{zpgx2(0, 0), 0},
                             {zpgx2(0, 3), 1},
                             {zpgx2(-1, 3), kMissing},
                             {zpgx2f(kMissing, 3), kMissing},
                             {zpgx2DF1(-1), 1},
                             {zpgx2f(3, kMissing), kMissing},
                             {zpgx2DF1(3.841458820694124), 0.05},
                             {zpgx2f(8, 1), 0.004677734981047265},
                             {zpgx2f(136000, 136000), 0.49949004202227343},
                             {zprbf(0, 3, 5), 1},
                             {zprbf(kInfinity, 1, 10), 0},
                             {zprbf(1, 0, 5), -1},
                             {zprbf(-0.5, 2, 3), -1},
                             {zprbf(1, 2, 0), -1},
                             {zprbf(kMissing, 2, 3), -2},
                             {zprbf(1, 2, kMissing), -2},
                             {zprbf(2.2281388519862744 * 2.2281388519862744, 1, 10), 0.05},
                             {zprbf(1.9599639845400536 * 1.9599639845400536, 1, 1e100), 0.05}};
  for (const auto& [actual, expected] : cases) {
    // Missing values have to match as such, before any arithmetic is done with them. For the
    // others, an expected 0 makes the tolerance 0 and so demands an exact result.
    EXPECT_EQ(IsMissing(actual), IsMissing(expected));
    if (IsMissing(expected)) continue;
    EXPECT_NEAR(actual, expected, 1e-13 * std::fabs(expected));
  }
  struct {
    double f, ndf;
    std::int32_t status;
    double prob;
  } const statuses[] = {
      {1, 0, -1, kMissing}, {kMissing, 2, -2, kMissing}, {kInfinity, 2, 0, kMissing}, {0, 2, 0, 1}};
  for (const auto& c : statuses) {
    double prob;
    EXPECT_EQ(zprbfNew(&prob, c.f, c.ndf, 3), c.status);
    // Comparing bits demands exactly kMissing, not just something that counts as missing. An
    // infinite f gives a missing probability here although the status is 0, whereas zprbf returns
    // 0 for it.
    EXPECT_EQ(std::bit_cast<std::uint64_t>(prob), std::bit_cast<std::uint64_t>(c.prob));
  }
}

// Probabilities and density themselves, not their logarithms.
struct Plain {
  std::int32_t status;
  double lower, upper, density;
};

// The results are listed as status, lower, upper and density. For shape 3 at x = 2 the density is
// x * x * exp(-x) / 2 = 0.2707. Refused arguments have status 1, -2 for both probabilities and the
// density 0.
TEST(Distributions, ComputeGammaProbabilitiesAndDensities) {
  struct {
    double x, shape;
    Plain result;
  } const cases[] = {{2, 3, {0, 0.32332358381693654, 0.6766764161830635, 0.2706705664732254}},
                     {4, 0.5, {0, 0.9953222650189527, 0.004677734981047265, 0.005166746338523012}},
                     {1e9, 1e9, {0, 0.5000042052208723, 0.4999957947791277, 1.2615662609049495e-05}},
                     {5, 0, {0, 1, 0, 0}},
                     {0, 1, {0, 0, 1, 1}},
                     {0, 0.5, {0, 0, 1, 0}},
                     {-1, 2, {1, -2, -2, 0}},
                     {1, -2, {1, -2, -2, 0}},
                     {kMissing, 2, {1, -2, -2, 0}},
                     {kInfinity, 2, {0, 1, 0, 0}}};
  for (const auto& c : cases) {
    Plain result;
    result.status = zigamma(c.x, c.shape, &result.lower, &result.upper, &result.density);
    EXPECT_EQ(result.status, c.result.status);
    // Only the upper probability has a relative tolerance, so that small tails are checked to as
    // many digits as large ones. Its expected value can be -2, hence the fabs.
    EXPECT_NEAR(result.lower, c.result.lower, 1e-14) << c.x << ' ' << c.shape;
    EXPECT_NEAR(result.upper, c.result.upper, 1e-14 * std::fabs(c.result.upper)) << c.x << ' ' << c.shape;
    EXPECT_NEAR(result.density, c.result.density, 1e-13 * c.result.density) << c.x << ' ' << c.shape;
  }
}

TEST(Distributions, ComputeBetaProbabilitiesAndDensities) {
  struct {
    double x, a, b;
    Plain result;
  } const cases[] = {{0.5, 1, 1, {0, 0.5, 0, 1}},
                     {0.5, 0.5, 0.5, {0, 0.5, 0, 0.6366197723675814}},
                     {0, 2, 3, {0, 0, 0, 0}},
                     {1, 2, 3, {0, 1, 0, 0}},
                     {0.4, 1e6, 1e6, {0, 0, 0, 0}},
                     {0.6, 1e6, 1e6, {0, 1, 0, 0}},
                     {0.5, 0x1p53, 0x1p53, {0, 0.5, 0, 107090252.95724009}},
                     {0.5, 0x1.0000000000001p53, 3, {1, 7, 0, 7}},
                     {1.5, 2, 3, {-1, -1, 0, 0}},
                     {0.5, 0, 3, {-1, -1, 0, 0}},
                     {0.5, 1e-100, 1e-80, {-1, -1, 0, 0}},
                     {kMissing, 2, 3, {-1, -1, 0, 0}},
                     {0.5, kMissing, 3, {-1, -1, 0, 0}}};
  for (const auto& c : cases) {
    // The sevens show which outputs a call has written. A shape just above 2 to the power of 53
    // gives status 1 and leaves them as they are, but status -1 comes with -1 and 0. The upper
    // probability isn't an output of zibeta and isn't compared.
    Plain result{0, 7, 0, 7};
    result.status = zibeta(c.x, c.a, c.b, &result.lower, &result.density);
    EXPECT_EQ(result.status, c.result.status) << c.x << ' ' << c.a;
    EXPECT_NEAR(result.lower, c.result.lower, 1e-15) << c.x << ' ' << c.a;
    EXPECT_NEAR(result.density, c.result.density, 1e-13 * c.result.density) << c.x << ' ' << c.a;
  }
  double x = 7;
  // Beta with both parameters 1 is the uniform distribution, so the quantile equals the
  // probability.
  EXPECT_EQ(zprobin(&x, 0.3, 1, 1), 0);
  EXPECT_NEAR(x, 0.3, 1e-16);
  EXPECT_EQ(zprobin(&x, 1, 2, 3), 0);
  EXPECT_EQ(x, 1);
  EXPECT_EQ(zprobin(&x, 1.2, 2, 3), 1);
  EXPECT_EQ(x, -1);
}

// At these ends the densities are finite and known in closed form. Beta with a = 1 and b = 3 has
// the density 3 at 0. Noncentral chi-square with 2 degrees of freedom has exp(-nc / 2) / 2, whose
// logarithm for nc = 4 is -2 - log(2).
TEST(Distributions, HaveLogDensitiesAtTheEndsOfTheirDomains) {
  double value = 7;
  EXPECT_EQ(zldngam(0, 1, &value), 0);
  EXPECT_EQ(value, 0);
  EXPECT_EQ(zldnbet(0, 1, 3, &value), 0);
  EXPECT_EQ(value, std::log(3));
  EXPECT_EQ(zldnbet(1, 3, 1, &value), 0);
  EXPECT_EQ(value, std::log(3));
  EXPECT_EQ(zldncnc(0, 2, 4, &value), 0);
  EXPECT_EQ(value, -2 - std::log(2));
  EXPECT_EQ(zldnfnc(0, 2, 5, 4, &value), 0);
  EXPECT_EQ(value, -2);
  // Where the density is 0 or infinite, its logarithm is reported as missing, but the call still
  // succeeds.
  EXPECT_TRUE(zldngam(0, 2, &value) == 0 && IsMissing(value));
  EXPECT_TRUE(zldnbet(0, 0.5, 3, &value) == 0 && IsMissing(value));
  EXPECT_TRUE(zldncnc(0, 3, 0, &value) == 0 && IsMissing(value));
  EXPECT_TRUE(zldnfnc(0, 1, 3, 0, &value) == 0 && IsMissing(value));
  // From here on the arguments are refused, and refused calls must not touch the output.
  value = 7;
  EXPECT_EQ(zldngam(-1, 2, &value), 1);
  EXPECT_EQ(zldngam(1, 0, &value), 1);
  EXPECT_EQ(zldnbet(2, 2, 2, &value), 1);
  EXPECT_EQ(zldncnc(1, 2, -1, &value), 1);
  EXPECT_EQ(zldnfnc(1, 2, 0, 0, &value), 1);
  EXPECT_EQ(zldncnc(5e-324, 2, 1, &value), 1);  // half of it is 0
  EXPECT_EQ(value, 7);
}

TEST(Distributions, ComputeNoncentralProbabilities) {
  double lower, upper;
  EXPECT_EQ(zplbcnc(10, 3, 5, &lower, &upper), 0);
  EXPECT_NEAR(lower, 0.7066486477774517, 1e-14);
  EXPECT_NEAR(lower + upper, 1, 1e-15);
  EXPECT_EQ(zplbcnc(0, 3, 5, &lower, &upper), 0);
  EXPECT_TRUE(lower == 0 && upper == 1);
  // On failure both probabilities become missing instead of keeping the values of the call before.
  EXPECT_EQ(zplbcnc(-1, 3, 5, &lower, &upper), 1);
  EXPECT_TRUE(IsMissing(lower) && IsMissing(upper));

  EXPECT_EQ(zplbfnc(2.5, 3, 20, 5, &lower), 0);
  EXPECT_NEAR(lower, 0.5163549992552664, 1e-14);
  EXPECT_EQ(zplbfnc(0, 3, 20, 5, &lower), 0);
  EXPECT_EQ(lower, 0);
  EXPECT_EQ(zplbfnc(1, 0, 20, 5, &lower), 1);
  EXPECT_EQ(lower, 0);

  EXPECT_EQ(zlogFNCApproxLarge(0, 3, 20, 0, &lower, &upper), 0);
  // The logarithm of a zero probability is expected as this large negative but finite number, not
  // as minus infinity.
  EXPECT_TRUE(lower == -1.3407807929942597e+154 && upper == 0);
  EXPECT_EQ(zlogFNCApproxLarge(3, 3, 1e17, 0, &lower, &upper), 0);
  // With so many denominator degrees of freedom, ndf * F is practically chi-square distributed
  // with ndf degrees of freedom: 3 * 3 = 9.
  EXPECT_NEAR(upper, std::log(zpgx2(9, 3)), 1e-13);
  EXPECT_EQ(zlogFNCApproxLarge(-1, 3, 20, 0, &lower, &upper), 1234567);
}

TEST(Distributions, ReportFailuresInTheirRecords) {
  const auto gamma = [](std::int32_t flags, double shape, double p) {
    GammaDistRecord r{};
    r.flags = flags, r.x = 7, r.shape = shape, r.prob = r.upperProb = p;
    // The pair's constructor takes r.x by reference and reads it after the call, whatever the
    // order in which the arguments are evaluated.
    return std::pair(zloggam(&r), r.x);
  };
  const auto chiSquare = [](std::int32_t request, double df, double p) {
    CncRecord r{};
    r.request = request, r.x = 7, r.df = df, r.p = r.q = p;
    return std::pair(zlogcnc(&r), r.x);
  };
  const auto f = [](std::int32_t request, double ndf, double p) {
    FncRecord r{};
    r.request = request, r.x = 7, r.ndf = ndf, r.ddf = 9, r.p = r.q = p;
    return std::pair(zlogfnc(&r), r.x);
  };
  // Status 1, with x still at the 7 that the lambdas put there.
  const std::pair<std::int32_t, double> unchanged(1, 7);
  // The lambdas have different types, and std::function gives them a common one for the list.
  for (const auto& ask : {std::function(gamma), std::function(chiSquare), std::function(f)}) {
    EXPECT_EQ(ask(0, 2, 0.5), unchanged);
    EXPECT_EQ(ask(16, 2, 0.5), unchanged);
    for (const double p : {0.0, -0.1, 0.99999999, kMissing}) EXPECT_EQ(ask(4, 2, p), unchanged);
    EXPECT_EQ(ask(4, 1e-10, 0.5), unchanged);
    EXPECT_EQ(ask(1, 1e-10, 0.5), unchanged);
    for (const auto& [shape, p] : {std::pair(2.0, 0.0), {2.0, 1.0}, {1e-10, 0.5}, {2.0, kMissing}}) {
      const auto [status, x] = ask(8, shape, p);
      // A refused request 8 overwrites x with a missing value, whereas requests 1 and 4 leave it
      // as it was.
      EXPECT_TRUE(status == 1 && IsMissing(x));
    }
  }

  // The result would overflow or underflow.
  for (const double nc : {0.0, 0.1}) {
    // Near 0 the lower probability behaves like x to the power of ndf / 2 = 0.015, so 1e-100 would
    // need an x of about 1e-6667. The upper one falls like x to the power of -ddf / 2 = -0.125,
    // which would need about 1e800.
    for (const auto& [request, ndf, ddf] : {std::tuple(4, 0.03, 1e5), {8, 3e3, 0.25}}) {
      FncRecord r{};
      r.request = request, r.ndf = ndf, r.ddf = ddf, r.nc = nc, r.p = r.q = 1e-100;
      EXPECT_EQ(zlogfnc(&r), 1) << request << ' ' << nc;
    }
  }

  const auto beta = [](std::int32_t flags, double x, double p) {
    BetaDistRecord r{};
    r.flags = flags, r.x = x, r.a = 1, r.b = 2, r.prob = r.upperProb = p;
    const std::int32_t status = zlogbet(&r);
    return std::pair(status, r.x);
  };
  // Unlike the other records, beta accepts the probabilities 0 and 1, as its domain has finite
  // ends. For the upper probability the ends are swapped.
  EXPECT_EQ(beta(4, 7, 0), std::pair(0, 0.0));
  EXPECT_EQ(beta(4, 7, 1), std::pair(0, 1.0));
  EXPECT_EQ(beta(8, 7, 0), std::pair(0, 1.0));
  EXPECT_EQ(beta(8, 7, 1), std::pair(0, 0.0));
  // With a = 1 and b = 2 the upper probability is the square of 1 - x, so x would have to be 1 -
  // 1e-15.
  EXPECT_EQ(beta(8, 7, 1e-30).first, 1);  // too close to 1
  EXPECT_EQ(beta(8, 7, 1.5).first, 1);
  EXPECT_EQ(beta(1, 1.5, 0.5).first, 1);
  EXPECT_EQ(beta(1, 1, 0.5).first, 1);  // the density is 0 there
  EXPECT_EQ(beta(1, 0, 0.5).first, 0);
}

TEST(Distributions, HaveMeansAndStandardDeviations) {
  FncRecord f{};
  f.request = 1, f.x = 1, f.ndf = 4, f.ddf = 10, f.nc = 3;
  EXPECT_EQ(zlogfnc(&f), 0);
  // The mean is ddf * (ndf + nc) / (ndf * (ddf - 2)), and the variance below also has ddf - 4 in
  // its denominator. So the mean exists only for ddf above 2 and the standard deviation only above
  // 4, which the calls with 3 and 2 check.
  EXPECT_DOUBLE_EQ(f.mean, 10 * 7 / (4 * 8.0));
  EXPECT_NEAR(f.sd * f.sd, 2 * (49 + 10 * 8) / (64 * 6.0) * 100 / 16, 1e-13);
  f.ddf = 3;
  EXPECT_EQ(zlogfnc(&f), 0);
  EXPECT_TRUE(!IsMissing(f.mean) && IsMissing(f.sd));
  f.ddf = 2;
  EXPECT_EQ(zlogfnc(&f), 0);
  EXPECT_TRUE(IsMissing(f.mean) && IsMissing(f.sd));

  CncRecord c{};
  c.request = 1, c.x = 1, c.df = 4, c.nc = 3;
  EXPECT_EQ(zlogcnc(&c), 0);
  // The mean is df + nc = 4 + 3, and the variance 2 * (df + 2 * nc) = 20.
  EXPECT_EQ(c.mean, 7);
  EXPECT_DOUBLE_EQ(c.sd, std::sqrt(20));

  BetaDistRecord b{};
  b.x = 0.5, b.a = 2, b.b = 3;
  EXPECT_EQ(zlogbet(&b), 0);
  // flags was 0 on entry: zlogbet takes that as request 1 and writes it back, while the other
  // records refuse 0.
  EXPECT_EQ(b.flags, 1);
  EXPECT_DOUBLE_EQ(b.mean, 0.4);
  EXPECT_DOUBLE_EQ(b.sd, 0.2);
}

}  // namespace
}  // namespace zolt
