// The columns from which a tree grows, as it sees them: every value is one of few levels.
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

// Intervals [lower, upper), in ascending order. Values that differ from an edge by a few roundings lie on it.
struct BinEdges {
  std::vector<double> lower, upper;

  // Missing values and those below all intervals belong to the first one, those above to the last.
  std::size_t Find(double value) const;
};
BinEdges EvenBins(double minimum, double maximum, std::size_t count);
// Bins with about as many rows each, for columns whose ranges these are. A value that many rows have gets a
// bin of its own, so that neither equal nor far values hide differences between the others. Collective.
Status FindFrequencyBins(RequestContext& ccx, const Work& rows, std::span<const qjVar* const> columns,
                         std::span<const SummaryStats> ranges, std::size_t count,
                         std::vector<BinEdges>& bins);

// By more than a few roundings.
inline bool IsBelowEdge(double value, double edge) { return CompareDoubleFuzzy(value, edge) < 0; }
// For those who compare exactly: the least value that isn't.
inline double LeastAtEdge(double edge) { return edge - std::abs(edge) * kFuzziness; }
inline bool IsInInterval(double value, double lower, double upper) {
  return !IsBelowEdge(value, lower) && IsBelowEdge(value, upper);
}

struct TreeColumn {
  FormattedColumn source;
  KeyColumn key{};  // of a nominal column
  bool isNominal = false;

  std::vector<std::string> texts{};        // of the levels of a nominal column, as wide as their format
  std::vector<double> means{}, squares{};  // of the numbers that have each text
  std::shared_ptr<const BinEdges> bins{};  // of the others

  const qjVar& Column() const { return *source.column; }
  std::size_t Levels() const { return isNominal ? texts.size() : bins->lower.size(); }
};

struct TreeDesign {
  Work rows;                        // from which trees grow
  std::vector<TreeColumn> columns;  // with the target
  std::size_t target = 0;           // behind them all where rows are scored that have none
  bool isRegression = false;        // the target counts as a number
  std::int32_t targetBins = 0;      // 0: it has classes, 1: its mean is predicted
  std::int32_t inputBins = 2;
  bool hasNodeBins = false;  // each node lays its own over a hundred times as many fine ones
  bool hasFrequencyBins = false;

  const TreeColumn& Target() const { return columns[target]; }
  // Whether branches of the column are ranges of neighbouring bins. Nodes then list only the first bin and
  // the last one.
  bool HasRanges(std::size_t column) const { return hasFrequencyBins && !columns[column].isNominal; }
  bool HasNumbers() const { return !Target().isNominal; }
  // Numbers of the target are added up without it, so that their squares keep their digits.
  double Shift() const { return HasNumbers() ? Target().bins->lower.front() : 0; }
  // What is counted for rows by the levels of a column.
  std::size_t CellWidth() const { return isRegression ? 3 : Target().Levels(); }
  std::size_t TargetLevels() const { return Target().Levels(); }
};

// Finds the levels and the bins of the columns in the rows of the design. Missing values are a level, too.
// Fails with ZOLT_E_MODEL_RESPONSE_LEVELS, journaled, for a regression on more than two classes. Collective.
Status FindLevels(RequestContext& ccx, TreeDesign& design);

}  // namespace zolt
