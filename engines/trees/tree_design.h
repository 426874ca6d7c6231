// Columns for growing trees, with their levels or bins.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "groups/levels.h"
#include "numeric/statistics/summary_stats.h"
#include "request/columns.h"
#include "runtime/util/number_order.h"

namespace zolt {

// Intervals [lower, upper), in ascending order. Values equal an edge if they differ only by rounding errors.
struct BinEdges {
  std::vector<double> lower, upper;

  // Missing values and those below all intervals belong to the first one, those above to the last.
  std::size_t Find(double value) const;
};
BinEdges EvenBins(double minimum, double maximum, std::size_t count);

// Returns whether the difference exceeds rounding errors.
inline bool IsBelowEdge(double value, double edge) { return CompareDoubleFuzzy(value, edge) < 0; }
// Lower bound for exact comparisons: the least value that isn't below the edge.
inline double LeastAtEdge(double edge) { return edge - std::abs(edge) * kFuzziness; }
inline bool IsInInterval(double value, double lower, double upper) {
  return !IsBelowEdge(value, lower) && IsBelowEdge(value, upper);
}

// A column of the training data, with its levels or bins.
struct TreeColumn {
  FormattedColumn source;
  KeyColumn key{};  // of a nominal column
  bool isNominal = false;

  // Of the levels of a nominal column, padded to the width of their format unless the key keeps their
  // lengths.
  std::vector<std::string> texts{};
  std::vector<double> means{}, squares{};  // of the numbers that have each text
  std::shared_ptr<const BinEdges> bins{};  // of other columns

  const qjVar& Column() const { return *source.column; }
  std::size_t Levels() const { return isNominal ? texts.size() : bins->lower.size(); }
};

// The training data, its columns, and what the tree predicts.
struct TreeDesign {
  VisibleTable rows;                // training data
  std::vector<TreeColumn> columns;  // including the target
  std::size_t target = 0;           // equals the number of columns when rows without a target are scored
  bool isRegression = false;        // the target is a number
  std::int32_t targetBins = 0;      // 0: classes, 1: predict the mean
  std::int32_t inputBins = 2;
  bool hasNodeBins = false;  // each node merges its own bins from a hundred times as many fine ones
  bool hasFrequencyBins = false;
  bool separatesMissing = false;  // frequency bins: missing values get the first one

  const TreeColumn& Target() const { return columns[target]; }
  // Returns whether branches of the column are ranges of neighbouring bins. Nodes then list only the first
  // and the last bin.
  bool HasRanges(std::size_t column) const { return hasFrequencyBins && !columns[column].isNominal; }
  bool HasNumbers() const { return !Target().isNominal; }
  // Returns whether all sums over unweighted rows are integers, which are exact in any order.
  bool HasWholeCounts() const { return !isRegression && !HasNumbers(); }
  // Subtracted from numeric targets before summing, so that their squares stay precise.
  double Shift() const { return HasNumbers() ? Target().bins->lower.front() : 0; }
  // Number of counts for each level of a column.
  std::size_t CellWidth() const { return isRegression ? 3 : Target().Levels(); }
  std::size_t TargetLevels() const { return Target().Levels(); }
};

// Finds bins with about the same number of rows, for columns with the given ranges. Frequent values get their
// own bin, so that neither they nor outliers hide differences between the other values. Collective.
Status FindFrequencyBins(RequestContext& ccx, const TreeDesign& design, std::span<const qjVar* const> columns,
                         std::span<const SummaryStats> ranges, std::vector<BinEdges>& bins);

// Finds the levels and the bins of the columns in the rows of the design. Missing values are a level, too.
// Returns ZOLT_E_MODEL_RESPONSE_LEVELS, with a message in the journal, for a regression with more than two
// classes. Collective.
Status FindLevels(RequestContext& ccx, TreeDesign& design);

}  // namespace zolt
