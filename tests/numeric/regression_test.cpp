// Certified estimates, from plain cross-products.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "numeric/linear/cross_products.h"
#include "numeric/linear/least_squares.h"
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

// Levels of stores lie in regions, which come before them, and some explain a column behind them. Each store
// knows a few of many clerks. In one range columns are swept one after the other, whatever they are.
TEST(Regression, ManyLevelsAreFittedAsFewAre) {
  constexpr std::int32_t kRegions = 5, kStores = 400, kClerks = 150;
  constexpr std::int32_t kColumns = 1 + kRegions + 1 + kStores + 2 + kClerks;
  constexpr std::int32_t kFirstStore = 2 + kRegions, kLast = kFirstStore + kStores, kFirstClerk = kLast + 2;
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  LeastSquaresProblem problem{
      .columns = kColumns, .products = std::vector<double>(PackedRow(kColumns + 1)), .hasIntercept = true};
  CrossProducts products(kColumns + 1, problem.products.data());
  for (int i = 0; i < 3000; ++i) {
    const int store = static_cast<int>(engine() % (kStores - 1));  // the last one has no row
    std::vector<double> row(kColumns + 1);
    row[0] = row[1 + store % kRegions] = row[kFirstStore + store] = 1;
    row[1 + kRegions] = normal(engine);
    row[kLast] = store % 3;
    row[kLast + 1] = normal(engine) + store % 7;
    const int clerk = static_cast<int>(engine() % kClerks);
    row[static_cast<std::size_t>(kFirstClerk + clerk)] = 1;
    row[kColumns] = row[1 + kRegions] + row[kLast + 1] + store % 11 + clerk % 5 + normal(engine);
    products.Add(row.data());
  }
  products.Finish();
  const ColumnRange ranges[] = {{0, 1},     {1, kRegions},  {1 + kRegions, 1},     {kFirstStore, kStores},
                                {kLast, 1}, {kLast + 1, 1}, {kFirstClerk, kClerks}};
  const LinearFit expected = FitLeastSquares(problem);
  const auto expectSame = [&](const LinearFit& found) {
    EXPECT_EQ(found.isEstimated, expected.isEstimated);
    EXPECT_EQ(found.rank, 1 + (kRegions - 1) + 1 + (kStores - 1 - kRegions) + 1 + (kClerks - 1));
    EXPECT_NEAR(found.totalSS, expected.totalSS, 1e-9 * expected.totalSS);
    EXPECT_NEAR(found.errorSS, expected.errorSS, 1e-9 * expected.errorSS);
    double error = 0;
    for (int i = 0; i <= kColumns; ++i) {
      for (int j = 0; j <= i; ++j) {
        if (found.shape.AreApart(i, j)) continue;
        const double other = expected.Element(i, j);
        error = std::max(error, std::abs(found.Element(i, j) - other) / std::max(std::abs(other), 1.0));
      }
    }
    EXPECT_LT(error, 1e-9);
    ASSERT_EQ(found.explained.size(), expected.explained.size());
    for (std::size_t i = 0; i < found.explained.size(); ++i) {
      EXPECT_EQ(found.explained[i].column, expected.explained[i].column);
      for (std::size_t k = 0; k < found.explained[i].shares.size(); ++k) {
        EXPECT_NEAR(found.explained[i].shares[k], expected.explained[i].shares[k], 1e-9);
      }
    }
  };
  expectSame(FitLeastSquares(problem, ranges));

  const PackedShape apart{ranges[3]};
  std::vector<double> kept;
  for (int i = 0; i <= kColumns; ++i) {
    for (int j = 0; j <= i; ++j) {
      if (!apart.AreApart(i, j)) kept.push_back(problem.products[PackedPlace(i, j)]);
    }
  }
  problem.products = kept;
  problem.shape = apart;
  expectSame(FitLeastSquares(problem, ranges));
}

}  // namespace
}  // namespace zolt
