// Certified estimates, from plain cross-products.
#include <gtest/gtest.h>

#include <cmath>

#include "numeric/linear/cross_products.h"
#include "numeric/linear/sweep.h"
#include "tests/numeric/dense.h"
#include "tests/numeric/nist_regression.h"

namespace zolt {
namespace {

TEST(Regression, CertifiedEstimates) {
  for (const nist::Regression& data : nist::kRegressions) {
    SCOPED_TRACE(data.name);
    const int parameters = static_cast<int>(data.estimates.size()), n = parameters + 1;
    std::vector<double> matrix(PackedRow(n));
    CrossProducts products(n, matrix.data());
    for (std::vector<double> row : data.rows) {
      if (data.HasIntercept()) row.insert(row.begin(), 1);
      EXPECT_TRUE(products.Add(row.data()));
    }
    products.Finish();
    const double total = matrix.back();
    SweepParms parms;
    parms.n = n;
    parms.matrix = matrix.data();
    SweepObject object(parms);
    object.Sweep(0, parameters);

    EXPECT_EQ(std::string(object.Flags(), parameters), std::string(parameters, '1'));
    const double* response = matrix.data() + PackedRow(parameters);
    for (int i = 0; i < parameters; ++i) {
      const double digits = -std::log10(std::abs(response[i] / data.estimates[i] - 1));
      EXPECT_GE(digits, data.digits) << "estimate " << i << ": " << response[i];
    }
    const double freedom = static_cast<double>(data.rows.size() - parameters);
    const double residuals = freedom * data.residualDeviation * data.residualDeviation;
    EXPECT_NEAR(response[parameters], residuals, 1e-7 * residuals + 1e-14 * total);
  }
}

}  // namespace
}  // namespace zolt
