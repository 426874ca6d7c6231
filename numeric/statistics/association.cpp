#include "numeric/statistics/association.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/api/interruption.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

constexpr double kNothing = 1e-30;

double Square(double x) { return x * x; }

struct Totals {
  explicit Totals(const CountTable& table) : ofRows(table.rows), ofColumns(table.columns) {
    Effort effort;
    for (std::size_t i = 0; i < table.rows; ++i) {
      effort.Spend(table.columns);
      for (std::size_t j = 0; j < table.columns; ++j) {
        const double count = table.counts[i * table.columns + j];
        ofRows[i] += count;
        ofColumns[j] += count;
        all += count;
      }
    }
  }

  std::vector<double> ofRows, ofColumns;
  double all = 0;
};

bool IsEmpty(const CountTable& table, const Totals& totals) {
  return table.rows < 2 || table.columns < 2 || !(totals.all > 0);
}

// A measure with its limits; `smallest` is the least that it can be.
AssociationMeasure Measure(std::string_view name, double value, double variance, double smallest) {
  static const double kWidth = zprobit(0.975);
  AssociationMeasure result{name, std::clamp(value, smallest, 1.0), std::sqrt(std::max(variance, 0.0))};
  result.lower = std::max(smallest, result.value - kWidth * result.error);
  result.upper = std::min(1.0, result.value + kWidth * result.error);
  return result;
}

// For ordered categories: pairs of observations that agree or disagree in the order of both.
class OrdinalMeasures {
 public:
  OrdinalMeasures(const CountTable& itsTable, const Totals& itsTotals)
      : table(itsTable), totals(itsTotals), n(totals.all), freeRows(n * n), freeColumns(n * n) {
    for (const double total : totals.ofRows) freeRows -= Square(total);
    for (const double total : totals.ofColumns) freeColumns -= Square(total);
    ForEachCell([&](const Cell& cell) {
      agreeing += cell.count * cell.agreeing;
      opposed += cell.count * cell.opposed;
    });
  }

  void AddTo(std::vector<AssociationMeasure>& measures) const {
    measures.push_back(Gamma());
    measures.push_back(TauB());
    measures.push_back(TauC());
    const double excess = agreeing - opposed;
    measures.push_back(Somers("Somers' D C|R", freeRows, [&](const Cell& cell) {
      return freeRows * (cell.agreeing - cell.opposed) - excess * (n - totals.ofRows[cell.row]);
    }));
    measures.push_back(Somers("Somers' D R|C", freeColumns, [&](const Cell& cell) {
      return freeColumns * (cell.agreeing - cell.opposed) - excess * (n - totals.ofColumns[cell.column]);
    }));
  }

 private:
  struct Cell {
    std::size_t row, column;
    double count;
    double agreeing;  // observations that are larger, or smaller, in both
    double opposed;   // larger in one and smaller in the other
  };

  // Sums of what lies above and below a row and on either side of a column move along with the cells.
  template <typename Use>
  void ForEachCell(Use use) const {
    std::vector<double> above(table.columns);
    double rowsAbove = 0;
    Effort effort;
    for (std::size_t i = 0; i < table.rows; ++i) {
      effort.Spend(table.columns);
      const double* const counts = table.counts.data() + i * table.columns;
      const double rowsBelow = n - rowsAbove - totals.ofRows[i];
      double aboveLeft = 0, belowLeft = 0;
      for (std::size_t j = 0; j < table.columns; ++j) {
        const double below = totals.ofColumns[j] - above[j] - counts[j];
        const double aboveRight = rowsAbove - aboveLeft - above[j];
        const double belowRight = rowsBelow - belowLeft - below;
        if (counts[j] > 0) use(Cell{i, j, counts[j], aboveLeft + belowRight, aboveRight + belowLeft});
        aboveLeft += above[j];
        belowLeft += below;
      }
      rowsAbove += totals.ofRows[i];
      for (std::size_t j = 0; j < table.columns; ++j) above[j] += counts[j];
    }
  }
  template <typename Term>
  double SumOfSquares(Term term) const {
    double sum = 0;
    ForEachCell([&](const Cell& cell) { sum += cell.count * Square(term(cell)); });
    return sum;
  }

  AssociationMeasure Gamma() const {
    const double pairs = agreeing + opposed;
    if (pairs == 0) return {"Gamma"};
    const double sum = SumOfSquares(
        [&](const Cell& cell) { return (opposed * cell.agreeing - agreeing * cell.opposed) / pairs; });
    return Measure("Gamma", (agreeing - opposed) / pairs, 16 * sum / Square(pairs), -1);
  }

  AssociationMeasure TauB() const {
    const double scale = std::sqrt(std::max(freeRows, 0.0)) * std::sqrt(std::max(freeColumns, 0.0));
    if (scale == 0) return {"Kendall's Tau-B"};
    const double tau = (agreeing - opposed) / scale;
    const double sum = SumOfSquares([&](const Cell& cell) {
      const double weight = totals.ofRows[cell.row] * freeColumns + totals.ofColumns[cell.column] * freeRows;
      return (2 * scale * (cell.agreeing - cell.opposed) + tau * weight) / scale;
    });
    const double mean = n * n * n * Square(tau * (freeRows + freeColumns) / scale);
    return Measure("Kendall's Tau-B", tau, (sum - mean) / Square(scale), -1);
  }

  AssociationMeasure TauC() const {
    const double excess = agreeing - opposed;
    const auto smaller = static_cast<double>(std::min(table.rows, table.columns));
    const double factor = smaller / (smaller - 1);
    const double sum = SumOfSquares([](const Cell& cell) { return cell.agreeing - cell.opposed; });
    const double variance = 4 * Square(factor / (n * n)) * (sum - excess * excess / n);
    return Measure("Stuart's Tau-c", factor * excess / (n * n), variance, -1);
  }

  template <typename Term>
  AssociationMeasure Somers(std::string_view name, double given, Term term) const {
    if (freeRows < kNothing || freeColumns < kNothing) return {name};
    const double variance = 4 * SumOfSquares(term) / Square(given * given);
    return Measure(name, (agreeing - opposed) / given, variance, -1);
  }

  const CountTable& table;
  const Totals& totals;
  const double n;
  double freeRows, freeColumns;  // twice the pairs of observations that differ in the row, or the column
  double agreeing = 0, opposed = 0;
};

// How much better one category can be guessed when the other is known.
class LambdaMeasures {
 public:
  LambdaMeasures(const CountTable& itsTable, const Totals& itsTotals)
      : table(itsTable),
        totals(itsTotals),
        ofRows(table.rows),
        ofColumns(table.columns),
        rowsMatch(table.rows, kNone),
        columnsMatch(table.columns, kNone) {
    Effort effort;
    for (std::size_t i = 0; i < table.rows; ++i) {
      effort.Spend(table.columns);
      for (std::size_t j = 0; j < table.columns; ++j) {
        ofRows[i] = std::max(ofRows[i], At(i, j));
        ofColumns[j] = std::max(ofColumns[j], At(i, j));
      }
    }
    for (std::size_t i = 0; i < table.rows; ++i) {
      effort.Spend(table.columns);
      for (std::size_t j = 0; j < table.columns; ++j) {
        const bool isLargest = At(i, j) == ofRows[i] && At(i, j) == ofColumns[j];
        if (!isLargest || rowsMatch[i] != kNone || columnsMatch[j] != kNone) continue;
        rowsMatch[i] = j;
        columnsMatch[j] = i;
        matched += At(i, j);
      }
    }
  }

  void AddTo(std::vector<AssociationMeasure>& measures) const {
    const double n = totals.all;
    const auto row =
        static_cast<std::size_t>(std::ranges::max_element(totals.ofRows) - totals.ofRows.begin());
    const auto column =
        static_cast<std::size_t>(std::ranges::max_element(totals.ofColumns) - totals.ofColumns.begin());
    const double sumOfRows = Sum(ofRows), sumOfColumns = Sum(ofColumns);
    const double largestRow = totals.ofRows[row], largestColumn = totals.ofColumns[column];
    double inColumn = 0, inRow = 0;  // largest counts that stand in the largest column, or row
    for (std::size_t i = 0; i < table.rows; ++i) {
      const bool isElsewhere = rowsMatch[i] != kNone && rowsMatch[i] != column;
      if (At(i, column) == ofRows[i] && !isElsewhere) inColumn += ofRows[i];
    }
    for (std::size_t j = 0; j < table.columns; ++j) {
      const bool isElsewhere = columnsMatch[j] != kNone && columnsMatch[j] != row;
      if (At(row, j) == ofColumns[j] && !isElsewhere) inRow += ofColumns[j];
    }
    measures.push_back(Asymmetric("Lambda Asymmetric C|R", sumOfRows, largestColumn, inColumn));
    measures.push_back(Asymmetric("Lambda Asymmetric R|C", sumOfColumns, largestRow, inRow));

    const double w = 2 * n - largestColumn - largestRow, v = 2 * n - sumOfRows - sumOfColumns;
    if (w < kNothing) return measures.push_back({"Lambda Symmetric"});
    const double x = ofRows[row] + ofColumns[column] + inRow + inColumn;
    const double variance =
        (w * v * (8 * n - w - v - 2 * x) - 2 * w * w * (n - matched) - 2 * v * v * (n - At(row, column))) /
        Square(w * w);
    const double value = (sumOfRows + sumOfColumns - largestColumn - largestRow) / w;
    measures.push_back(Measure("Lambda Symmetric", value, variance, 0));
  }

 private:
  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

  static double Sum(const std::vector<double>& values) {
    return std::accumulate(values.begin(), values.end(), 0.0);
  }
  double At(std::size_t row, std::size_t column) const { return table.counts[row * table.columns + column]; }

  AssociationMeasure Asymmetric(std::string_view name, double sum, double largest, double there) const {
    const double n = totals.all, rest = n - largest;
    if (rest < kNothing) return {name};
    const double variance = (n - sum) * (sum + largest - 2 * there) / (rest * rest * rest);
    return Measure(name, (sum - largest) / rest, variance, 0);
  }

  const CountTable& table;
  const Totals& totals;
  std::vector<double> ofRows, ofColumns;  // the largest counts
  // Rows and columns that have their largest count in common, each in one pair at most.
  std::vector<std::size_t> rowsMatch, columnsMatch;
  double matched = 0;
};

// How much of the uncertainty about one category the other one removes.
void AddUncertainty(const CountTable& table, const Totals& totals,
                    std::vector<AssociationMeasure>& measures) {
  const double n = totals.all;
  const auto logs = [n](const std::vector<double>& counts, double& negatedEntropy) {
    std::vector<double> result;
    AskForRoom(result, counts.size());
    result.reserve(counts.size());
    Effort effort;
    for (const double count : counts) {
      effort.Spend(count > 0 ? 10 : 1);
      result.push_back(count > 0 ? std::log(count / n) : 0);
      negatedEntropy += count / n * result.back();
    }
    return result;
  };
  double ofRows = 0, ofColumns = 0, ofBoth = 0;
  const std::vector<double> rows = logs(totals.ofRows, ofRows), columns = logs(totals.ofColumns, ofColumns),
                            cells = logs(table.counts, ofBoth);
  const double shared = ofRows + ofColumns - ofBoth, sum = ofRows + ofColumns;

  // The variance of a ratio: each cell's share in its numerator and in its denominator.
  const auto variance = [&](double scale, auto term) {
    double squares = 0;
    Effort effort;
    for (std::size_t i = 0; i < table.rows; ++i) {
      effort.Spend(2 * table.columns);
      for (std::size_t j = 0; j < table.columns; ++j) {
        const std::size_t cell = i * table.columns + j;
        squares += table.counts[cell] / n * Square(term(cells[cell], rows[i], columns[j]));
      }
    }
    return squares / (n * Square(scale * scale));
  };
  const auto add = [&](std::string_view name, double value, double scale, auto term) {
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
  constexpr double kLeastExpected = 1e-12;
  const Totals totals(table);
  if (IsEmpty(table, totals)) return {};
  double squares = 0, logs = 0;
  Effort effort;
  for (std::size_t i = 0; i < table.rows; ++i) {
    effort.Spend(5 * table.columns);
    for (std::size_t j = 0; j < table.columns; ++j) {
      const double count = table.counts[i * table.columns + j];
      const double expected = totals.ofRows[i] * totals.ofColumns[j] / totals.all;
      if (expected > kLeastExpected) squares += Square(count - expected) / expected;
      if (count > 0) logs += count * std::log(count / expected);
    }
  }
  const double freedom = static_cast<double>(table.rows - 1) * static_cast<double>(table.columns - 1);
  const auto test = [freedom](std::string_view name, double value) {
    AssociationMeasure result{name, value};
    result.freedom = freedom;
    result.probability = zpgx2f(value, freedom);
    return result;
  };
  return {test("Chi-Square", squares), test("Likelihood Ratio Chi-Square", std::max(2 * logs, 0.0))};
}

}  // namespace zolt
