// Pruning. Regression trees use cost-complexity pruning (Breiman, Friedman, Olshen and Stone, 1984),
// classification trees pessimistic or error-based pruning (Quinlan, 1993), or pruning by information gain.
#include "engines/trees/pruning.h"

#include <algorithm>
#include <cmath>

#include "numeric/statistics/entropy.h"

namespace zolt {
namespace {

class TreePruner {
 public:
  TreePruner(const TreeDesign& itsDesign, const TreeOptions& itsRules, GrownTree& itsTree)
      : design(itsDesign), rules(itsRules), tree(itsTree), nodes(itsTree.nodes), isRemoved(nodes.size()) {}

  void Prune() {
    if (rules.pruning != Pruning::None) {
      design.isRegression ? PruneMeans() : rules.pruning == Pruning::ByGain ? PruneByGain() : PruneClasses();
    }
    DropSmallBranches();
    Renumber();
  }

 private:
  GrownNode& At(std::int32_t node) { return nodes[static_cast<std::size_t>(node)]; }

  // Turns nodes into leaves for which isUseless(node) is true, if their children are leaves. Begins with the
  // last one, because children follow their parents.
  template <typename IsUseless>
  void DropSplits(std::size_t first, IsUseless isUseless) {
    for (std::size_t i = nodes.size(); i-- > first;) {
      GrownNode& node = nodes[i];
      const auto isLeaf = [&](std::int32_t child) { return At(child).children.empty(); };
      if (node.children.empty() || !std::ranges::all_of(node.children, isLeaf)) continue;
      if (isUseless(node)) MakeLeaf(node);
    }
  }
  void MakeLeaf(GrownNode& node) {
    for (const std::int32_t child : node.children) Drop(child);
    node.children = {};
  }
  void Drop(std::int32_t node) {
    isRemoved[static_cast<std::size_t>(node)] = true;
    MakeLeaf(At(node));
  }

  // Compares the predicted errors of a node and its children. Never prunes the root.
  void PruneClasses() {
    if (!(rules.confidence > 0 && rules.confidence < 1)) return;
    DropSplits(1, [&](const GrownNode& node) {
      const double mine = PredictedErrors(node, rules.confidence);
      double ofChildren = 0;
      for (const std::int32_t child : node.children)
        ofChildren += PredictedErrors(At(child), rules.confidence);
      if (node.rows <= 0 || mine <= ofChildren || std::abs(mine - ofChildren) < kRounding) return true;
      return !IsMissing(rules.pruneThreshold) &&
             (mine - ofChildren) / ((mine + ofChildren) / 2) <= rules.pruneThreshold;
    });
  }

  // Information in bits that a split gives about the classes of its rows.
  static double Information(const GrownNode& node) { return node.rows * node.gain; }

  // Information that the best split of a node hardly gives if no input is related to the target. Each bit
  // halves the probability that a certain split gives so much, but any input could do so by any of its
  // splits.
  double InformationByChance(const GrownNode& node) const {
    constexpr double kProbability = 0.05;
    const TreeColumn& column = design.columns[static_cast<std::size_t>(node.column)];
    const auto levels = static_cast<double>(column.Levels());
    // Small nodes have few of many texts, so that all their divisions are tried. Neighbouring splits of
    // numbers are so similar that they count at most as often as there are rows.
    const double splits = column.isNominal
                              ? (std::exp2(std::min(levels, double{kMostForPairs}) - 1) - 1) / kProbability
                              : std::min((levels - 1) / kProbability, nodes.front().rows);
    return std::log2(splits * static_cast<double>(design.columns.size() - 1));
  }

  // Removes splits that may be due to chance. Only what clear splits leave unexplained can be due to chance,
  // so the others need less information if that is little. Never prunes the root.
  void PruneByGain() {
    const GrownNode& root = nodes.front();
    double all = TimesLog(root.rows), explained = 0;
    for (const double share : root.shares) all -= TimesLog(share * root.rows);
    for (const GrownNode& node : nodes) {
      const bool isClear = !node.children.empty() && Information(node) >= InformationByChance(node);
      if (isClear) explained += Information(node);
    }
    const double unexplained = 1 - explained / all;
    DropSplits(1, [&](const GrownNode& node) {
      return Information(node) < unexplained * InformationByChance(node);
    });
  }

  static double SquaresOf(const GrownNode& node) { return IsMissing(node.squares) ? 0 : node.squares; }

  // Number of leaves of a subtree and their sum of squares.
  struct Subtree {
    double leaves = 0, squares = 0;
  };

  void PruneMeans() {
    DropSplits(1, [&](const GrownNode& node) {
      double ofChildren = 0;
      for (const std::int32_t child : node.children) ofChildren += SquaresOf(At(child));
      return node.rows == 0 || SquaresOf(node) - ofChildren <= RoundingOf(node.rows, SquaresOf(node));
    });
    const double minReduction = IsMissing(rules.pruneThreshold) ? 0 : rules.pruneThreshold;
    while (minReduction >= 0 && DropWeakest(minReduction)) {
    }
  }

  // Turns the nodes into leaves whose subtrees reduce the error least, relative to the number of leaves.
  // Returns false if even that reduction is at least `minReduction`.
  bool DropWeakest(double minReduction) {
    std::vector<Subtree> subtrees(nodes.size());
    std::vector<double> strengths(nodes.size(), kLargest);
    double least = kLargest;
    for (std::size_t i = nodes.size(); i-- > 0;) {
      const GrownNode& node = nodes[i];
      if (isRemoved[i]) continue;
      Subtree& subtree = subtrees[i];
      if (node.children.empty()) subtree = {1, SquaresOf(node)};
      for (const std::int32_t child : node.children) {
        subtree.leaves += subtrees[static_cast<std::size_t>(child)].leaves;
        subtree.squares += subtrees[static_cast<std::size_t>(child)].squares;
      }
      if (subtree.leaves < 2 || node.rows <= 0) continue;
      strengths[i] = (SquaresOf(node) - subtree.squares) / node.rows / (subtree.leaves - 1);
      least = std::min(least, strengths[i]);
    }
    if (least == kLargest || least >= minReduction - kRounding) return false;
    const auto isWeakest = [&](std::size_t i) { return std::abs(strengths[i] - least) <= kRounding; };
    if (minReduction == 0 && isWeakest(0)) return false;
    for (std::size_t i = 0; i < nodes.size(); ++i) {
      if (!isRemoved[i] && !nodes[i].children.empty() && isWeakest(i)) MakeLeaf(nodes[i]);
    }
    return true;
  }

  // Nodes with only one remaining branch become leaves.
  void DropSmallBranches() {
    for (GrownNode& node : nodes) {
      int remaining = 0;
      for (const std::int32_t child : node.children) {
        if (At(child).rows >= rules.split.leastRows || rules.keepsSmallBranches) {
          ++remaining;
        } else {
          Drop(child);
        }
      }
      if (remaining < 2) MakeLeaf(node);
    }
  }

  // Numbers the remaining nodes level by level, in whatever order they were grown.
  void Renumber() {
    std::vector<std::int32_t> order{0};
    for (std::size_t i = 0; i < order.size(); ++i) {
      GrownNode& node = At(order[i]);
      const auto first = static_cast<std::int32_t>(order.size());
      for (const std::int32_t child : node.children) {
        if (isRemoved[static_cast<std::size_t>(child)]) continue;
        At(child).parent = static_cast<std::int32_t>(i);
        order.push_back(child);
      }
      node.children = NodeNumbers(first, static_cast<std::int32_t>(order.size()));
      if (!node.children.empty()) continue;
      node.column = -1;
      if (design.isRegression) node.gain = 0;
    }
    CheckInterruption(order.size() * sizeof(GrownNode));
    AreaVector<GrownNode> left;
    left.reserve(order.size());
    for (const std::int32_t node : order) left.push_back(At(node));
    nodes = std::move(left);
    if (tree.statistics.empty()) return;
    std::vector<std::vector<SplitStats>> statistics;
    for (const std::int32_t node : order) {
      statistics.push_back(std::move(tree.statistics[static_cast<std::size_t>(node)]));
    }
    tree.statistics = std::move(statistics);
  }

  const TreeDesign& design;
  const TreeOptions& rules;
  GrownTree& tree;
  AreaVector<GrownNode>& nodes;
  std::vector<bool> isRemoved;
};

}  // namespace

double PredictedErrors(const GrownNode& node, double confidence) {
  return PredictedErrors(node.rows, node.rows - std::round(node.LargestShare() * node.rows), confidence);
}

void PruneDTree(const TreeDesign& design, const TreeOptions& rules, GrownTree& tree) {
  TreePruner(design, rules, tree).Prune();
}

}  // namespace zolt
