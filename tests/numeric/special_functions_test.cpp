// Special functions, compared with values of forty digits, and at the edges of their domains.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <string>

#include "host/api/missing.h"
#include "numeric/distributions/bessel.h"
#include "numeric/distributions/elementary.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

// A function with its arguments and the expected value.
struct ValueRow {
  std::string function;
  double x, y;
  double value;
};
const ValueRow kValues[] = {
#define VALUES
#include "references.inc"
#undef VALUES
};

double Evaluate(const std::string& function, double x, double y) {
  double value = -1;
  std::int32_t status = 0;
  if (function == "zlgamma") value = zlgamma(x);
  if (function == "zlbeta") value = zlbeta(x, y);
  if (function == "zferfc") value = zferfc(x);
  if (function == "zexpm1") value = zexpm1(x);
  if (function == "ztigama") value = ztigama(x, &status);
  if (function == "zdigama") status = zdigama(x, &value);
  if (function == "zdigamadiff") status = zdigamadiff(x, y, &value);
  if (function == "zmillsr") status = zmillsr(x, &value);
  if (function == "zibess") {
    BesselRecord r{};
    r.x = x, r.nu = y, r.mode = 2;
    status = zibess(&r);
    value = r.value;
  }
  EXPECT_EQ(status, 0);
  return value;
}

TEST(SpecialFunctions, MatchReferenceValues) {
  for (const ValueRow& row : kValues) {
    const double value = Evaluate(row.function, row.x, row.y);
    // erfc(25) contains e^-625, which multiplies rounding errors by 625.
    const double tolerance = row.function == "zferfc" ? 6e-14 : 1e-14;
    EXPECT_NEAR(value, row.value, tolerance * std::fabs(row.value))
        << row.function << ' ' << row.x << ' ' << row.y;
  }
}

// Exact results, and the return values outside the domains.
TEST(SpecialFunctions, AreExactAtTheEdgesOfTheirDomains) {
  EXPECT_EQ(zlgamma(1), 0);
  EXPECT_EQ(zlgamma(2), 0);
  for (const double x : {0.0, -2.5, 1e-310}) EXPECT_EQ(zlgamma(x), -99);
  for (const double x : {0.0, -1.0, 1e-310}) EXPECT_EQ(zlbeta(x, 3), 99);
  EXPECT_EQ(zlbeta(0.3, 40), zlbeta(40, 0.3));
  EXPECT_TRUE(std::isnan(zlbeta(1, kMissing)) && std::isnan(zlbeta(kMissing, 1)));

  double value;
  std::int32_t status;
  for (const double pole : {0.0, -3.0, -1e17}) {
    EXPECT_EQ(zdigama(pole, &value), 1);
    EXPECT_TRUE(IsMissing(value));
    EXPECT_EQ(ztigama(pole, &status), -1e35);
    EXPECT_EQ(status, 1);
    EXPECT_EQ(zdigamadiff(pole, 25, &value), 1);
    EXPECT_EQ(value, 0);
  }
  EXPECT_EQ(zdigamadiff(5, 5 + 1e-13, &value), 0);
  EXPECT_EQ(value, 0);

  EXPECT_EQ(zferf(0), 0);
  EXPECT_EQ(zferfc(0), 1);
  EXPECT_EQ(zferfc(26.62), 0);
  EXPECT_EQ(zferfc(-26.62), 2);
  EXPECT_EQ(zferf(-0.3), -zferf(0.3));
  EXPECT_NEAR(zferf(2), 0.9953222650189527, 1e-16);
  EXPECT_EQ(zprbnrm(0), 0.5);
  EXPECT_EQ(zprbnrm(8), 0.9999999999999993);
  EXPECT_EQ(zprbnrm(-37.64030867301702), 0);
  EXPECT_GT(zprbnrm(-37.64), 0);

  EXPECT_NEAR(DiffNormal(1.00005, 1, 0.00005), 1.2098233762551645e-05, 1e-20);
  EXPECT_NEAR(DiffNormal(9, 8, 1), 6.2198319858658303e-16, 1e-29);
  EXPECT_EQ(zprbigs(0, 2), 0);
  EXPECT_NEAR(zprbigs(1, 2), 0.62769783815525282, 1e-15);
  EXPECT_NEAR(zprbigs(1.1, 1e6), 1, 1e-15);
  EXPECT_EQ(zprbigs(3, 0), 1);
}

TEST(SpecialFunctions, IncludeMultivariateGammaAndBeta) {
  double value = 7, a, b, both;
  EXPECT_EQ(zlgammaMV(3.2, 4, &value), 0);
  EXPECT_NEAR(value,
              3 * std::log(std::numbers::pi) + zlgamma(3.2) + zlgamma(2.7) + zlgamma(2.2) + zlgamma(1.7),
              1e-14);
  EXPECT_EQ(zlgammaMV(3.2, 1, &value), 0);
  EXPECT_EQ(value, zlgamma(3.2));
  EXPECT_EQ(zlgammaMV(1, 3, &value), 1);
  EXPECT_TRUE(IsMissing(value));
  EXPECT_EQ(zlgammaMV(3, 0, &value), 1);

  EXPECT_EQ(zlbetaMV(4, 5.5, 3, &value), 0);
  zlgammaMV(4, 3, &a), zlgammaMV(5.5, 3, &b), zlgammaMV(9.5, 3, &both);
  EXPECT_EQ(value, a + b - both);
  EXPECT_EQ(zlbetaMV(4, 5.5, 1, &value), 0);
  EXPECT_EQ(value, zlbeta(4, 5.5));
  EXPECT_EQ(zlbetaMV(1, 5, 3, &value), 1);
  EXPECT_EQ(value, zlbeta(4, 5.5));
}

TEST(SpecialFunctions, ReportUndefinedPowers) {
  struct {
    double x, y, power;
    std::int32_t status;
  } const cases[] = {{2, 0, 1, 0},
                     {-2, 3, -8, 0},
                     {1, kMissing, 1, 0},
                     {0, 2.5, 0, 0},
                     {0.5, 2000, 0, 0},
                     {-1, -4, 1, 0},
                     {10, 400, 0, 1},
                     {0.1, -400, 0, 1},
                     {-8, 1 / 3.0, 0, 2},
                     {-1, 1e300, 0, 2},
                     {0, -1, 0, 3},
                     {0, 0, 0, 3},
                     {2, 0.5, 1.4142135623730951, 0}};
  for (const auto& c : cases) {
    std::int32_t status;
    const double power = zpower(&status, c.x, c.y);
    EXPECT_EQ(status, c.status) << c.x << ' ' << c.y;
    if (status == 0) {
      EXPECT_EQ(power, c.power) << c.x << ' ' << c.y;
    } else {
      EXPECT_TRUE(IsMissing(power));
    }
  }
  const double infinity = std::numeric_limits<double>::infinity();
  EXPECT_DOUBLE_EQ(zlnSumOfExp(1000, 1000), 1000 + std::log(2));
  EXPECT_EQ(zlnSumOfExp(0, 1000), 1000);
  EXPECT_EQ(zlnSumOfExp(-infinity, 3), 3);
  EXPECT_EQ(zlnSumOfExp(-infinity, -infinity), -infinity);
  EXPECT_EQ(zln1px(1e-12), 1e-12 - 5e-25);
}

TEST(SpecialFunctions, SupportAllModesOfTheBesselFunction) {
  struct {
    double x, nu;
    std::int32_t mode;
    double value;
    std::int32_t status;
  } const cases[] = {{0, 0, 0, 1, 0},
                     {0, 2, 0, 0, 0},
                     {0, 2, 2, -1.3407807929943e+154, 0},
                     {1, 0, 0, 1.2660658777520084, 0},
                     {1000, 1, 1, 0.01261093025692863, 0},
                     {1000, 1, 0, 995.62680863963998, 1},
                     {-1, 1, 0, std::numeric_limits<double>::lowest(), 1},
                     {1, -0.5, 2, std::numeric_limits<double>::lowest(), 1}};
  for (const auto& c : cases) {
    BesselRecord r{};
    r.x = c.x, r.nu = c.nu, r.mode = c.mode;
    EXPECT_EQ(zibess(&r), c.status);
    EXPECT_EQ(r.failed, c.status);
    EXPECT_NEAR(r.value, c.value, 1e-13 * std::fabs(c.value)) << c.x << ' ' << c.nu << ' ' << c.mode;
  }
}

}  // namespace
}  // namespace zolt
