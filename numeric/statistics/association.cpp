/*
 * Computes measures of association and tests of independence from the nonempty cells of a
 * contingency table. Each public function first adds up the marginal totals and returns early for
 * tables that are too small or empty, which the later divisions rely on. The ordinal and lambda
 * classes do their counting in the constructor and derive the measures in AddTo; the uncertainty
 * coefficients come from a single function. They append to one list, so the order of the calls is
 * the order of the results. A measure with a vanishing denominator is still appended, but with
 * only its name set.
 */
#include "numeric/statistics/association.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "host/api/interruption.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

// Denominators below this count as zero.
constexpr double kNothing = 1e-30;

double Square(double x) { return x * x; }

// The marginal totals.
struct Totals {
  // Row and column indexes are used unchecked, so the cells must fit the dimensions of the table.
  explicit Totals(const CountTable& table) : ofRows(table.rows), ofColumns(table.columns) {
    Effort effort;
    for (const auto& [row, column, count] : table.cells) {
      effort.Spend(5);
      ofRows[row] += count;
      ofColumns[column] += count;
      all += count;
    }
  }

  std::vector<double> ofRows, ofColumns;
  double all = 0;
};

// Prefix sums of changing numbers: a Fenwick tree.
class PrefixSums {
 public:
  explicit PrefixSums(std::size_t size) : sums(size + 1) {}

  void Add(std::size_t place, double number) {
    // i & -i is the lowest set bit of i. Adding it leads to the next larger block that contains
    // the place: place 2 updates sums[3], sums[4], sums[8] and so on.
    for (std::size_t i = place + 1; i < sums.size(); i += i & -i) sums[i] += number;
  }
  double Before(std::size_t place) const {
    double sum = 0;
    // Removing the lowest bit jumps to the block before: the first 5 numbers are sums[5] +
    // sums[4]. Both directions take a logarithmic number of steps.
    for (std::size_t i = place; i > 0; i -= i & -i) sum += sums[i];
    return sum;
  }

 private:
  std::vector<double> sums;
};

bool IsEmpty(const CountTable& table, const Totals& totals) {
  // The negated comparison also catches a total that is not a number.
  return table.rows < 2 || table.columns < 2 || !(totals.all > 0);
}

// A measure with its confidence limits; `smallest` is its minimum possible value.
AssociationMeasure Measure(std::string_view name, double value, double variance, double smallest) {
  static const double kWidth = zprobit(0.975);
  // Rounding can push the value slightly out of its range or the variance below zero, so both are
  // limited before the root is taken. The limits are cut as well: a value of 0.9 with a variance
  // of 0.01 would reach about 1.096, so its upper limit becomes 1.
  AssociationMeasure result{name, std::clamp(value, smallest, 1.0), std::sqrt(std::max(variance, 0.0))};
  result.lower = std::max(smallest, result.value - kWidth * result.error);
  result.upper = std::min(1.0, result.value + kWidth * result.error);
  return result;
}

// For ordered categories: based on concordant and discordant pairs of observations.
class OrdinalMeasures {
 public:
  OrdinalMeasures(const CountTable& itsTable, const Totals& itsTotals)
      : table(itsTable), totals(itsTotals), n(totals.all), freeRows(n * n), freeColumns(n * n) {
    for (const double total : totals.ofRows) freeRows -= Square(total);
    for (const double total : totals.ofColumns) freeColumns -= Square(total);
    FindPairs();
    for (const Cell& cell : cells) {
      // Weighting each cell's partners by its count finds every pair from both ends, so these sums
      // are twice the number of pairs, like `freeRows` and `freeColumns`. The factor cancels out
      // in the ratios.
      concordant += cell.count * cell.concordant;
      discordant += cell.count * cell.discordant;
    }
  }

  void AddTo(std::vector<AssociationMeasure>& measures) const {
    measures.push_back(Gamma());
    measures.push_back(TauB());
    measures.push_back(TauC());
    const double excess = concordant - discordant;
    measures.push_back(Somers("Somers' D C|R", freeRows, [&](const Cell& cell) {
      return freeRows * (cell.concordant - cell.discordant) - excess * (n - totals.ofRows[cell.row]);
    }));
    measures.push_back(Somers("Somers' D R|C", freeColumns, [&](const Cell& cell) {
      return freeColumns * (cell.concordant - cell.discordant) - excess * (n - totals.ofColumns[cell.column]);
    }));
  }

 private:
  struct Cell {
    std::size_t row, column;
    double count;
    double concordant;  // observations that are larger in both variables, or smaller in both
    double discordant;  // larger in one variable and smaller in the other
  };

  // Finds, for each cell, how many observations lie in the four quadrants around it, without
  // visiting the empty cells. The cells must be sorted by row, as each row is handled as one run.
  // What lies above is accumulated; what lies below follows by subtracting from the marginal
  // totals.
  void FindPairs() {
    // Totals of the columns to the left of each column.
    std::vector<double> left(table.columns), above(table.columns);
    for (std::size_t j = 1; j < table.columns; ++j) left[j] = left[j - 1] + totals.ofColumns[j - 1];
    PrefixSums allAbove(table.columns);
    double rowsAbove = 0;
    ReserveMemory(cells, table.cells.size());
    Effort effort;
    for (auto next = table.cells.begin(); next != table.cells.end();) {
      const std::size_t row = next->row;
      const auto begin = next;
      const double rowsBelow = n - rowsAbove - totals.ofRows[row];
      double leftInRow = 0;
      for (; next != table.cells.end() && next->row == row; ++next) {
        effort.Spend(50);
        const auto [_, column, count] = *next;
        const double aboveLeft = allAbove.Before(column), aboveRight = rowsAbove - aboveLeft - above[column];
        // For the rows (3, 1) and (2, 4), the cell with 4 has 3 above left, 0 above right and
        // nothing below, so 3 concordant partners. The whole table gives `concordant` = 24 and
        // `discordant` = 4.
        const double belowLeft = left[column] - aboveLeft - leftInRow;
        const double below = totals.ofColumns[column] - above[column] - count;
        const double belowRight = rowsBelow - belowLeft - below;
        cells.push_back({row, column, count, aboveLeft + belowRight, aboveRight + belowLeft});
        leftInRow += count;
      }
      // The row is added only after all its cells are done, because observations in the same row
      // are tied and must not count as above.
      for (const auto& [_, column, count] : std::span(begin, next)) {
        allAbove.Add(column, count);
        above[column] += count;
      }
      rowsAbove += totals.ofRows[row];
    }
  }
  // Sums over observations rather than cells: each squared term counts as often as its cell.
  template <typename Term>
  double SumOfSquares(Term term) const {
    double sum = 0;
    for (const Cell& cell : cells) sum += cell.count * Square(term(cell));
    return sum;
  }

  AssociationMeasure Gamma() const {
    const double pairs = concordant + discordant;
    // Without an ordered pair the ratio is undefined. In the example with 24 and 4, gamma is 20 /
    // 28, about 0.71.
    if (pairs == 0) return {"Gamma"};
    const double sum = SumOfSquares([&](const Cell& cell) {
      return (discordant * cell.concordant - concordant * cell.discordant) / pairs;
    });
    return Measure("Gamma", (concordant - discordant) / pairs, 16 * sum / Square(pairs), -1);
  }

  AssociationMeasure TauB() const {
    // Rounding may leave a tiny negative number when all observations share a row or column, and
    // its root would not be a number.
    const double scale = std::sqrt(std::max(freeRows, 0.0)) * std::sqrt(std::max(freeColumns, 0.0));
    if (scale == 0) return {"Kendall's Tau-B"};
    const double tau = (concordant - discordant) / scale;
    const double sum = SumOfSquares([&](const Cell& cell) {
      const double weight = totals.ofRows[cell.row] * freeColumns + totals.ofColumns[cell.column] * freeRows;
      // The terms and `mean` are already divided by `scale`, so the variance below divides by its
      // square and not by its fourth power. Change these places only together.
      return (2 * scale * (cell.concordant - cell.discordant) + tau * weight) / scale;
    });
    const double mean = n * n * n * Square(tau * (freeRows + freeColumns) / scale);
    return Measure("Kendall's Tau-B", tau, (sum - mean) / Square(scale), -1);
  }

  AssociationMeasure TauC() const {
    const double excess = concordant - discordant;
    const auto smaller = static_cast<double>(std::min(table.rows, table.columns));
    // Cannot divide by zero, since tables with fewer than two rows or columns never get here.
    const double factor = smaller / (smaller - 1);
    const double sum = SumOfSquares([](const Cell& cell) { return cell.concordant - cell.discordant; });
    const double variance = 4 * Square(factor / (n * n)) * (sum - excess * excess / n);
    return Measure("Stuart's Tau-c", factor * excess / (n * n), variance, -1);
  }

  template <typename Term>
  AssociationMeasure Somers(std::string_view name, double given, Term term) const {
    if (freeRows < kNothing || freeColumns < kNothing) return {name};
    // `term` already contains the factor `given`, which is why the fourth power is needed here.
    const double variance = 4 * SumOfSquares(term) / Square(given * given);
    return Measure(name, (concordant - discordant) / given, variance, -1);
  }

  const CountTable& table;
  const Totals& totals;
  // Must stay between `totals`, which initializes it, and `freeRows` and `freeColumns`, which
  // start from its square: members are initialized in the order of their declaration.
  const double n;
  std::vector<Cell> cells;
  double freeRows, freeColumns;  // twice the number of pairs of observations in different rows, or columns
  double concordant = 0, discordant = 0;
};

// Goodman and Kruskal's lambda: how much knowing one category reduces the errors in predicting the other.
class LambdaMeasures {
 public:
  LambdaMeasures(const CountTable& itsTable, const Totals& itsTotals)
      : table(itsTable),
        totals(itsTotals),
        ofRows(table.rows),
        ofColumns(table.columns),
        rowsMatch(table.rows, kNone),
        columnsMatch(table.columns, kNone) {
    for (const auto& [row, column, count] : table.cells) {
      ofRows[row] = std::max(ofRows[row], count);
      ofColumns[column] = std::max(ofColumns[column], count);
    }
    for (const auto& [row, column, count] : table.cells) {
      // A count can be the largest of both its row and its column. With ties, the first such cell
      // in table order claims the pair and later ones are passed over, so no row or column is
      // matched twice.
      const bool isLargest = count == ofRows[row] && count == ofColumns[column];
      if (!isLargest || rowsMatch[row] != kNone || columnsMatch[column] != kNone) continue;
      rowsMatch[row] = column;
      columnsMatch[column] = row;
      matched += count;
    }
  }

  void AddTo(std::vector<AssociationMeasure>& measures) const {
    const double n = totals.all;
    // The first of equally large categories is taken, here and for the columns.
    const auto row =
        static_cast<std::size_t>(std::ranges::max_element(totals.ofRows) - totals.ofRows.begin());
    const auto column =
        static_cast<std::size_t>(std::ranges::max_element(totals.ofColumns) - totals.ofColumns.begin());
    const double sumOfRows = Sum(ofRows), sumOfColumns = Sum(ofColumns);
    const double largestRow = totals.ofRows[row], largestColumn = totals.ofColumns[column];
    double inColumn = 0, inRow = 0;  // largest counts in the largest column, or row
    double inBoth = 0;
    for (const auto& [i, j, count] : table.cells) {
      // A row whose largest count occurs more than once must not count for the largest column if
      // it is already matched with another one. The same holds for columns and the largest row.
      const bool isRowElsewhere = rowsMatch[i] != kNone && rowsMatch[i] != column;
      const bool isColumnElsewhere = columnsMatch[j] != kNone && columnsMatch[j] != row;
      if (j == column && count == ofRows[i] && !isRowElsewhere) inColumn += count;
      if (i == row && count == ofColumns[j] && !isColumnElsewhere) inRow += count;
      if (i == row && j == column) inBoth = count;
    }
    measures.push_back(Asymmetric("Lambda Asymmetric C|R", sumOfRows, largestColumn, inColumn));
    measures.push_back(Asymmetric("Lambda Asymmetric R|C", sumOfColumns, largestRow, inRow));

    // `w` is the number of errors in predicting both categories without knowing the other, `v` the
    // number with that knowledge. If all observations are in one cell, `w` is zero and nothing can
    // be reduced.
    const double w = 2 * n - largestColumn - largestRow, v = 2 * n - sumOfRows - sumOfColumns;
    if (w < kNothing) return measures.push_back({"Lambda Symmetric"});
    const double x = ofRows[row] + ofColumns[column] + inRow + inColumn;
    const double variance =
        (w * v * (8 * n - w - v - 2 * x) - 2 * w * w * (n - matched) - 2 * v * v * (n - inBoth)) /
        Square(w * w);
    const double value = (sumOfRows + sumOfColumns - largestColumn - largestRow) / w;
    measures.push_back(Measure("Lambda Symmetric", value, variance, 0));
  }

 private:
  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

  static double Sum(const std::vector<double>& values) {
    return std::accumulate(values.begin(), values.end(), 0.0);
  }

  AssociationMeasure Asymmetric(std::string_view name, double sum, double largest, double there) const {
    // For the rows (3, 1) and (2, 4), C|R has a `sum` of 3 + 4 = 7 and a `largest` of 5, so
    // knowing the row reduces 5 errors to 3 and lambda is 2 / 5.
    const double n = totals.all, rest = n - largest;
    if (rest < kNothing) return {name};
    const double variance = (n - sum) * (sum + largest - 2 * there) / (rest * rest * rest);
    return Measure(name, (sum - largest) / rest, variance, 0);
  }

  const CountTable& table;
  const Totals& totals;
  std::vector<double> ofRows, ofColumns;  // the largest counts
  // Rows and columns that share their largest count; each belongs to at most one such pair.
  std::vector<std::size_t> rowsMatch, columnsMatch;
  double matched = 0;
};

// The uncertainty coefficient: how much knowing one category reduces the entropy of the other.
void AddUncertainty(const CountTable& table, const Totals& totals,
                    std::vector<AssociationMeasure>& measures) {
  const double n = totals.all;
  // Returns the logarithm of each share and adds share times logarithm to `negatedEntropy`, which
  // must start at 0. Zero counts contribute nothing, in line with the limit of x log x.
  const auto logs = [n](const std::vector<double>& counts, double& negatedEntropy) {
    std::vector<double> result;
    ReserveMemory(result, counts.size());
    Effort effort;
    for (const double count : counts) {
      effort.Spend(10);
      result.push_back(count > 0 ? std::log(count / n) : 0);
      negatedEntropy += count / n * result.back();
    }
    return result;
  };
  std::vector<double> counts;
  // Keeps the order of the table's cells, because `variance` looks up both by the same index.
  for (const CountTable::Cell& cell : table.cells) counts.push_back(cell.count);
  double ofRows = 0, ofColumns = 0, ofBoth = 0;
  const std::vector<double> rows = logs(totals.ofRows, ofRows), columns = logs(totals.ofColumns, ofColumns),
                            cells = logs(counts, ofBoth);
  // All the entropies are negated, so the signs cancel out in the ratios. With 5 observations in
  // each of two diagonal cells, all three are log 0.5, about -0.69, and so is `shared`: the
  // coefficient is 1.
  const double shared = ofRows + ofColumns - ofBoth, sum = ofRows + ofColumns;

  // The variance of a ratio, given the contribution of each cell to its numerator and denominator.
  const auto variance = [&](double scale, auto term) {
    double squares = 0;
    for (std::size_t i = 0; i < cells.size(); ++i) {
      const auto& [row, column, count] = table.cells[i];
      squares += count / n * Square(term(cells[i], rows[row], columns[column]));
    }
    return squares / (n * Square(scale * scale));
  };
  const auto add = [&](std::string_view name, double value, double scale, auto term) {
    // The scales are negative or zero, hence the absolute value. If a scale is zero, `value` has
    // already been divided by it, but is dropped here.
    const bool isKnown = std::abs(scale) > kNothing;
    measures.push_back(isKnown ? Measure(name, value, variance(scale, term), 0) : AssociationMeasure{name});
  };
  add("Uncertainty Coefficient C|R", shared / ofColumns, ofColumns,
      [&](double both, double row, double column) {
        return ofColumns * (both - row) + (ofRows - ofBoth) * column;
      });
  add("Uncertainty Coefficient R|C", shared / ofRows, ofRows, [&](double both, double row, double column) {
    return ofRows * (both - column) + (ofColumns - ofBoth) * row;
  });
  add("Uncertainty Coefficient Symmetric", 2 * shared / sum, sum,
      [&](double both, double row, double column) { return 2 * (sum * both - ofBoth * (row + column)); });
}

}  // namespace

CountTable::CountTable(std::size_t rowCount, std::size_t columnCount, const std::vector<double>& counts)
    : rows(rowCount), columns(columnCount) {
  // With 3 columns, index 5 is row 1, column 2. Going row by row gives the sorted cells that
  // FindPairs needs, and an empty `counts` never divides by `columns`.
  for (std::size_t i = 0; i < counts.size(); ++i) Add(i / columns, i % columns, counts[i]);
}

std::vector<AssociationMeasure> MeasureAssociation(const CountTable& table) {
  const Totals totals(table);
  std::vector<AssociationMeasure> measures;
  if (IsEmpty(table, totals)) return measures;
  OrdinalMeasures(table, totals).AddTo(measures);
  LambdaMeasures(table, totals).AddTo(measures);
  AddUncertainty(table, totals, measures);
  return measures;
}

std::vector<AssociationMeasure> TestIndependence(const CountTable& table) {
  const Totals totals(table);
  if (IsEmpty(table, totals)) return {};
  double squares = 0, logs = 0, elsewhere = totals.all;  // expected counts of the empty cells
  for (const auto& [row, column, count] : table.cells) {
    // Positive for each stored cell, because Add accepts only positive counts and these are part
    // of both totals.
    const double expected = totals.ofRows[row] * totals.ofColumns[column] / totals.all;
    squares += Square(count - expected) / expected;
    logs += count * std::log(count / expected);
    elsewhere -= expected;
  }
  // An empty cell contributes (0 - expected)² / expected, which is just its expected count, so the
  // remainder covers all empty cells at once. In a full table the remainder is mere rounding and
  // is left out.
  if (table.cells.size() < table.rows * table.columns) squares += std::max(elsewhere, 0.0);
  // Converting before multiplying avoids an integer overflow for huge tables.
  const double df = static_cast<double>(table.rows - 1) * static_cast<double>(table.columns - 1);
  const auto test = [df](std::string_view name, double value) {
    AssociationMeasure result{name, value};
    result.df = df;
    result.probability = zpgx2f(value, df);
    return result;
  };
  return {test("Chi-Square", squares), test("Likelihood Ratio Chi-Square", std::max(2 * logs, 0.0))};
}

}  // namespace zolt
