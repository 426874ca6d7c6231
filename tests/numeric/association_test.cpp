/*
 * Checks measures of association and tests of independence for tables of counts. A small table is
 * compared with fixed reference values, and a sparse one with sums over all pairs of cells that
 * are computed here by definition. Other tests cover tables for which measures are undefined or
 * the association is perfect, and calculations that are interrupted. Results are partly addressed
 * by position, so the order of the measures matters, too.
 */
#include "numeric/statistics/association.h"

#include <gtest/gtest.h>

#include <cmath>

#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

// Three rows of four counts, stored row by row, with a total of 89. For example, Lambda C|R is (12
// + 16 + 14 - 28) / (89 - 28) = 14 / 61: the largest count of each row against the largest column
// total, 28.
const CountTable kTable{3, 4, {12, 4, 3, 1, 6, 16, 9, 4, 1, 8, 14, 11}};

// Compared with SciPy where it has the measure. Standard errors by the delta method with finite differences.
TEST(Association, MatchesReferenceValues) {
  const struct {
    const char* name;
    double value, error;
  } expected[] = {
      {"Gamma", 0.636363636, 0.094853},
      {"Kendall's Tau-B", 0.464903441, 0.077711},
      {"Stuart's Tau-c", 0.482514834, 0.082658},
      {"Somers' D C|R", 0.495719844, 0.083045},
      {"Somers' D R|C", 0.436002738, 0.073110},
      {"Lambda Asymmetric C|R", 0.229508197, 0.088705},
      {"Lambda Asymmetric R|C", 0.333333333, 0.113150},
      {"Lambda Symmetric", 0.278260870, 0.090593},
      {"Uncertainty Coefficient C|R", 0.131829022, 0.042690},
      {"Uncertainty Coefficient R|C", 0.167720649, 0.054258},
      {"Uncertainty Coefficient Symmetric", 0.147624593, 0.047746},
  };
  const std::vector<AssociationMeasure> found = MeasureAssociation(kTable);
  ASSERT_EQ(found.size(), std::size(expected));
  for (std::size_t i = 0; i < found.size(); ++i) {
    EXPECT_EQ(found[i].name, expected[i].name);
    EXPECT_NEAR(found[i].value, expected[i].value, 1e-9) << found[i].name;
    EXPECT_NEAR(found[i].error, expected[i].error, 2e-6) << found[i].name;
    // The limits enclose 95%, that is 1.959964 standard errors on each side.
    EXPECT_NEAR(found[i].upper - found[i].lower, 2 * 1.959964 * found[i].error, 1e-6) << found[i].name;
  }
}

TEST(Association, TestsIndependence) {
  const std::vector<AssociationMeasure> tests = TestIndependence(kTable);
  ASSERT_EQ(tests.size(), 2u);
  EXPECT_NEAR(tests[0].value, 33.26949414887413, 1e-12);
  EXPECT_NEAR(tests[0].probability, 9.30516091220482e-06, 1e-17);
  EXPECT_NEAR(tests[1].value, 31.947614162046392, 1e-12);
  EXPECT_NEAR(tests[1].probability, 1.6699252761178674e-05, 1e-17);
  // (3 - 1) * (4 - 1) degrees of freedom.
  EXPECT_EQ(tests[0].df, 6);
  // Every count equals its expected value 2, so the likelihood ratio takes only logarithms of 1
  // and is exactly 0.
  EXPECT_EQ(TestIndependence({2, 2, {2, 2, 2, 2}})[1].value, 0);
}

TEST(Association, IsMissingWhereUndefined) {
  EXPECT_TRUE(MeasureAssociation({1, 3, {1, 2, 3}}).empty());
  EXPECT_TRUE(TestIndependence({2, 2, {0, 0, 0, 0}}).empty());
  // The second row exists but is empty, so the table still gets all measures. No two observations
  // differ in both row and column, which makes Gamma 0 / 0. Stuart's Tau-c divides by the squared
  // total, 49, and is therefore 0 instead of missing.
  const std::vector<AssociationMeasure> oneRow = MeasureAssociation({2, 2, {3, 4, 0, 0}});
  ASSERT_EQ(oneRow.size(), 11u);
  for (const std::size_t i : {0, 1, 3, 4}) EXPECT_TRUE(IsMissing(oneRow[i].value)) << oneRow[i].name;
  EXPECT_EQ(oneRow[2].value, 0);
  const std::vector<AssociationMeasure> perfect = MeasureAssociation({2, 2, {10, 0, 0, 10}});
  for (const AssociationMeasure& measure : perfect) EXPECT_NEAR(measure.value, 1, 1e-15) << measure.name;
  EXPECT_EQ(perfect[0].lower, 1);
}

// Tables with many levels take long.
TEST(Association, CanBeInterrupted) {
  const CountTable large{1000, 1000, std::vector<double>(1'000'000, 1)};
  // Has to live as long as the calculations below. The lambdas return success if a calculation
  // runs to its end, so the client's error shows that it was stopped on the way.
  const Interruption gone([](std::size_t) { return ZOLT_E_CLIENT_IO; });
  EXPECT_EQ(Attempt([&] { return (void)MeasureAssociation(large), Status(); }), ZOLT_E_CLIENT_IO);
  EXPECT_EQ(Attempt([&] { return (void)TestIndependence(large), Status(); }), ZOLT_E_CLIENT_IO);
}

// Few pairs of many values have rows. The expected values are computed from all pairs, by definition.
TEST(Association, MatchesSumsOverAllPairs) {
  constexpr std::size_t kRows = 40, kColumns = 30;
  std::vector<double> counts(kRows * kColumns), ofRows(kRows), ofColumns(kColumns);
  for (std::uint64_t i = 0; i < 150; ++i) {
    // Hashes of fixed numbers give the same table in every run. The column lies at most 16 after
    // the row, modulo 30, so the two are related. At most 150 of the 1200 cells are filled.
    const std::uint64_t row = smix64(i) % kRows, column = (row + smix64(i + 1000) % 17) % kColumns;
    ++counts[row * kColumns + column], ++ofRows[row], ++ofColumns[column];
  }
  double agreeing = 0, opposed = 0, squares = 0;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    const std::size_t row = i / kColumns, column = i % kColumns;
    for (std::size_t k = 0; k < counts.size(); ++k) {
      const std::size_t otherRow = k / kColumns, otherColumn = k % kColumns;
      // Pairs with the same row or column are ties and count for neither side.
      if (otherRow == row || otherColumn == column) continue;
      ((otherRow > row) == (otherColumn > column) ? agreeing : opposed) += counts[i] * counts[k];
    }
    const double expected = ofRows[row] * ofColumns[column] / 150;
    // A row or column without observations has the expected value 0 and would add 0 / 0.
    if (expected > 0) squares += (counts[i] - expected) * (counts[i] - expected) / expected;
  }
  const CountTable table(kRows, kColumns, counts);
  const std::vector<AssociationMeasure> measures = MeasureAssociation(table);
  ASSERT_EQ(measures.size(), 11u);
  EXPECT_NEAR(measures[0].value, (agreeing - opposed) / (agreeing + opposed), 1e-12);
  // The loops meet each pair of cells twice, once in either order, so the usual factor 2 is
  // already in the sums. The smaller dimension, 30, gives the factor 30 / 29.
  EXPECT_NEAR(measures[2].value, 30.0 / 29 * (agreeing - opposed) / (150.0 * 150), 1e-12);
  EXPECT_NEAR(TestIndependence(table)[0].value, squares, 1e-9);
}

}  // namespace
}  // namespace zolt
