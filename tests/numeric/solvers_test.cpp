#include "numeric/linear/solvers.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "host/api/missing.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {

using testing::ElementsAre;

TEST(Cholesky, FactorSolvesItsSystem) {
  constexpr int n = 12;
  const std::vector<double> a = PositivePacked(n, 1);
  std::vector<double> factor = a;
  ASSERT_EQ(CholDec(factor.data(), n, 0), 0);
  const Dense l = Dense::Lower(factor, n), x = Dense::Random(n, 1, 2);
  ExpectNear((l * l.Transposed()).Packed(), a);

  const std::vector<double> right = (Dense::Symmetric(a, n) * x).values;
  std::vector<double> b = right;
  EXPECT_EQ(CholSol(factor.data(), n, b.data(), 0), 0);
  EXPECT_EQ(b, right);
  CholSol(factor.data(), n, b.data(), 1);
  ExpectNear(b, (l.Transposed() * x).values);
  CholSol(factor.data(), n, b.data(), 2);
  ExpectNear(b, x.values, 1e-10);

  std::vector<double> work(n);
  ASSERT_EQ(zinvlo(factor.data(), n, work.data(), 1e-12), 0);
  Dense identity(n, n);
  for (int i = 0; i < n; ++i) identity(i, i) = 1;
  ExpectNear((l * Dense::Lower(factor, n)).values, identity.values);
}

TEST(Cholesky, SmallPivotsBecomeZero) {
  std::vector<double> a = {1, 2, 4, 3, 6, 10};  // row 1 is twice row 0
  EXPECT_EQ(CholDec(std::vector<double>(a).data(), 3, 1e-12), 1);
  ASSERT_EQ(CholDec(a.data(), 3, 0), 0);
  EXPECT_THAT(a, ElementsAre(1, 2, 0, 3, 0, 1));
  std::vector<double> b = {1, 5, 4};
  CholSol(a.data(), 3, b.data(), 3);
  EXPECT_THAT(b, ElementsAre(-2, 0, 1));
  EXPECT_EQ(zchol(-1, a.data(), 0), 0);
  std::vector<double> nan = {kMissing};
  zchol(0, nan.data(), 0);
  EXPECT_TRUE(std::isnan(nan[0]));
}

TEST(TriangularInverse, StopsAtASmallPivot) {
  std::vector<double> l = {2, 3, 1e-9}, work(2);
  EXPECT_EQ(zinvlo(l.data(), 2, work.data(), 1e-8), 1);
  EXPECT_THAT(l, ElementsAre(0.5, 3, 1e-9));
}

struct FullSystem {
  explicit FullSystem(int size) : n(size), work(4 * size) {}
  std::int32_t Run(Dense& a, std::vector<double>& b, int m, int mode) {
    return zrecsol(a.values.data(), b.data(), n, m, work.data(), mode);
  }
  int n;
  std::vector<double> work;
};

TEST(FullSystems, FactorsServeLaterRightHandSides) {
  constexpr int n = 9, m = 3;
  Dense a = Dense::Random(n, n, 3);
  for (int j = 0; j < n; ++j) a(4, j) *= 1e12;  // rows of very different sizes
  a(0, 0) = 0;
  const Dense original = a, x = Dense::Random(n, m, 4), later = Dense::Random(n, 1, 5);
  FullSystem system(n);
  std::vector<double> b = (original * x).values;
  ASSERT_EQ(system.Run(a, b, m, 0), 0);
  ExpectNear(b, x.values, 1e-9);
  b = (original * later).values;
  ASSERT_EQ(system.Run(a, b, 1, 1), 0);
  ExpectNear(b, later.values, 1e-9);
}

TEST(FullSystems, SingularOnesLeaveTheRightHandSide) {
  const std::vector<std::pair<std::vector<double>, int>> cases = {
      {{1, 2, 3, 2, 4, 6, 3, 6, 9}, 2}, {{1, 2, 3, 4, 5, 6, 5, 7, 9}, 3}, {{1, 2, 3, 0, 0, 0, 4, 5, 7}, 3}};
  for (const auto& [values, status] : cases) {
    Dense a(3, 3);
    a.values = values;
    std::vector<double> b = {1, 2, 3};
    EXPECT_EQ(FullSystem(3).Run(a, b, 1, 0), status);
    EXPECT_THAT(b, ElementsAre(1, 2, 3));
    a.values = values;
    EXPECT_EQ(FullSystem(3).Run(a, b, 1, 2), status);
    EXPECT_EQ(b[0], 0);
    a.values = values;
    double result[2], work[12];
    EXPECT_EQ(getLogDeterminant(a.values.data(), result, 3, work), status);
    EXPECT_EQ(result[0], 0);
    EXPECT_EQ(MissingRank(result[1]), 14);  // .M
  }
}

TEST(FullSystems, Determinants) {
  const double largest = std::numeric_limits<double>::max();
  const auto determinant = [](std::vector<double> diagonal, int status) {
    const int n = static_cast<int>(diagonal.size());
    Dense a(n, n);
    // The diagonal in reverse order takes n / 2 exchanges.
    for (int i = 0; i < n; ++i) a(i, n - 1 - i) = diagonal[i];
    std::vector<double> result(1);
    EXPECT_EQ(FullSystem(n).Run(a, result, 0, 2), status);
    return result[0];
  };
  EXPECT_DOUBLE_EQ(determinant({2, 3}, 0), -6);
  EXPECT_DOUBLE_EQ(determinant({2, -3, 4, 5}, 0), -120);
  EXPECT_EQ(determinant({1e-200}, 0), 0);
  EXPECT_EQ(determinant({1e200}, 100), largest);
  EXPECT_EQ(determinant({1e150, 1e150, -1e150}, 100), largest);

  std::vector<double> a = {2, 0, 0, -3}, work(8);
  double result[2];
  EXPECT_EQ(getLogDeterminant(a.data(), result, 2, work.data()), 0);
  EXPECT_EQ(result[0], -1);
  EXPECT_DOUBLE_EQ(result[1], std::log(6));
}

}  // namespace
}  // namespace zolt
