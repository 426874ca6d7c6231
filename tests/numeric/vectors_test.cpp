/*
 * Checks the basic operations on vectors and packed symmetric matrices: positions, sums, updates,
 * products of rows, and sums of cross products. Expected values come from small examples, simple
 * loops, or the same product computed with full matrices. Cross products are first fixed for a
 * single row, and that function is then the reference for the classes that take many rows or
 * columns. Several cases concern missing values, which are NaN, and infinity, where an unneeded
 * product with 0 would spoil a result.
 */
#include "numeric/linear/vectors.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <thread>

#include "host/api/missing.h"
#include "numeric/linear/cross_products.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Element (i, j) with j <= i is at i * (i + 1) / 2 + j, so 3 and 5 give 15 + 3 = 18 in either
// order. For 65535 twice this is 2147450880 + 65535, which no longer fits into 32 signed bits.
TEST(PackedStorage, PositionsPassTheRangeOfInt32) {
  EXPECT_EQ(zisub(3, 5), 18);
  EXPECT_EQ(zisub(5, 3), 18);
  EXPECT_EQ(zisub(65535, 65535), 2147516415);
  std::int32_t position = 0;
  for (std::int32_t i = 0; i < 300; ++i) {
    for (std::int32_t j = 0; j <= i; ++j, ++position) {
      std::int32_t column, row;
      // The inverse function returns the smaller index, the column, first.
      zmxun(position, &column, &row);
      ASSERT_EQ(row, i);
      ASSERT_EQ(column, j);
    }
  }
  std::int32_t column, row;
  // The largest position is row 65535, column 32767, since 2147450880 + 32767 = 2147483647.
  zmxun(std::numeric_limits<std::int32_t>::max(), &column, &row);
  EXPECT_EQ(zisub(row, column), std::numeric_limits<std::int32_t>::max());
}

TEST(Vectors, AreSummedAndUpdatedAtAnyLength) {
  for (const int n : {0, 1, 7, 8, 9, 249, 250, 499, 500, 999, 1000}) {
    SCOPED_TRACE(n);
    std::vector<double> x(n), y(n);
    // Whole numbers keep every sum exact in a double, so results can be compared with == whatever
    // the order of summation.
    std::iota(x.begin(), x.end(), 1);
    std::iota(y.begin(), y.end(), -3);
    double dot = 0;
    for (int k = 0; k < n; ++k) dot += x[k] * y[k];
    EXPECT_EQ(hzinner(x.data(), y.data(), n), dot);
    EXPECT_EQ(zvsum(x.data(), n), n * (n + 1) / 2);

    std::vector<double> expected(n), z(n), updated = x, doubled = x;
    for (int k = 0; k < n; ++k) expected[k] = x[k] + 2 * y[k];
    hzvaxpy(2, z.data(), x.data(), y.data(), n);
    EXPECT_EQ(z, expected);
    // The result may overwrite its own first operand. Further down, a vector is even added to
    // itself.
    hzvaxpy(2, updated.data(), updated.data(), y.data(), n);
    EXPECT_EQ(updated, expected);
    updated = x;
    hzvxay11(2, updated.data(), y.data(), n);
    EXPECT_EQ(updated, expected);
    hzvxay11(1, doubled.data(), doubled.data(), n);
    for (int k = 0; k < n; ++k) ASSERT_EQ(doubled[k], 2 * x[k]);
  }
  // A negative length counts as empty, and the pointers are not read.
  EXPECT_EQ(hzinner(nullptr, nullptr, -1), 0);
}

TEST(Vectors, AreReadAndUpdatedByIndex) {
  const std::vector<double> x = {1, 2, 3, 4};
  const std::vector<std::int64_t> first = {3, 0}, same = {2, 2};
  const std::vector<double> y = {10, 100};
  // Indices 3 and 0 pick 4 and 1, thus 4 * 10 + 1 * 100 = 140. The next two give 4 * 3 + 1 * 3 =
  // 15 and, with a step of 2, 1 * 10 + 3 * 100 = 310.
  EXPECT_EQ(zvdotp1(x.data(), first.data(), y.data(), 2), 140);
  EXPECT_EQ(zvdotpp(x.data(), first.data(), x.data(), same.data(), 2), 15);
  EXPECT_EQ(zvdotj1(x.data(), 2, y.data(), 2), 310);
  std::vector<double> z = x;
  zvxayp1(0.5, z.data(), same.data(), y.data(), 2);
  // A repeated index must accumulate: element 2 becomes 3 + 5 + 50 = 58. An update that read both
  // old values first would lose one of them.
  EXPECT_THAT(z, ElementsAre(1, 2, 58, 4));
  z = {0, 0};
  zvxay1p(2, z.data(), x.data(), first.data(), 2);
  EXPECT_THAT(z, ElementsAre(8, 2));
}

TEST(Vectors, AreUnchangedByAFactorOfZero) {
  // 0 times NaN or infinity is NaN, so a factor of 0 has to skip the products altogether.
  const std::vector<double> bad = {kMissing, kInfinity};
  const std::vector<std::int64_t> indices = {0, 1};
  std::vector<double> x = {1, 2};
  hzvxay11(0, x.data(), bad.data(), 2);
  zvxay1p(0, x.data(), bad.data(), indices.data(), 2);
  zvxayp1(0, x.data(), indices.data(), bad.data(), 2);
  EXPECT_THAT(x, ElementsAre(1, 2));
}

TEST(Vectors, HaveTheLargestSizeAfterTheLastNaN) {
  EXPECT_EQ(zvamx(std::vector<double>{-3, 2}.data(), 2), 3);
  EXPECT_EQ(zvamx(nullptr, 0), 0);
  // The 1 before the missing value is forgotten, and the maximum starts anew with 0.5. If nothing
  // follows the NaN, as below, it is the result.
  EXPECT_EQ(zvamx(std::vector<double>{1, kMissing, 0.5}.data(), 3), 0.5);
  EXPECT_TRUE(std::isnan(zvamx(std::vector<double>{1, kMissing}.data(), 2)));
}

TEST(PackedRows, EqualThoseOfTheFullMatrix) {
  constexpr int n = 11;
  const std::vector<double> a = RandomPacked(n, 1), b = RandomPacked(n, 2);
  const Dense fullA = Dense::Symmetric(a, n), fullB = Dense::Symmetric(b, n), lower = Dense::Lower(a, n);
  const Dense y = Dense::Random(n, 2, 3);
  const Dense ay = fullA * y, ab = fullA * fullB, ly = lower.Transposed() * y;
  std::vector<double> y0;
  for (int i = 0; i < n; ++i) y0.push_back(y(i, 0));
  for (int i = 0; i < n; ++i) {
    // A packed row ends at its diagonal. The functions find the rest of the symmetric row in
    // column i of the later rows, so the pointer must lead into the whole matrix and n must be its
    // size.
    const double* row = a.data() + PackedRow(i);
    EXPECT_NEAR(zvdots1(row, i, y0.data(), n), ay(i, 0), 1e-14);
    // The vector is the second column of a matrix with 2 columns stored by rows, hence the offset
    // 1 and the step 2.
    EXPECT_NEAR(zvdotsj(row, i, y.data() + 1, 2, n), ay(i, 1), 1e-14);
    // Starts at the diagonal element and goes down column i, which is a row of the transposed
    // lower triangle.
    EXPECT_NEAR(zvdott1(row + i, i, y0.data(), n), ly(i, 0), 1e-14);
    for (int k = 0; k < n; ++k) {
      EXPECT_NEAR(zvdotss(row, i, b.data() + PackedRow(k), k, n), ab(i, k), 1e-14);
    }
  }
}

TEST(CrossProductOfARow, SkipsMissingValuesAndZeros) {
  std::vector<double> sums(6);
  EXPECT_EQ(zscp(std::vector<double>{1, 0, 2}.data(), 3, sums.data(), 1), 1);
  EXPECT_THAT(sums, ElementsAre(1, 0, 0, 2, 0, 4));
  for (const double weight : {0.0, kMissing}) {
    EXPECT_EQ(zscp(std::vector<double>{1, 1, 1}.data(), 3, sums.data(), weight), 0);
  }
  // One missing value excludes the whole row, not just its own products, and the return value 0
  // reports this.
  EXPECT_EQ(zscp(std::vector<double>{1, 1, kMissing}.data(), 3, sums.data(), 1), 0);
  EXPECT_THAT(sums, ElementsAre(1, 0, 0, 2, 0, 4));
  // The product of infinity and the 0 in row 1 must not appear.
  EXPECT_EQ(zscp(std::vector<double>{kInfinity, 0, 1}.data(), 3, sums.data(), 1), 1);
  EXPECT_EQ(sums[1], 0);
  EXPECT_EQ(sums[2], 0);
}

TEST(CrossProducts, EqualThoseOfSingleRows) {
  for (const int n : {1, 31, 32, 33, 70}) {
    constexpr int kCount = 300;
    Dense rows = Dense::Random(kCount, n, 5);
    const Dense weights = Dense::Random(kCount, 1, 6);
    rows(20, n / 2) = kMissing;
    rows(150, 0) = kInfinity;
    // Infinity and 0 in one row, to be added with weight 1. For n = 1 both are the same element,
    // and the 0 remains.
    rows(150, n - 1) = 0;
    std::vector<double> expected(PackedRow(n)), actual(PackedRow(n));
    CrossProducts products(n, actual.data());
    int added = 0;
    for (int i = 0; i < kCount; ++i) {
      // Every seventh row has weight 0 and must be reported as not added; the others mix weights
      // of 1 with random ones.
      const double weight = i % 7 == 0 ? 0 : i % 3 == 0 ? 1 : weights(i, 0);
      const double* row = rows.data() + static_cast<std::ptrdiff_t>(i) * n;
      const bool one = zscp(row, n, expected.data(), weight) == 1;
      EXPECT_EQ(products.Add(row, weight), one);
      added += one;
    }
    EXPECT_GT(added, 200);
    // The sums are read only after this call, which completes them.
    products.Finish();
    for (std::size_t i = 0; i < actual.size(); ++i) {
      if (std::isfinite(expected[i])) {
        ASSERT_NEAR(actual[i], expected[i], 1e-12);
      } else {
        // A difference of infinities is NaN and would fail any tolerance, so for these elements
        // only being NaN is compared.
        ASSERT_EQ(std::isnan(actual[i]), std::isnan(expected[i]));
      }
    }
  }
}

TEST(ColumnProducts, EqualThoseOfSingleRows) {
  constexpr std::size_t kStride = 200;
  for (const std::size_t n : {1, 6, 32, 70}) {
    for (const std::size_t count : {3, 190}) {
      const Dense columns = Dense::Random(static_cast<int>(n), kStride, 5),
                  weights = Dense::Random(1, kStride, 6);
      // Both start at 1 instead of 0, which shows that products are added to the sums already
      // there.
      std::vector<double> expected(PackedPlace(n, 0), 1), actual = expected, row(n);
      for (std::size_t i = 0; i < count; ++i) {
        // Here each column is contiguous and the next begins kStride elements later. Only the
        // first count elements of each are used.
        for (std::size_t k = 0; k < n; ++k) row[k] = columns.data()[k * kStride + i];
        zscp(row.data(), static_cast<std::int32_t>(n), expected.data(), weights.data()[i]);
      }
      ColumnProducts().Add(columns.data(), kStride, n, count, weights.data(), actual.data());
      for (std::size_t i = 0; i < actual.size(); ++i) ASSERT_NEAR(actual[i], expected[i], 1e-12);
    }
  }
}

// The BLAS library must not share state between threads.
TEST(CrossProducts, CanBeComputedByConcurrentThreads) {
  constexpr int n = 60, kCount = 4000;
  const Dense rows = Dense::Random(kCount, n, 5);
  std::vector<std::vector<double>> sums(6, std::vector<double>(PackedRow(n)));
  const auto add = [&](std::vector<double>& packed) {
    CrossProducts products(n, packed.data());
    for (int i = 0; i < kCount; ++i) products.Add(rows.data() + static_cast<std::ptrdiff_t>(i) * n);
    products.Finish();
  };
  {
    // The threads join at the end of this block, before the sums are read.
    std::vector<std::jthread> threads;
    for (std::vector<double>& packed : sums) threads.emplace_back(add, std::ref(packed));
  }
  // Each thread does the same arithmetic on the same rows, so any difference at all points to
  // shared state.
  for (const std::vector<double>& packed : sums) EXPECT_EQ(packed, sums[0]);
  ExpectNear(sums[0], (rows.Transposed() * rows).Packed(), 1e-9);
}

TEST(MatrixTimesVector, ChecksItsArguments) {
  const std::vector<double> a = {1, 2, 3, 4, 5, 6}, x = {1, 1, 1};
  std::vector<double> y = {1, 1, 1};
  // The sizes in positions 2 and 3 are reported as -1 and -2, but the row length and the two steps
  // as minus their positions 6, 8 and 11.
  EXPECT_EQ(hzdgemv(0, -1, 3, 1, a.data(), 3, x.data(), 1, 0, y.data(), 1), -1);
  EXPECT_EQ(hzdgemv(0, 2, -1, 1, a.data(), 3, x.data(), 1, 0, y.data(), 1), -2);
  // The matrix is stored by rows, so a distance of 2 between rows is too short for 3 columns.
  EXPECT_EQ(hzdgemv(0, 2, 3, 1, a.data(), 2, x.data(), 1, 0, y.data(), 1), -6);
  EXPECT_EQ(hzdgemv(0, 2, 3, 1, a.data(), 3, x.data(), 0, 0, y.data(), 1), -8);
  EXPECT_EQ(hzdgemv(0, 2, 3, 1, a.data(), 3, x.data(), 1, 0, y.data(), -1), -11);
  EXPECT_EQ(hzdgemv(0, 2, 3, 0, a.data(), 3, x.data(), 1, 1, y.data(), 1), 0);
  EXPECT_THAT(y, ElementsAre(1, 1, 1));
  EXPECT_EQ(hzdgemv(0, 2, 3, 1, a.data(), 3, x.data(), 1, 2, y.data(), 1), 0);
  // The old y counts twice: 1 + 2 + 3 + 2 = 8 and 4 + 5 + 6 + 2 = 17. The third element is beyond
  // the 2 rows and stays.
  EXPECT_THAT(y, ElementsAre(8, 17, 1));
  EXPECT_EQ(hzdgemv(1, 2, 3, 1, a.data(), 3, x.data(), 1, 0, y.data(), 1), 0);
  EXPECT_THAT(y, ElementsAre(5, 7, 9));
}

}  // namespace
}  // namespace zolt
