// The special functions against values of forty digits, and what they do at the edges of their domains.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <limits>
#include <string>

#include "host/api/missing.h"
#include "numeric/distributions/bessel.h"
#include "numeric/distributions/elementary.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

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

TEST(SpecialFunctions, Values) {
  for (const ValueRow& row : kValues) {
    const double value = Evaluate(row.function, row.x, row.y);
    // erfc of 25 is e^-625 and something, and that power keeps a rounding error of 625.
    const double tolerance = row.function == "zferfc" ? 6e-14 : 1e-14;
    EXPECT_NEAR(value, row.value, tolerance * std::fabs(row.value))
        << row.function << ' ' << row.x << ' ' << row.y;
  }
}

}  // namespace
}  // namespace zolt
