// The minimizer's quadratic model g'w + w'Bw/2, whose matrix B is never computed, compared with dense
// matrices.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "numeric/linear/vectors.h"
#include "numeric/optimize/cauchy_point.h"
#include "numeric/optimize/subspace.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {
namespace quadratic_model {

constexpr int n = 12, m = 4;
// A single range that covers the variables 0 to n - 1.
const Variables kAll{{{0, n}}};

// B = theta I - W M W', column by column.
Dense FormB(const LimitedMemory& memory) {
  // Without pairs the inner loops do nothing and B is theta times the identity. The Cauchy point
  // test relies on this when seed % 6 is 0.
  const std::int64_t pairs = memory.Pairs();
  const double theta = memory.Theta();
  Dense b(n, n);
  for (int column = 0; column < n; ++column) {
    // This is one row of W, with the Y parts first and the S parts, scaled by theta, behind them.
    // The vectors c in the tests below have the same layout.
    std::vector<double> row(2 * pairs), product(2 * pairs);
    for (std::int64_t j = 0; j < pairs; ++j) {
      row[j] = memory.Y(j)[column];
      row[pairs + j] = theta * memory.S(j)[column];
    }
    memory.MultiplyByInverseM(row.data(), product.data());
    for (int i = 0; i < n; ++i) {
      b(i, column) = i == column ? theta : 0;
      for (std::int64_t j = 0; j < pairs; ++j) {
        b(i, column) -= memory.Y(j)[i] * product[j] + theta * memory.S(j)[i] * product[pairs + j];
      }
    }
  }
  return b;
}

// Adds a step on a quadratic function with this Hessian.
void Learn(LimitedMemory& memory, const Dense& hessian, unsigned seed) {
  // Because y is exactly the Hessian times s, the product s'y is positive whenever the Hessian is
  // positive definite, and BFGS updates need that.
  const Dense s = Dense::Random(n, 1, seed), y = hessian * s;
  const auto dot = [](const Dense& a, const Dense& b) { return hzvdot11(a.data(), b.data(), n); };
  memory.Add(kAll, s.data(), y.data(), dot(s, y));
}

const Dense kHessian = Dense::Symmetric(PositivePacked(n, 1), n);

TEST(LimitedMemory, SatisfiesTheSecantEquation) {
  LimitedMemory memory(n, m);
  for (unsigned step = 1; step <= 7; ++step) {
    Learn(memory, kHessian, step);
    // Steps 5 to 7 exceed m = 4, so from then on each new pair has to displace an old one.
    ASSERT_EQ(memory.Pairs(), std::min<int>(step, m));
    const Dense b = FormB(memory);
    ExpectNear(b.values, b.Transposed().values, 1e-10);
    Dense s(n, 1), y(n, 1);
    // A limited-memory BFGS matrix reproduces only its latest pair exactly, so just the last index
    // is compared.
    std::copy_n(memory.S(memory.Pairs() - 1), n, s.values.begin());
    std::copy_n(memory.Y(memory.Pairs() - 1), n, y.values.begin());
    ExpectNear((b * s).values, y.values, 1e-10);
  }
}

TEST(Block2Symmetric, SolvesWithItsFactorization) {
  constexpr int size1 = 5, size2 = 3;
  std::vector<double> a11 = PositivePacked(size1, 1), a22 = PositivePacked(size2, 2);
  Dense a12 = Dense::Random(size2, size1, 3);
  // K consists of the blocks -A11, -A12', -A12 and A22. It is built before factoring, since the
  // record points into the same arrays.
  Dense k(size1 + size2, size1 + size2);
  for (int i = 0; i < size1; ++i) {
    for (int j = 0; j < size1; ++j) k(i, j) = -Dense::Symmetric(a11, size1)(i, j);
    for (int j = 0; j < size2; ++j) k(i, size1 + j) = k(size1 + j, i) = -a12(j, i);
  }
  for (int i = 0; i < size2; ++i) {
    for (int j = 0; j < size2; ++j) k(size1 + i, size1 + j) = Dense::Symmetric(a22, size2)(i, j);
  }
  const Dense v = Dense::Random(size1 + size2, 1, 4);
  // Multiplying a chosen v by K gives a right side whose solution is known without another solver.
  Dense w = k * v;
  Block2Record record{size1, size2, a11.data(), a12.values.data(), a22.data(), 1e-12};
  ASSERT_EQ(Block2SymmetricFactor(&record), 0);
  ASSERT_EQ(Block2SymmetricSolve(&record, w.values.data()), 0);
  ExpectNear(w.values, v.values, 1e-10);
  // The record still points to a11, so the next factorization meets this negative diagonal element
  // and must report that the block isn't positive definite.
  a11[0] = -1;
  EXPECT_EQ(Block2SymmetricFactor(&record), 1);
}

// K must stay correct while variables become free or bound and correction pairs are added and dropped.
TEST(Subspace, MinimizesOverTheFreeVariables) {
  LimitedMemory memory(n, m);
  Subspace subspace(kAll, n, m);
  FreeSet set;
  const std::vector<std::int32_t> none(n, 0);
  const VariableBounds unbounded{nullptr, nullptr, none.data()};
  std::mt19937 random(5);
  for (unsigned pass = 1; pass <= 12; ++pass) {
    SCOPED_TRACE(pass);
    // Passes 3, 6, 9 and 12 add no pair. The other eight add more than the four that fit, so old
    // ones are dropped on the way.
    const bool hasNewPair = pass % 3 != 0;
    if (hasNewPair) Learn(memory, kHessian, pass);
    std::vector<char> isFree(n);
    for (char& each : isFree) each = random() % 3 != 0;
    set.Update(kAll, isFree);
    // Follow runs in each pass, even if Factor is then skipped, because the changes of the free
    // set and of the pairs build on those of the pass before.
    subspace.Follow(memory, set, hasNewPair);
    if (pass % 4 == 0) continue;  // as if no variable were free
    ASSERT_TRUE(subspace.Factor(memory));

    const Dense b = FormB(memory), x = Dense::Random(n, 1, 20 + pass), g = Dense::Random(n, 1, 40 + pass);
    Dense z = x, w(n, 1);
    for (int i = 0; i < n; ++i) z(i, 0) += isFree[i] ? 0 : 0.1 * i;  // bound variables have moved before
    // c is W'(z - x), the part of the step that bound variables have already made. It has to match
    // z when Minimize starts.
    std::vector<double> c(2 * memory.Pairs());
    for (int i = 0; i < n; ++i) w(i, 0) = z(i, 0) - x(i, 0);
    for (std::int64_t j = 0; j < memory.Pairs(); ++j) {
      c[j] = hzvdot11(memory.Y(j), w.data(), n);
      c[memory.Pairs() + j] = memory.Theta() * hzvdot11(memory.S(j), w.data(), n);
    }
    subspace.Minimize(memory, set, unbounded, x.data(), g.data(), c.data(), z.values.data());
    for (int i = 0; i < n; ++i) w(i, 0) = z(i, 0) - x(i, 0);
    // The model's gradient at w is Bw + g. At the minimum it vanishes for free variables, while
    // bound ones must keep their earlier moves.
    const Dense gradient = b * w + g;
    for (int i = 0; i < n; ++i) {
      if (isFree[i]) {
        EXPECT_NEAR(gradient(i, 0), 0, 1e-8) << i;
      } else {
        EXPECT_NEAR(w(i, 0), 0.1 * i, 1e-14);
      }
    }
  }
}

TEST(Subspace, StopsAtTheFirstBound) {
  LimitedMemory memory(n, m);
  Learn(memory, kHessian, 1);
  Subspace subspace(kAll, n, m);
  FreeSet set;
  set.Update(kAll, std::vector<char>(n, 1));
  subspace.Follow(memory, set, true);
  ASSERT_TRUE(subspace.Factor(memory));
  // Nothing has moved yet, so c is zero, with two entries for the one pair.
  const std::vector<double> x(n), c(2), lower(n, -0.01), upper(n, 0.03);
  const std::vector<std::int32_t> none(n, 0), both(n, 3);
  const Dense g = Dense::Random(n, 1, 2);
  std::vector<double> whole(n), cut(n);
  subspace.Minimize(memory, set, {nullptr, nullptr, none.data()}, x.data(), g.data(), c.data(), whole.data());
  subspace.Minimize(memory, set, {lower.data(), upper.data(), both.data()}, x.data(), g.data(), c.data(),
                    cut.data());
  double fraction = 1;
  // The step may only be shortened as a whole: a component of 0.06 allows 0.03 / 0.06 = 0.5 of it,
  // one of -0.04 only 0.25, and the smallest fraction wins.
  for (const double each : whole) fraction = std::min(fraction, (each < 0 ? -0.01 : 0.03) / each);
  // Otherwise the step would meet no bound and the comparison below would prove nothing.
  ASSERT_LT(fraction, 1);
  for (int i = 0; i < n; ++i) EXPECT_NEAR(cut[i], fraction * whole[i], 1e-16);
  // The variable that stops the step must lie exactly on its bound, not a rounding error beside
  // it.
  EXPECT_TRUE(std::ranges::count(cut, -0.01) + std::ranges::count(cut, 0.03) == 1);
}

TEST(CauchyPoint, IsTheFirstMinimumOnTheProjectedPath) {
  int atBounds = 0;
  for (unsigned seed = 1; seed <= 30; ++seed) {
    SCOPED_TRACE(seed);
    LimitedMemory memory(n, m);
    // Up to five pairs are added, one more than fit.
    for (unsigned pair = 0; pair < seed % 6; ++pair) Learn(memory, kHessian, 10 * seed + pair);
    const Dense b = FormB(memory);
    const Dense x = Dense::Random(n, 1, seed), g = Dense::Random(n, 1, 100 + seed);
    std::vector<double> lower(n), upper(n);
    std::vector<std::int32_t> kind(n);
    std::mt19937 random(seed);
    for (int i = 0; i < n; ++i) {
      kind[i] = static_cast<int>(random() % 4);
      // A distance of zero puts the variable on its bound from the start, so that it may not move
      // outwards at all.
      lower[i] = x(i, 0) - static_cast<double>(random() % 4) * 0.05;
      upper[i] = x(i, 0) + static_cast<double>(random() % 4) * 0.05;
    }
    const VariableBounds box{lower.data(), upper.data(), kind.data()};
    // Each variable follows the steepest descent until it reaches a bound and then stays there,
    // which makes the path piecewise linear.
    const auto pathAt = [&](double time) {
      Dense w(n, 1);
      for (int i = 0; i < n; ++i) w(i, 0) = box.Clamp(i, x(i, 0) - time * g(i, 0)) - x(i, 0);
      return w;
    };
    const auto model = [&](const Dense& w) {
      return (g.Transposed() * w)(0, 0) + (w.Transposed() * b * w)(0, 0) / 2;
    };
    // The walk in small steps ends about one step from the first minimum. A variable moves by its
    // entry of g per unit of time, so the tolerance below is a multiple of this span.
    constexpr double kSpan = 1e-4;
    double time = 0;
    while (time < 10 && model(pathAt(time + kSpan)) < model(pathAt(time))) time += kSpan;

    CauchyPoint cauchy(kAll, n, m);
    cauchy.Find(memory, box, x.data(), g.data());
    const Dense expected = pathAt(time);
    Dense w(n, 1);
    for (int i = 0; i < n; ++i) w(i, 0) = cauchy.z[i] - x(i, 0);
    for (int i = 0; i < n; ++i) EXPECT_NEAR(w(i, 0), expected(i, 0), 1.1 * kSpan) << i;
    // Find must also leave c = W'(z - x) behind, the form in which Minimize takes it.
    for (std::int64_t j = 0; j < memory.Pairs(); ++j) {
      EXPECT_NEAR(cauchy.c[j], hzvdot11(memory.Y(j), w.data(), n), 1e-10);
      EXPECT_NEAR(cauchy.c[memory.Pairs() + j], memory.Theta() * hzvdot11(memory.S(j), w.data(), n), 1e-10);
    }
    atBounds += static_cast<int>(std::ranges::count(cauchy.isFree, 0));
  }
  // Of the 360 variables in the 30 rounds, enough must end at bounds for the projection to be
  // tested.
  EXPECT_GT(atBounds, 50);
}

}  // namespace quadratic_model
}  // namespace
}  // namespace zolt
