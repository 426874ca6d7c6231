// The distributions and special functions against values of forty digits, and what they do at the edges of
// their domains.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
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

namespace zolt {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

struct TailsRow {
  std::string distribution;
  double x;
  double a, b, nc;
  double logLower, logUpper, logDensity;
};
const TailsRow kTails[] = {
#define TAILS
#include "references.inc"
#undef TAILS
};

struct Logs {
  double lower, upper, density;
};

// Asks for the logarithms at x with request 1, or for x with request 4 or 8.
Logs Ask(const TailsRow& row, int request, double p, double q, std::int32_t* status) {
  if (row.distribution == "gamma") {
    GammaDistRecord r{};
    r.flags = request, r.x = row.x, r.shape = row.a, r.prob = p, r.upperProb = q;
    *status = zloggam(&r);
    return {r.logCdf, r.logSdf, r.logPdf};
  }
  if (row.distribution == "beta") {
    BetaDistRecord r{};
    r.flags = request, r.x = row.x, r.a = row.a, r.b = row.b, r.prob = p, r.upperProb = q;
    *status = zlogbet(&r);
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
  Logs logs;
  *status = zlognrm(row.x, &logs.lower, &logs.upper, &logs.density);
  return logs;
}

void ExpectClose(double actual, double expected, double tolerance) {
  EXPECT_LE(std::fabs(actual - expected), tolerance * std::max(1.0, std::fabs(expected)))
      << actual << " for " << expected;
}

std::string Describe(const TailsRow& row) {
  return testing::PrintToString(std::tuple(row.distribution, row.x, row.a, row.b, row.nc));
}

TEST(Distributions, LogTailsAndDensities) {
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

TEST(Distributions, QuantilesHaveTheTailsAskedFor) {
  for (const TailsRow& row : kTails) {
    if (row.distribution == "normal") continue;
    SCOPED_TRACE(Describe(row));
    const double p = std::exp(row.logLower), q = std::exp(row.logUpper);
    std::int32_t status;
    if (p > 1e-300 && p < 0.999999989) {
      const Logs logs = Ask(row, 4, p, 0, &status);
      EXPECT_EQ(status, 0);
      ExpectClose(logs.lower, row.logLower, 1e-11);
    }
    if (q > 1e-300 && q < 1) {
      const Logs logs = Ask(row, 8, 0, q, &status);
      EXPECT_EQ(status, 0);
      ExpectClose(logs.upper, row.logUpper, 1e-11);
    }
  }
}

struct Quantile {
  double p, df, x;
};

TEST(Distributions, NormalQuantiles) {
  const Quantile cases[] = {{0.975, 0, 1.9599639845400536},    {0.5000001, 0, 2.5066282733116488e-07},
                            {0.01, 0, -2.3263478740408408},    {1e-16, 0, -8.2220822161304348},
                            {9.9e-17, 0, -8.2232871562020762}, {1e-300, 0, -37.047096299361201},
                            {5e-324, 0, -38.467405617144337},  {0, 0, -37.64030867301702},
                            {1, 0, 7.941345326170997}};
  for (const Quantile& c : cases) EXPECT_NEAR(zprobit(c.p), c.x, 3e-15 * std::fabs(c.x)) << c.p;
  EXPECT_TRUE(std::isnan(zprobit(-0.1)) && std::isnan(zprobit(1.5)));
}

TEST(Distributions, StudentQuantiles) {
  // R's qt, but the median's neighbour, which is a tangent, and the normal quantile for the largest df.
  const Quantile cases[] = {{1e-100, 1, -3.1830988618379068e+99},
                            {0.025, 1, -12.706204736174707},
                            {0.4999, 1, -0.00031415927569437032},
                            {0.025, 10, -2.2281388519862744},
                            {0.7, 10, 0.54152803875501576},
                            {0.995, 3e6, 2.5758309423990813},
                            {0.7, 1e10, 0.52440051272475585},
                            {0.975, 1e100, 1.9599639845400536},
                            {0.5, 0.3, 0}};
  for (const Quantile& c : cases) {
    double t;
    EXPECT_EQ(zqt(&t, c.p, c.df), 0);
    EXPECT_NEAR(t, c.x, 1e-13 * std::fabs(c.x)) << c.p << ' ' << c.df;
  }
  double t = 7;
  for (const auto& [p, df] :
       {std::pair(0.0, 5.0), {1.0, 5.0}, {0.3, 0.0}, {kMissing, 5.0}, {0.3, kMissing}}) {
    EXPECT_EQ(zqt(&t, p, df), 1);
  }
  EXPECT_EQ(t, 7);
}

TEST(Distributions, ChiSquareQuantiles) {
  // R's qchisq.
  const Quantile cases[] = {{0.95, 1, 3.841458820694124},
                            {0.05, 10, 3.9402991361190605},
                            {0, 5, 0},
                            {1e-9, 0.2, 1.2146096724815936e-90},
                            {0.5, 1e9, 999999999.33333337}};
  for (const Quantile& c : cases) {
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
  EXPECT_EQ(zqcl(&x, 0.99999999, 5), 1);
  EXPECT_EQ(zqc(&x, 0.99999999, 5), 0);
}

// What a p-value is for arguments at the edges; every failure is a missing value or -1.
TEST(Distributions, PValues) {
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
                             {zprbf(kMissing, 2, 3), kMissing},
                             {zprbf(1, 2, kMissing), kMissing},
                             {zprbf(2.2281388519862744 * 2.2281388519862744, 1, 10), 0.05},
                             {zprbf(1.9599639845400536 * 1.9599639845400536, 1, 1e100), 0.05}};
  for (const auto& [actual, expected] : cases) {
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
    EXPECT_EQ(std::bit_cast<std::uint64_t>(prob), std::bit_cast<std::uint64_t>(c.prob));
  }
}

}  // namespace
}  // namespace zolt
