// The best split of a tree's node by one column: which levels of the column go to which branch.
//
// The rows of the node are counted by the levels of the column and, when the target has classes, by these.
// Otherwise each level has the number of its rows, the sum of the target and that of its squares.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "host/api/missing.h"
#include "numeric/trees/groupings.h"

namespace zolt {

// Of columns with as many levels not all groupings are tried.
constexpr std::size_t kManyLevels = 1024;

struct SplitRules {
  double leastRows = 1;  // of a branch
  std::size_t mostBranches = 2;
  // Of classes:
  bool isStrict = false;     // every branch has the least rows; otherwise two of them do
  bool byGainAlone = false;  // and not in relation to how much the branches tell
  bool triesAll = false;     // groupings; otherwise levels of a similar kind come together
};

// What the column of a node is like.
struct SplitColumn {
  LevelSums rows;
  bool isOrdered = false;  // its levels are intervals, and don't lose their place when empty
  bool hasRanges = false;  // every branch has neighbouring levels, of which none is empty
  std::function<std::string_view(std::size_t)> text{};  // of a level; none of intervals
  std::function<double()> random{};  // for the order of the levels; none: it follows from the rows
};

// How the target depends on the branches.
struct SplitStats {
  double chiSq = 0;
  double g2 = 0;
  double pValueG2 = 0;
  double pValueChiSq = 0;
  double logWorthG2 = 0;
  double logWorthChiSq = 0;
  double gain = 0;  // of a target with numbers, in place of the others
};

Branching FindClassSplit(const SplitColumn& column, const SplitRules& rules);
SplitStats TestClassSplit(const SplitColumn& column, const Branching& split);

// What rounding may leave where the sum of the squares of some rows is taken from itself. Nodes that differ
// by no more are alike: on another number of processes it would be another rest.
inline double RoundingOf(double rows, double squares) { return rows * squares * kRounding; }

// The gain is what the split takes from the squares of the errors.
Branching FindMeanSplit(const SplitColumn& column, const SplitRules& rules);

// How many errors a node will make on other rows: the upper limit of what its own rows say, at a confidence
// between 0 and 1.
double PredictedErrors(double rows, double errors, double confidence);

}  // namespace zolt
