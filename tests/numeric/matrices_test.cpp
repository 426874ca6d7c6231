/*
 * Compares routines for packed matrices with the same products computed on plain dense matrices. A
 * packed matrix holds the lower triangle row by row, so row i starts at PackedRow(i) and a matrix
 * of size k takes PackedRow(k) numbers. Full matrices are stored by rows too, so a pointer to
 * element j of the first row together with the row length as stride walks down column j. The
 * fixture's random operands are shared by the tests, which copy whatever a routine changes in
 * place. A last test covers a small least squares fit.
 */
#include "numeric/linear/matrices.h"

#include <gmock/gmock.h>

#include <functional>

#include "numeric/linear/small_fit.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {
namespace matrices {

// Different sizes, so that exchanged arguments are noticed.
constexpr int n = 9, m = 4, k = 6;

class Matrices : public testing::Test {
 protected:
  // The same numbers are read in two ways: as a symmetric matrix and as a lower triangular one.
  // What a routine takes them for shows in the dense matrix it is compared with.
  const std::vector<double> a = RandomPacked(n, 1), b = RandomPacked(n, 2);
  const Dense symmetricA = Dense::Symmetric(a, n), symmetricB = Dense::Symmetric(b, n);
  const Dense lower = Dense::Lower(a, n);
  const Dense r = Dense::Random(m, n, 3);  // m x n
  const Dense tall = r.Transposed();       // n x m
  // Scratch space for a full n x n product, the largest that these routines need here.
  std::vector<double> work = std::vector<double>(n * n);
};

TEST_F(Matrices, HaveTracesAndBilinearForms) {
  const Dense x = Dense::Random(n, 1, 4), y = Dense::Random(n, 1, 5), full = Dense::Random(n, n, 6);
  const Dense ab = symmetricA * symmetricB, quadratic = r * symmetricA * tall;
  double traceA = 0, traceAB = 0, traceQuadratic = 0;
  for (int i = 0; i < n; ++i) traceA += symmetricA(i, i);
  for (int i = 0; i < n; ++i) traceAB += ab(i, i);
  for (int i = 0; i < m; ++i) traceQuadratic += quadratic(i, i);
  EXPECT_NEAR(zmxtr(a.data(), n), traceA, 1e-14);
  EXPECT_NEAR(zmxins(a.data(), b.data(), n), traceAB, 1e-13);
  EXPECT_NEAR(zmxtq(tall.data(), a.data(), n, m), traceQuadratic, 1e-13);
  // Starts at column 2 of tall and steps by m, so it takes row 2 of r.
  EXPECT_NEAR(zmxq1(tall.data() + 2, a.data(), n, m), quadratic(2, 2), 1e-13);
  EXPECT_NEAR(zmxq2(x.data(), full.data(), n, 1), (x.Transposed() * full * x)(0, 0), 1e-13);
  EXPECT_NEAR(zmxbi(x.data(), y.data(), a.data(), n), (x.Transposed() * symmetricA * y)(0, 0), 1e-13);
  // Two columns of the same matrix share a stride; the next call has a stride for each vector.
  EXPECT_NEAR(zmxin1(tall.data(), tall.data() + 1, n, m), (r * tall)(0, 1), 1e-14);
  EXPECT_NEAR(zmxin2(tall.data(), x.data(), n, m, 1), (r * x)(0, 0), 1e-14);
  EXPECT_EQ(zmxtr(a.data(), 0), 0);
  EXPECT_EQ(zmxtq(tall.data(), a.data(), n, 0), 0);
}

TEST_F(Matrices, AreMultiplied) {
  const Dense wide = Dense::Random(n, k, 7);
  Dense c(m, k);
  zmxrr(r.data(), wide.data(), c.values.data(), m, n, k);
  ExpectNear(c.values, (r * wide).values);
  c = Dense(m, n);
  zmxrl(r.data(), a.data(), c.values.data(), m, n);
  ExpectNear(c.values, (r * lower).values);
  c = Dense(n, m);
  zmxlr(a.data(), tall.data(), c.values.data(), n, m);
  ExpectNear(c.values, (lower * tall).values);
  c = Dense(n, n);
  zmxsl(b.data(), a.data(), c.values.data(), n);
  ExpectNear(c.values, (symmetricB * lower).values);
  zmxss(a.data(), b.data(), c.values.data(), n);
  ExpectNear(c.values, (symmetricA * symmetricB).values);
  std::vector<double> v(n);
  zmxvs(tall.data() + 1, a.data(), v.data(), m, n);
  for (int i = 0; i < n; ++i) EXPECT_NEAR(v[i], (symmetricA * tall)(i, 1), 1e-13);
  std::vector<double> packed(a.size());
  zmxs2(a.data(), packed.data(), n);
  ExpectNear(packed, (symmetricA * symmetricA).Packed());
  // AB alone isn't symmetric, but BA is its transpose, so the sum is and fits the packed form.
  zmxss1(a.data(), b.data(), packed.data(), n);
  ExpectNear(packed, (symmetricA * symmetricB + symmetricB * symmetricA).Packed());
  const Dense other = Dense::Random(n, k, 8);
  // The filler shows that zmpscr overwrites its target instead of adding to it. The product isn't
  // symmetric, and just its lower triangle is stored.
  packed.assign(PackedRow(k), 99);
  zmpscr(packed.data(), wide.data(), other.data(), k, n);
  ExpectNear(packed, (wide.Transposed() * other).Packed());
}

TEST_F(Matrices, AddProductsToPackedMatrices) {
  const std::vector<double> start = RandomPacked(m, 8);
  const Dense full = Dense::Symmetric(start, m);
  std::vector<double> s = start;
  zmxrrt(r.data(), m, n, s.data());
  ExpectNear(s, (full + r * tall).Packed());
  s = start;
  zmxrtr(tall.data(), n, m, s.data());
  ExpectNear(s, (full + r * tall).Packed());

  const std::vector<double> x = {2, 0, 3}, y = {1, 4};
  std::vector<double> c(6, 1);
  // Adds a multiple of xxᵀ and returns whether it did: the factor 0 leaves the ones in place and
  // returns 0. The factor 2 then gives 1 + 2·2·2 = 9, 1 + 2·3·2 = 13 and 1 + 2·3·3 = 19.
  EXPECT_EQ(zmxscp(x.data(), 3, c.data(), 0), 0);
  EXPECT_EQ(zmxscp(x.data(), 3, c.data(), 2), 1);
  EXPECT_THAT(c, testing::ElementsAre(9, 1, 1, 13, 1, 19));
  EXPECT_EQ(zmxsc1(x.data(), 3, c.data()), 1);
  EXPECT_THAT(c, testing::ElementsAre(13, 1, 1, 19, 1, 28));
  c.assign(6, 0);
  zmxout(x.data(), y.data(), c.data(), 3, 2);
  EXPECT_THAT(c, testing::ElementsAre(2, 8, 0, 0, 3, 12));
}

TEST_F(Matrices, StoreOrAddQuadraticForms) {
  const std::vector<double> start = RandomPacked(m, 8);
  const std::vector<double> form = (r * symmetricA * tall).Packed();
  // The flag 0 means store. Otherwise zmxrsr and zmxrts add f times the form, whereas zqform adds
  // it just once, even for -1 or 5.
  for (const int f : {0, 1, -1, 5}) {
    std::vector<double> times, once;
    for (std::size_t i = 0; i < form.size(); ++i) {
      times.push_back(f == 0 ? form[i] : start[i] + f * form[i]);
      once.push_back(f == 0 ? form[i] : start[i] + form[i]);
    }
    std::vector<double> c = start;
    zmxrsr(r.data(), a.data(), c.data(), m, n, f);
    ExpectNear(c, times);
    c = start;
    zmxrts(tall.data(), a.data(), c.data(), n, m, work.data(), f);
    ExpectNear(c, times);
    c = start;
    zqform(a.data(), n, r.data(), m, c.data(), work.data(), f);
    ExpectNear(c, once);
    double q = start[0];
    zqform(a.data(), n, r.data(), 1, &q, work.data(), f);
    EXPECT_NEAR(q, once[0], 1e-13);
  }
  std::vector<double> q = {1, 1, 1};
  // No rows means no result, so q stays as it was. Two rows of length 0 do have a result: a sum of
  // nothing, which sets all three packed entries to 0.
  zqform(a.data(), 0, r.data(), 0, q.data(), work.data(), 0);
  EXPECT_THAT(q, testing::Each(1));
  zqform(a.data(), 0, r.data(), 2, q.data(), work.data(), 0);
  EXPECT_THAT(q, testing::Each(0));
}

TEST_F(Matrices, AreTransformedInPlace) {
  const Dense upper = lower.Transposed();
  std::vector<double> s = a;
  zmxllt(s.data(), n);
  ExpectNear(s, (lower * upper).Packed());
  s = a;
  zmxltl(s.data(), n);
  ExpectNear(s, (upper * lower).Packed());
  s = b;
  zmxsss(a.data(), s.data(), n, work.data());
  ExpectNear(s, (symmetricA * symmetricB * symmetricA).Packed());
  // The routine leaves the full product AB in the work space, and this keeps it so.
  ExpectNear(work, (symmetricA * symmetricB).values);
  s = b;
  zmxlsu(a.data(), s.data(), n, work.data());
  ExpectNear(s, (lower * symmetricB * upper).Packed());
  s = b;
  zmxusl(a.data(), s.data(), n, work.data());
  ExpectNear(s, (upper * symmetricB * lower).Packed());
}

TEST_F(Matrices, AreTransformedByBandedFactors) {
  const std::vector<std::int32_t> firstColumns = {0, 0, 1, 1, 1, 4, 5, 5, 8};
  std::vector<std::int32_t> profile;
  std::vector<double> banded = a;
  for (int i = 0; i < n; ++i) {
    // Counts the entries from the first nonzero column through the diagonal: row 4 starts at
    // column 1 and has 4, row 8 has the diagonal alone.
    profile.push_back(i - firstColumns[i] + 1);
    // The entries before the profile must really be 0, or the dense reference would include
    // numbers that the profile tells the routines to skip.
    std::fill_n(banded.begin() + PackedRow(i), firstColumns[i], 0);
  }
  const Dense l = Dense::Lower(banded, n);
  std::vector<double> s = b;
  zmxls1(banded.data(), s.data(), n, work.data(), profile.data());
  ExpectNear(s, (l * symmetricB * l.Transposed()).Packed());
  s = b;
  zmxus1(banded.data(), s.data(), n, work.data(), profile.data());
  ExpectNear(s, (l.Transposed() * symmetricB * l).Packed());
}

// One observation of two unknowns has a line of solutions, and a penalty shifts the smallest one.
TEST(SmallFits, FindTheSmallestSolution) {
  SmallFit fit(2);
  const double x[] = {1, 2};
  double solution[2];
  // The solution is a multiple c of x. Minimizing (5c - 5)² + penalty · 5c² gives c = 5 / (5 +
  // penalty), hence 1 without a penalty and 0.5 with 5.
  const std::pair<double, double> kExpected[] = {{0, 1}, {5, 0.5}};
  for (const auto& [penalty, factor] : kExpected) {
    // The same observation is added before each solution. Plain sums over both rounds would give
    // 10 / 15 in the second, not 0.5, so the first round must not weigh against the penalty again.
    fit.Add(x, 5);
    fit.Solve(penalty, solution);
    EXPECT_THAT(solution, testing::ElementsAre(testing::DoubleNear(factor, 1e-6),
                                               testing::DoubleNear(2 * factor, 1e-6)));
  }
}

}  // namespace matrices
}  // namespace
}  // namespace zolt
