#include "numeric/statistics/parameter_test.h"

#include <cmath>
#include <limits>

#include "host/api/missing.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

double Probability(double statistic, double df) {
  const double square = statistic * statistic;
  if (IsMissing(df)) return square < 0x1p-53 ? 1 : zpgx2(square, 1);
  const double probability = zprbf(square, 1, df);
  return probability < 0 ? kMissing : probability;
}

double Quantile(double probability, double df) {
  if (IsMissing(df)) return zprobit(probability);
  double quantile = kMissing;
  return zqt(&quantile, probability, df) == 0 ? quantile : kMissing;
}

}  // namespace

ParameterTest TestParameter(double estimate, double standardError, double df, double alpha) {
  const auto isZero = [](double value) { return std::abs(value) <= std::numeric_limits<double>::min(); };
  if (IsMissing(estimate) || IsMissing(standardError) || (isZero(estimate) && isZero(standardError))) {
    return {kMissing, kMissing, kMissing, kMissing};
  }
  if (isZero(standardError)) return {skMissVal('I'), 0, skMissVal('M'), skMissVal('I')};

  const double statistic = estimate / standardError;
  ParameterTest test{statistic, Probability(statistic, df), kMissing, kMissing};
  if (IsMissing(alpha)) return test;
  const double width = Quantile(1 - alpha / 2, df) * standardError;
  if (!IsMissing(width)) {
    test.lower = estimate - width;
    test.upper = estimate + width;
  }
  return test;
}

}  // namespace zolt
