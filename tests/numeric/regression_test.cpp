// Certified estimates, from simple cross products.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "numeric/linear/cross_products.h"
#include "numeric/linear/effect_tests.h"
#include "numeric/linear/least_squares.h"
#include "numeric/linear/selection.h"
#include "numeric/linear/sweep.h"
#include "tests/numeric/dense.h"
#include "tests/numeric/nist_regression.h"

namespace zolt {
namespace {

TEST(Regression, MatchesCertifiedEstimates) {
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

// Expects the general test of levels that no other effect contains.
void ExpectSameTest(const LinearFit& found, const LinearFit& expected, std::span<const ColumnRange> effects,
                    const ColumnRange& levels) {
  std::vector<TestedEffect> all;
  for (const ColumnRange& each : effects)
    all.push_back({each, each.first == levels.first ? EffectRelation::Tested : EffectRelation::Other});
  const HypothesisTest general = TestHypothesis(expected, TypeIIIHypothesis(expected, all));
  EXPECT_GT(general.df, 1);
  for (const LinearFit* const fit : {&found, &expected}) {  // in the second one, no levels are apart
    const std::optional<HypothesisTest> test = TestUncontained(*fit, all);
    ASSERT_TRUE(test);
    EXPECT_EQ(test->df, general.df);
    EXPECT_NEAR(test->ss, general.ss, 1e-7 * general.ss);
  }
}

// Order of the columns in a design.
struct Order {
  bool clerksFirst;      // before the stores, of which there are more
  bool clerksInRegions;  // so that earlier columns explain several stores
};

// Regions precede the stores, which are nested in them, and some stores explain a later column. Each store
// has a few of many clerks. In a single range, columns are swept one after the other, whatever they are.
class ManyLevels : public testing::TestWithParam<Order> {};

TEST_P(ManyLevels, AreFittedLikeFewLevels) {
  constexpr std::int32_t kRegions = 5, kStores = 400, kClerks = 150;
  constexpr std::int32_t kColumns = 1 + kRegions + 1 + kStores + 2 + kClerks;
  const auto [clerksFirst, clerksInRegions] = GetParam();
  const std::int32_t firstStore = 2 + kRegions + (clerksFirst ? kClerks : 0), last = firstStore + kStores;
  const std::int32_t firstClerk = clerksFirst ? 2 + kRegions : last + 2;
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  LeastSquaresProblem problem{
      .columns = kColumns, .products = std::vector<double>(PackedRow(kColumns + 1)), .hasIntercept = true};
  CrossProducts products(kColumns + 1, problem.products.data());
  for (int i = 0; i < 3000; ++i) {
    const int store = static_cast<int>(engine() % (kStores - 1));  // the last one has no rows
    std::vector<double> row(kColumns + 1);
    row[0] = row[1 + store % kRegions] = row[firstStore + store] = 1;
    row[1 + kRegions] = normal(engine);
    row[last] = store % 3;
    row[last + 1] = normal(engine) + store % 7;
    int clerk = static_cast<int>(engine() % kClerks);
    if (clerksInRegions) clerk += store % kRegions - clerk % kRegions;
    row[static_cast<std::size_t>(firstClerk + clerk)] = 1;
    row[kColumns] = row[1 + kRegions] + row[last + 1] + store % 11 + clerk % 5 + normal(engine);
    products.Add(row.data());
  }
  products.Finish();
  std::vector<ColumnRange> ranges{{0, 1},    {1, kRegions}, {1 + kRegions, 1}, {firstStore, kStores},
                                  {last, 1}, {last + 1, 1}};
  ranges.insert(clerksFirst ? ranges.begin() + 3 : ranges.end(), {firstClerk, kClerks});
  const LinearFit expected = FitLeastSquares(problem);
  const int clerksLeft = kClerks - (clerksInRegions ? kRegions : 1);
  const auto expectSame = [&](const LinearFit& found) {
    EXPECT_EQ(found.isEstimated, expected.isEstimated);
    EXPECT_EQ(found.rank, 1 + (kRegions - 1) + 1 + (kStores - 1 - kRegions) + 1 + clerksLeft);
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
    ASSERT_EQ(found.dependentColumns.size(), expected.dependentColumns.size());
    for (std::size_t i = 0; i < found.dependentColumns.size(); ++i) {
      EXPECT_EQ(found.dependentColumns[i].column, expected.dependentColumns[i].column);
      for (std::size_t k = 0; k < found.dependentColumns[i].coefficients.size(); ++k) {
        EXPECT_NEAR(found.dependentColumns[i].coefficients[k], expected.dependentColumns[i].coefficients[k],
                    1e-9);
      }
    }
  };
  expectSame(FitLeastSquares(problem, ranges));

  const PackedShape apart{{firstStore, kStores}};
  std::vector<double> kept;
  for (int i = 0; i <= kColumns; ++i) {
    for (int j = 0; j <= i; ++j) {
      if (!apart.AreApart(i, j)) kept.push_back(problem.products[PackedPlace(i, j)]);
    }
  }
  problem.products = kept;
  problem.shape = apart;
  const LinearFit found = FitLeastSquares(problem, ranges);
  EXPECT_EQ(found.shape.apart.count, kStores);  // no dense matrix of all pairs was needed
  expectSame(found);
  ExpectSameTest(found, expected, ranges, {firstStore, kStores});
  ExpectSameTest(found, expected, ranges, {firstClerk, kClerks});
}
INSTANTIATE_TEST_SUITE_P(Regression, ManyLevels,
                         testing::Values(Order{false, false}, Order{false, true}, Order{true, false},
                                         Order{true, true}));

// Each level has its own slopes, some with a single row, and earlier and later columns that others explain.
TEST(Regression, SlopesOfManyLevelsAreFittedLikeFew) {
  constexpr std::int32_t kStores = 150, kFirst = 3, kSlopes = kFirst + kStores + 1,
                         kColumns = kSlopes + 2 * kStores + 1;
  std::mt19937 engine(2);
  std::normal_distribution<> normal;
  for (const bool isConstantInLast : {false, true}) {
    LeastSquaresProblem problem{
        .columns = kColumns, .products = std::vector<double>(PackedRow(kColumns + 1)), .hasIntercept = true};
    CrossProducts products(kColumns + 1, problem.products.data());
    for (int i = 0; i < 900; ++i) {
      const auto store = static_cast<std::size_t>(i < kStores - 1 ? i : engine() % (kStores / 2));
      std::vector<double> row(kColumns + 1);
      const double x = isConstantInLast && store > 60 ? 2 : normal(engine), z = normal(engine);
      row[0] = row[kFirst + store] = 1;
      row[1] = static_cast<double>(store % 4);
      row[2] = normal(engine);
      row[kFirst + kStores] = x;
      row[kSlopes + store] = x;
      row[kSlopes + kStores + store] = z;
      row[kSlopes + 2 * kStores] = z;
      row[kColumns] = x * static_cast<double>(store % 7) + z + row[1] + row[2] + normal(engine);
      products.Add(row.data());
    }
    products.Finish();
    const std::vector<ColumnRange> ranges{{0, 1},
                                          {1, 1},
                                          {2, 1},
                                          {kFirst, kStores},
                                          {kFirst + kStores, 1},
                                          {kSlopes, kStores},
                                          {kSlopes + kStores, kStores},
                                          {kSlopes + 2 * kStores, 1}};
    const LinearFit expected = FitLeastSquares(problem, ranges);
    const PackedShape apart{{kFirst, kStores}, {kSlopes, kSlopes + kStores}};
    std::vector<double> kept;
    for (int i = 0; i <= kColumns; ++i) {
      EXPECT_EQ(apart.Row(i), std::ssize(kept));
      for (int j = 0; j <= i; ++j) {
        if (!apart.AreApart(i, j)) kept.push_back(problem.products[PackedPlace(i, j)]);
      }
    }
    problem.products = kept;
    problem.shape = apart;
    const LinearFit found = FitLeastSquares(problem, ranges);
    EXPECT_EQ(found.shape.apart.count, kStores);
    EXPECT_EQ(found.isEstimated, expected.isEstimated);
    EXPECT_NEAR(found.errorSS, expected.errorSS, 1e-9 * expected.errorSS);
    for (int i = 0; i <= kColumns; ++i) {
      for (int j = 0; j <= i; ++j) {
        if (found.shape.AreApart(i, j)) continue;
        const double other = expected.Element(i, j);
        EXPECT_NEAR(found.Element(i, j), other, 1e-8 * std::max(std::abs(other), 1.0)) << i << ' ' << j;
      }
    }
    ASSERT_EQ(found.dependentColumns.size(), expected.dependentColumns.size());
    for (std::size_t i = 0; i < found.dependentColumns.size(); ++i) {
      EXPECT_EQ(found.dependentColumns[i].column, expected.dependentColumns[i].column);
      for (std::size_t k = 0; k < found.dependentColumns[i].coefficients.size(); ++k) {
        EXPECT_NEAR(found.dependentColumns[i].coefficients[k], expected.dependentColumns[i].coefficients[k],
                    1e-8)
            << i << ' ' << k;
      }
    }

    ExpectSameTest(found, expected, ranges, {kSlopes + kStores, kStores});
    // A common slope is tested together with those of the levels.
    const std::vector<TestedEffect> effects{
        {ranges[0], EffectRelation::Other},    {ranges[3], EffectRelation::Other},
        {ranges[4], EffectRelation::Tested},   {ranges[1], EffectRelation::Other},
        {ranges[5], EffectRelation::Contains}, {ranges[2], EffectRelation::Other}};
    const auto test = [&](const LinearFit& fit) {
      return TestHypothesis(fit, TypeIIIHypothesis(fit, effects));
    };
    EXPECT_EQ(test(found).df, test(expected).df);
    if (test(expected).df > 0) {
      EXPECT_NEAR(test(found).ss, test(expected).ss, 1e-7 * test(expected).ss);
    }
  }
}

TEST(Regression, RemovesEffectsWithoutInfluence) { EXPECT_EQ(LogPOfChiSquare(0, 1, 5, 10), 0); }

// Whether levels are separated must not affect the remaining effects.
TEST(Regression, SelectsAmongManyLevelsLikeFew) {
  constexpr std::int32_t kLevels = 40, kFirst = 3, kSlopes = kFirst + kLevels + 2,
                         kColumns = kSlopes + kLevels;
  std::set<std::vector<char>> all;
  for (unsigned seed = 0; seed < 40; ++seed) {
    std::mt19937 engine(seed);
    std::normal_distribution<> normal;
    LeastSquaresProblem problem{
        .columns = kColumns, .products = std::vector<double>(PackedRow(kColumns + 1)), .hasIntercept = true};
    CrossProducts products(kColumns + 1, problem.products.data());
    const double ofLevels = seed % 3 * 0.3, ofSlopes = seed % 4 * 0.1, ofNumbers = seed % 5 * 0.03;
    for (int i = 0; i < 400; ++i) {
      const auto level = static_cast<std::size_t>(engine() % kLevels);
      std::vector<double> row(kColumns + 1);
      const double x = normal(engine);
      row[0] = row[kFirst + level] = 1;
      row[1] = normal(engine);
      row[2] = static_cast<double>(level % 3);
      row[kFirst + kLevels] = x;
      row[kFirst + kLevels + 1] = static_cast<double>(level % 5);  // explained by the levels
      row[kSlopes + level] = x;
      const auto effect = static_cast<double>(level * 7 % 11) - 5;
      row[kColumns] =
          ofNumbers * (row[1] + row[2] + x) + effect * (ofLevels + ofSlopes * x) / 5 + normal(engine);
      products.Add(row.data());
    }
    products.Finish();
    for (const bool haveSlopes : {false, true}) {
      std::vector<SelectableEffect> effects{{{0, 1}, false},
                                            {{1, 1}},
                                            {{2, 1}},
                                            {{kFirst, kLevels}},
                                            {{kFirst + kLevels, 1}},
                                            {{kFirst + kLevels + 1, 1}}};
      LeastSquaresProblem few = problem;
      if (haveSlopes) {
        effects.push_back({{kSlopes, kLevels}});
      } else {
        few.columns = kSlopes;
        few.products.assign(problem.products.begin(), problem.products.begin() + PackedRow(kSlopes));
        const auto response = problem.products.begin() + PackedRow(kColumns);
        few.products.insert(few.products.end(), response, response + kSlopes);
        few.products.push_back(problem.products.back());
      }
      LeastSquaresProblem apart = few;
      apart.products.clear();
      apart.shape.apart = {kFirst, kLevels};
      if (haveSlopes) apart.shape.slopes[0] = kSlopes;
      for (int i = 0; i <= few.columns; ++i) {
        for (int j = 0; j <= i; ++j) {
          if (!apart.shape.AreApart(i, j)) apart.products.push_back(few.products[PackedPlace(i, j)]);
        }
      }
      const std::vector<char> expected = SelectEffects(few, effects, 400, 0.05);
      EXPECT_EQ(SelectEffects(apart, effects, 400, 0.05), expected) << seed;
      all.insert(expected);
    }
  }
  EXPECT_GT(all.size(), 10u);  // of all kinds
}

}  // namespace
}  // namespace zolt
