/*
 * Checks the eigenvalue solver, the search for the largest singular values and the varimax
 * rotation against results known beforehand. The singular value search sees its matrix only
 * through a callback that multiplies blocks of columns, so the tests can supply matrices with
 * chosen singular values without storing them, and can watch how wide the blocks get. Matrices are
 * stored by rows throughout.
 */
#include "numeric/linear/eigenvalues.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "host/api/interruption.h"

namespace zolt {
namespace {

TEST(Eigenvalues, MatchExactOnesOfATridiagonalMatrix) {
  constexpr std::size_t kSize = 40;
  std::vector<double> matrix(kSize * kSize), values;
  for (std::size_t i = 0; i < kSize; ++i) {
    matrix[i * kSize + i] = 2;
    if (i > 0) matrix[i * kSize + i - 1] = matrix[(i - 1) * kSize + i] = -1;
  }
  ASSERT_TRUE(FindEigenvalues(matrix, values));
  for (std::size_t k = 0; k < kSize; ++k) {
    // The eigenvalues of this matrix are 2 - 2 * cos(j * pi / 41) for j from 1 to 40. They are
    // expected in descending order, so k = 0 stands for j = 40, about 3.994.
    const double angle = std::numbers::pi * static_cast<double>(kSize - k) / (kSize + 1);
    EXPECT_NEAR(values[k], 2 - 2 * std::cos(angle), 1e-12);
    // FindEigenvalues has replaced the matrix by its eigenvectors, one in each row. Their
    // components are proportional to sin(angle), sin(2 * angle) and so on, so the first two have
    // the ratio 2 * cos(angle).
    const double* const vector = &matrix[k * kSize];
    EXPECT_NEAR(std::abs(vector[1] / vector[0]), std::abs(2 * std::cos(angle)), 1e-9);
  }
  // A NaN in the input must be reported as a failure.
  matrix[3] = std::nan("");
  EXPECT_FALSE(FindEigenvalues(matrix, values));
}

// A matrix with known singular values: a diagonal matrix with a Householder reflection.
struct KnownMatrix {
  // squares holds the squared singular values, and mirror a vector of length 1 that defines the
  // reflection. The order matters: values has been moved away when mirror is sized, so it uses
  // squares, which is initialized first.
  std::vector<double> squares, mirror;

  explicit KnownMatrix(std::vector<double> values) : squares(std::move(values)), mirror(squares.size()) {
    double length = 0;
    for (std::size_t i = 0; i < mirror.size(); ++i) length += std::pow(mirror[i] = std::sin(i + 1.0), 2);
    for (double& each : mirror) each /= std::sqrt(length);
    for (double& value : squares) value *= value;
  }
  // Subtracts from each column twice its projection on mirror. Doing so again restores the column,
  // so the reflection is its own inverse.
  void Mirror(std::size_t width, double* columns) const {
    for (std::size_t k = 0; k < width; ++k) {
      double sum = 0;
      for (std::size_t i = 0; i < mirror.size(); ++i) sum += mirror[i] * columns[i * width + k];
      for (std::size_t i = 0; i < mirror.size(); ++i) columns[i * width + k] -= 2 * sum * mirror[i];
    }
  }
  // Multiplies by the matrix's transpose times the matrix itself: reflect, scale by the squares,
  // reflect back. The eigenvalues of this product are thus exactly the squares. For width 3,
  // element 7 of y is in row 2 and is scaled by squares[2].
  Status operator()(const double* x, std::size_t width, double* y) const {
    std::copy_n(x, mirror.size() * width, y);
    Mirror(width, y);
    for (std::size_t i = 0; i < mirror.size() * width; ++i) y[i] *= squares[i / width];
    Mirror(width, y);
    return {};
  }
};

void ExpectFound(std::vector<double> values, std::size_t count, std::size_t most = SIZE_MAX) {
  const KnownMatrix matrix(values);
  SingularValues found;
  ASSERT_TRUE(
      FindSingularValues(
          {.rows = values.size(), .count = count, .tolerance = 1e-6, .multiply = matrix, .most = most}, found)
          .Ok());
  // The matrix has its own copy in the original order, so sorting here affects only the expected
  // values.
  std::ranges::sort(values, std::greater());
  // Multiplying the found vectors once more must scale each by its squared singular value. This
  // also works for repeated singular values, whose vectors aren't unique and couldn't be compared
  // with fixed ones.
  std::vector<double> products(found.vectors.size());
  (void)matrix(found.vectors.data(), count, products.data());
  for (std::size_t k = 0; k < count; ++k) {
    EXPECT_NEAR(found.values[k], values[k], 1e-8 * values[0]) << k;
    double length = 0;
    for (std::size_t i = k; i < products.size(); i += count) {
      length += found.vectors[i] * found.vectors[i];
      // The tolerance scales with the largest square. For a matrix of zeros it is 0, so the
      // products must be exactly 0, while the vectors still need length 1.
      EXPECT_NEAR(products[i], values[k] * values[k] * found.vectors[i], 2e-6 * values[0] * values[0]);
    }
    EXPECT_NEAR(length, 1, 1e-10);
  }
}

// Narrow tables may have many rows, so the limit also applies if all of their columns are requested.
TEST(SingularValues, NeedLittleMemory) {
  const KnownMatrix matrix(std::vector<double>(200, 1));
  std::size_t widest = 0;
  const auto multiply = [&](const double* x, std::size_t width, double* y) {
    widest = std::max(widest, width);
    return matrix(x, width, y);
  };
  SingularValues found;
  ASSERT_TRUE(FindSingularValues({.rows = 200, .count = 100, .multiply = multiply}, found).Ok());
  // Half of the 200 singular values are requested, yet no block handed to the callback may be
  // wider than 32 columns.
  EXPECT_LE(widest, 32u);

  // While this object exists, requests for more than 10 MB are answered with an error, which the
  // search must pass on as an exception. For 20,000 rows and 3 vectors the result takes just 480
  // KB, so it is the working memory that counts.
  const Interruption asked(
      [](std::size_t bytes) { return bytes > 10'000'000 ? ZOLT_E_NO_MEMORY : Status(); });
  EXPECT_THROW((void)FindSingularValues({.rows = 1200, .count = 1000, .multiply = multiply}, found),
               Interrupted);
  EXPECT_THROW((void)FindSingularValues({.rows = 20'000, .count = 3, .multiply = multiply}, found),
               Interrupted);
}

TEST(SingularValues, AreFoundForLargeMatrices) {
  std::vector<double> slow(2000), few(1000), twins(900), powers(700);
  for (std::size_t i = 0; i < slow.size(); ++i) slow[i] = 10 / std::sqrt(1.0 + static_cast<double>(i));
  // Seven values from 1 to 7, a hundred places apart; the other 993 are 0.
  for (std::size_t i = 0; i < 7; ++i) few[100 * i] = static_cast<double>(i + 1);
  // The integer division i / 4 makes groups of four equal values.
  for (std::size_t i = 0; i < twins.size(); ++i) twins[i] = 30 * std::exp(-0.01 * static_cast<double>(i / 4));
  for (std::size_t i = 0; i < powers.size(); ++i) powers[i] = std::exp(-0.05 * static_cast<double>(i));
  ExpectFound(slow, 20);
  ExpectFound(few, 12);  // more than exist
  // The limit equals the number of nonzero singular values, and the counts lie below, at and above
  // it.
  for (const std::size_t count : {1, 6, 7, 12}) ExpectFound(few, count, 7);
  ExpectFound(twins, 48);  // each value occurs four times
  ExpectFound(powers, 30);
  ExpectFound(std::vector<double>(800, 0), 5);
  ExpectFound({3, 1, 2}, 2);
}

// Compared with R: svd, and varimax with eps = 1e-14.
TEST(VarimaxRotation, MatchesR) {
  std::vector<double> columns{0.4602718552935,  -0.5621677430055, -0.2939693357643, 0.2464182087178,
                              -0.0589702731893, 0.7165991674962,  0.5191323898488,  0.6519376775493,
                              -0.1613028760773, 0.0565238787861,  -0.0492839548168, 0.5241589701481,
                              0.2401869006367,  -0.4241695740298, 0.0866159596318,  0.2772329463605,
                              -0.2070121124932, -0.1587998050858, 0.4457207578979,  0.1534128586827,
                              0.0991706352150,  0.1706181795315,  0.0347216280646,  0.1952977066256,
                              0.3039886306771,  0.0743192645090,  -0.1364210661743};
  const double rotated[] = {0.07339680994970,  0.7739594537234,   -0.0995007271447, 0.00935466207306,
                            0.0139997132328,   0.7598883417258,   0.82691636768475, -0.1872447694419,
                            -0.0410914662807,  -0.09213410083416, -0.0542694028919, 0.5185871406382,
                            -0.08934266169023, 0.4503301583525,   0.1852904112827,  0.12018529646396,
                            0.3574861221569,   -0.0518523513548,  0.41601835920976, 0.1046857242857,
                            0.2191048562912,   0.11295418535474,  0.0215693667506,  0.2350180062977,
                            0.30657704909613,  0.1441078857671,   -0.0422679332529};
  ASSERT_TRUE(RotateByVarimax(columns, 3).Ok());
  // Columns may be in any order and have either sign.
  for (std::size_t column = 0; column < 3; ++column) {
    // For each rotated column, farthest is the largest deviation from one candidate with one sign,
    // and nearest the smallest of these over the six candidates.
    double nearest = 1;
    for (std::size_t other = 0; other < 3; ++other) {
      for (const double sign : {-1.0, 1.0}) {
        double farthest = 0;
        for (std::size_t row = 0; row < 9; ++row) {
          farthest =
              std::max(farthest, std::abs(columns[3 * row + column] - sign * rotated[3 * row + other]));
        }
        nearest = std::min(nearest, farthest);
      }
    }
    EXPECT_LT(nearest, 1e-5);
  }
}

}  // namespace
}  // namespace zolt
