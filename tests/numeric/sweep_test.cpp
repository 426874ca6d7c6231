/*
 * Checks sweeps of a symmetric matrix in packed storage, which replace pivots by their inverses in
 * place and are undone by repeating them. The plain function, called through a struct that owns
 * its buffers, is compared with values worked out by hand and then serves as the reference for the
 * sweep object. Both keep a flag per column, '1' while it is swept, and pass over a pivot that
 * fails its tolerance. Results of the object must equal the reference exactly, so even a different
 * order of arithmetic in either one can fail here.
 */
#include "numeric/linear/sweep.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <string>

#include "numeric/linear/vectors.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// A packed matrix, and flags for the columns that have been swept.
struct Swept {
  Swept(std::vector<double> packed, int n) : matrix(std::move(packed)), flags(n, '0'), work(n) {}
  void Sweep(int k, double tolerance = 0) {
    const int n = static_cast<int>(flags.size());
    // The size comes from the flags, so matrix, flags and work must keep the lengths given by the
    // constructor: n * (n + 1) / 2, n and n.
    qjzsweep(matrix.data(), k, n, flags.data(), work.data(), tolerance);
  }
  std::vector<double> matrix;
  std::string flags;
  std::vector<double> work;
};

// The packed {4, 2, 9} is the matrix with rows (4, 2) and (2, 9). Sweeping column 0 gives 1/4, 2/4
// and 9 - 2 * 2/4 = 8. Sweeping column 1 gives 1/9 for the pivot and a negative -2/9, because the
// stored element then lies in the row of the pivot instead of its column.
TEST(SweepOperator, MatchesAResultComputedByHand) {
  Swept first({4, 2, 9}, 2), second({4, 2, 9}, 2);
  first.Sweep(0);
  EXPECT_THAT(first.matrix, ElementsAre(0.25, 0.5, 8));
  EXPECT_EQ(first.flags, "10");
  second.Sweep(1);
  EXPECT_THAT(second.matrix, ElementsAre(4 - 4.0 / 9, -2.0 / 9, 1.0 / 9));
}

// A tolerance of 0 or more is compared with the pivot itself, so -4 fails against 0. A negative
// one is compared by size, so -4 passes against -1e-8. Equality fails in both forms, and a pivot
// that fails leaves matrix and flag as they were.
TEST(SweepOperator, ComparesPivotsOrTheirSizesWithTheTolerance) {
  const struct {
    double pivot, tolerance;
    bool swept;
  } cases[] = {{0.5, 0.5, false}, {0.50001, 0.5, true}, {-4, 0, false},
               {-4, -1e-8, true}, {1e-8, -1e-8, false}, {-1e-8, -1e-8, false}};
  for (const auto& [pivot, tolerance, swept] : cases) {
    Swept one({pivot}, 1);
    one.Sweep(0, tolerance);
    EXPECT_EQ(one.matrix[0], swept ? 1 / pivot : pivot) << pivot << ' ' << tolerance;
    EXPECT_EQ(one.flags, swept ? "1" : "0");
  }
}

TEST(SweepOperator, InvertsAndRestoresAMatrix) {
  constexpr int n = 20;
  const std::vector<double> original = PositivePacked(n, 1);
  Swept all(original, n);
  for (int k = 0; k < n; ++k) all.Sweep(k);
  EXPECT_EQ(all.flags, std::string(n, '1'));
  Dense identity(n, n);
  for (int i = 0; i < n; ++i) identity(i, i) = 1;
  ExpectNear((Dense::Symmetric(original, n) * Dense::Symmetric(all.matrix, n)).values, identity.values);
  for (const int k : {3, 19, 0, 7}) all.Sweep(k);  // sweep out, in any order
  for (int k = 0; k < n; ++k) {
    if (all.flags[k] == '1') all.Sweep(k);
  }
  ExpectNear(all.matrix, original, 1e-10);
}

// Columns 5 and 40 are collinear, if n allows.
std::vector<double> Collinear(int n) {
  // Twice as many rows as columns, so that the dependencies set below are the ones that cost a
  // pivot.
  Dense x = Dense::Random(2 * n, n, 7);
  for (int i = 0; i < x.rows; ++i) {
    if (n > 5) x(i, 5) = x(i, 1) - x(i, 3);
    if (n > 40) x(i, 40) = 2 * x(i, 39);
  }
  return (x.Transposed() * x).Packed();
}

// Returns the matrix that the object has swept in place, and leaves its flags in the caller's
// string. The first pass covers all columns in ranges of the given length, the last one cut off at
// n. The second pass repeats every third column from the middle on, which sweeps out those that
// are in.
std::vector<double> SweepWith(int n, int threads, int together, std::string& flags) {
  std::vector<double> matrix = Collinear(n);
  flags.assign(n, '?');
  SweepParms parms;
  parms.n = n;
  parms.threads = threads;
  parms.matrix = matrix.data();
  parms.flags = flags.data();
  SweepObject object(parms);
  for (int k = 0; k < n; k += together) object.Sweep(k, std::min(n, k + together));
  for (int k = n / 2; k < n; k += 3) object.Sweep(k, k + 1);
  return matrix;
}

TEST(SweepObject, HasIdenticalResultsForAnyThreadsAndRanges) {
  for (const int n : {1, 6, 33, 100, 450}) {
    SCOPED_TRACE(n);
    std::string flags, others;
    const std::vector<double> alone = SweepWith(n, 1, 1, flags);
    if (n > 5) {
      EXPECT_EQ(flags[5], '0');
    }
    EXPECT_EQ(SweepWith(n, 1, n, others), alone);
    EXPECT_EQ(others, flags);
    EXPECT_EQ(SweepWith(n, 4, n, others), alone);
    EXPECT_EQ(SweepWith(n, 3, 50, others), alone);

    Swept single(Collinear(n), n);
    // A copy of the matrix before any sweep, because the tolerances are relative to the original
    // diagonal, which the sweeps overwrite.
    const std::vector<double> tolerances = single.matrix;
    for (int k = 0; k < n; ++k) single.Sweep(k, 1.110223024625157e-09 * tolerances[PackedRow(k) + k]);
    // A column that is in gets a tolerance of 0, so that any positive pivot can be swept out
    // again, however small.
    for (int k = n / 2; k < n; k += 3) single.Sweep(k, single.flags[k] == '1' ? 0 : 1e-6);
    EXPECT_EQ(single.matrix, alone);
  }
}

// Estimates of columns unrelated to the response must be exactly 0, in any order of sweeps.
TEST(SweepObject, ReturnsNoNegativeZeros) {
  constexpr int n = 9;
  std::mt19937 random(1);
  std::vector<double> start(PackedRow(n));
  for (int i = 0; i < n; ++i) {
    // The cast comes before the subtraction, since 0 - 1 would wrap around in the unsigned type of
    // the generator.
    for (int j = 0; j < i; ++j) start[PackedRow(i) + j] = static_cast<int>(random() % 3) - 1;
    // The diagonal of 18 exceeds the sum of at most 8 sizes beside it, so the matrix is positive
    // definite and no pivot gets near 0 in any order.
    start[PackedRow(i) + i] = 2 * n;
  }
  // Each length divides n = 9, so k + together never passes the end.
  for (const int together : {1, 3, n}) {
    std::vector<double> matrix = start;
    SweepParms parms;
    parms.n = n;
    parms.matrix = matrix.data();
    SweepObject object(parms);
    Swept single(start, n);
    for (int k = 0; k < n; k += together) {
      object.Sweep(k, k + together);
      for (int each = k; each < k + together; ++each) single.Sweep(each, 1e-6);
      for (const auto& values : {matrix, single.matrix}) {
        // Negative zero equals 0 in a comparison, so only its sign bit tells them apart.
        for (const double value : values) ASSERT_FALSE(value == 0 && std::signbit(value)) << together;
      }
    }
  }
}

TEST(SweepObject, AppliesTolerancesByRow) {
  std::vector<double> matrix = {1, 0, 1, 0, 0, 1};
  const std::vector<double> base = {1e9, 1, 1}, limit = {1};
  SweepParms parms;
  parms.n = 3;
  parms.matrix = matrix.data();
  parms.epsBase = base.data();
  SweepHandle* handle = qjsweepInit(&parms, nullptr);
  ASSERT_NE(handle, nullptr);
  // Without limits the call is refused with 1. The next one sets the limit of row 1 alone.
  EXPECT_EQ(qjsweepSetRowEpsilon(handle, nullptr, 0, 3), 1);
  EXPECT_EQ(qjsweepSetRowEpsilon(handle, limit.data(), 1, 1), 0);
  // The return value is 0 even for columns whose pivot is rejected; only the flags tell.
  for (int k = 0; k < 3; ++k) EXPECT_EQ(qjsweep(handle, k), 0);
  EXPECT_EQ(std::string(qjsweepGetDFPtr(handle), 3), "001");  // below, at and above the tolerance
  // This clears the flags as well as the tolerances: had column 2 kept its '1', the next sweep
  // would take it out and give "110".
  qjsweepInitDFAndEps(handle);
  qjsweepInitDFAndEps(nullptr);
  for (int k = 0; k < 3; ++k) EXPECT_EQ(qjsweep(handle, k), 0);
  EXPECT_EQ(std::string(qjsweepGetDFPtr(handle), 3), "111");
  // A swept pivot is only swept out while it is positive.
  matrix[0] = -1;
  EXPECT_EQ(qjsweep(handle, 0), 0);
  EXPECT_EQ(qjsweepGetDFPtr(handle)[0], '1');
  qjsweepTerm(handle);
}

// A number x, and x by the levels of a class, with missing values replaced by means. The parts add up to x
// except in these rows, where indicators of missing values explain the difference.
TEST(SweepObject, IgnoresPivotsThatAreRoundingErrors) {
  // Columns are the constant 0, x in 1, x by level in 2 to 5, the indicator of missing values in
  // 6, and that by level in 7 to 10. Column 6 is the sum of 7 to 10, and column 1 less columns 2
  // to 5 is a weighted sum of them. These two equations determine columns 9 and 10 from the
  // earlier ones, so their pivots are pure rounding error and the last two flags must stay '0'.
  constexpr int kLevels = 4, kColumns = 2 * kLevels + 3;
  constexpr double kMean = 2.006, kMeans[kLevels] = {2.036, 1.889, 2.014, 2.022};
  for (unsigned seed = 1; seed <= 12; ++seed) {
    std::vector<double> matrix(PackedRow(kColumns));
    std::minstd_rand random(seed);
    for (int row = 0; row < 10'000; ++row) {
      // Levels 0 to 2 get about a tenth of the rows each, and the last gets the remaining seven
      // tenths.
      const std::size_t level = std::min<std::size_t>(random() % 10, kLevels - 1);
      const bool isMissing = random() % 20 == 0;
      const double x = 4e-9 * static_cast<double>(random());
      std::vector<double> line(kColumns);
      line[0] = 1;
      line[1] = isMissing ? kMean : x;
      line[2 + level] = isMissing ? kMeans[level] : x;
      line[2 + kLevels] = isMissing;
      line[3 + kLevels + level] = isMissing;
      zscp(line.data(), kColumns, matrix.data(), 1);
    }
    SweepObject object({.n = kColumns, .matrix = matrix.data()});
    object.Sweep(0, kColumns);
    EXPECT_EQ(std::string(object.Flags(), kColumns), "11111111100") << seed;
  }
}

TEST(SweepObject, CanBeResetToALargerMatrix) {
  constexpr int n = 4, larger = 40;
  const std::vector<double> small = PositivePacked(n, 1), large = PositivePacked(larger, 2);
  std::vector<double> first = small, second = large;
  SweepParms parms;
  parms.n = n;
  parms.matrix = first.data();
  parms.copyMatrix = true;
  SweepObject object(parms);
  object.Sweep(0, n);
  object.Reset(larger, second.data(), nullptr, false);
  EXPECT_EQ(std::string(object.Flags(), larger), std::string(larger, '0'));
  object.Sweep(0, larger);
  Swept expected(large, larger);
  for (int k = 0; k < larger; ++k) expected.Sweep(k);
  EXPECT_EQ(std::vector<double>(object.Matrix(), object.Matrix() + large.size()), expected.matrix);
  // With copyMatrix set, the object works on its own copy, also after a reset, so both inputs keep
  // their values.
  EXPECT_EQ(first, small);
  EXPECT_EQ(second, large);

  std::string flags(n, '?');
  object.Reset(n, first.data(), flags.data(), false);
  object.Sweep(0, 2);
  // The reset must have overwritten each '?' with '0', although only columns 0 and 1 are swept
  // afterwards.
  EXPECT_EQ(flags, "1100");
  EXPECT_EQ(object.Flags(), flags.data());
}

}  // namespace
}  // namespace zolt
