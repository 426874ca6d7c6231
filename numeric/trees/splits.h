// The best split of a tree node by one column: assigns the levels of the column to branches.
//
// The rows of the node are counted by level and, if the target has classes, by class. Otherwise each level
// has its number of rows and the sum and sum of squares of the target.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "host/api/missing.h"
#include "numeric/trees/groupings.h"

namespace zolt {

// For columns with at least this many levels, not all groupings are tried, unless texts are smoothed.
constexpr std::size_t kManyLevels = 1024;

// Limits for the branches, and the split criterion.
struct SplitRules {
  double leastRows = 1;  // minimum rows per branch
  std::size_t mostBranches = 2;
  // Instead of trying all groupings of a few texts, sorts them by the target and divides them along this
  // order.
  bool sortsTexts = false;
  // If there are too many texts to try all groupings, sorts them by a mean of the target to which texts with
  // few rows contribute little. Only for two branches.
  bool smoothsTexts = false;
  // For classes:
  bool isStrict = false;     // all branches need the minimum number of rows; otherwise two of them
  bool byGainAlone = false;  // instead of the gain ratio, which is relative to the entropy of the branches
  bool triesAll = false;     // tries all groupings; otherwise clusters similar levels
};

// A column and its rows in a node.
struct SplitColumn {
  LevelSums rows;
  bool isOrdered = false;  // the levels are intervals, which keep their position if they are empty
  bool hasRanges = false;  // every branch must consist of adjacent nonempty levels
  std::function<std::string_view(std::size_t)> text{};  // text of a level; null for intervals
  std::function<double()> random{};  // for a random order of the levels; null: the order depends on the rows
};

// The association between branches and target.
struct SplitStats {
  double chiSq = 0;
  double g2 = 0;
  double pValueG2 = 0;
  double pValueChiSq = 0;
  double logWorthG2 = 0;
  double logWorthChiSq = 0;
  double gain = 0;  // for numeric targets, which have no other statistics
};

Branching FindClassSplit(const SplitColumn& column, const SplitRules& rules);
SplitStats TestClassSplit(const SplitColumn& column, const Branching& split);

// The possible rounding error when the sum of the squares of some rows is subtracted from itself. Nodes that
// differ less are equal; the actual error depends on the number of processes.
inline double RoundingOf(double rows, double squares) { return rows * squares * kRounding; }

// The gain is the reduction of the sum of squared errors.
Branching FindMeanSplit(const SplitColumn& column, const SplitRules& rules);

// The expected number of errors of a node for new rows: the upper confidence limit based on its own rows, for
// a confidence between 0 and 1.
double PredictedErrors(double rows, double errors, double confidence);

}  // namespace zolt
