#include "engines/trees/tree_model.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zolt {
namespace {

std::int32_t PlaceOfLargest(std::span<const double> shares, const TargetLevels& levels) {
  std::size_t best = 0;
  for (std::size_t i = 1; i < shares.size(); ++i) {
    const double difference = shares[i] - shares[best];
    const bool isEqual = std::abs(difference) <= kRounding;
    if (isEqual ? !levels.texts.empty() && levels.texts[i] < levels.texts[best] : difference > 0) best = i;
  }
  return static_cast<std::int32_t>(best);
}

template <typename Element>
void Arrange(std::vector<Element>& elements, const std::vector<std::size_t>& order) {
  if (elements.empty()) return;
  std::vector<Element> arranged;
  for (const std::size_t i : order) arranged.push_back(elements[i]);
  elements = std::move(arranged);
}

void PutLargestFirst(TreeNode& node) {
  TargetLevels levels = *node.target;
  std::vector<std::size_t> order(node.shares.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, [&](std::size_t a, std::size_t b) {
    if (node.shares[a] != node.shares[b]) return node.shares[a] > node.shares[b];
    return !levels.texts.empty() && levels.texts[a] < levels.texts[b];
  });
  Arrange(node.shares, order);
  Arrange(levels.texts, order);
  Arrange(levels.lower, order);
  Arrange(levels.upper, order);
  node.target = std::make_shared<const TargetLevels>(std::move(levels));
}

void DescribeBranch(const TreeDesign& design, const GrownTree& tree, TreeNode& node) {
  const GrownNode& parent = tree.At(node.parent);
  const auto place = static_cast<std::size_t>(parent.column);
  const TreeColumn& column = design.columns[place];
  if (design.HasRanges(place)) {
    const BinEdges& bins = tree.BinsOf(design, parent);
    node.lower = {bins.lower[static_cast<std::size_t>(node.levels.front())]};
    node.upper = {bins.upper[static_cast<std::size_t>(node.levels.back())]};
    node.levels.resize(1);
    return;
  }
  for (const std::int32_t level : node.levels) {
    const auto i = static_cast<std::size_t>(level);
    if (column.isNominal) {
      node.texts.push_back(column.texts[i]);
    } else {
      node.lower.push_back(tree.BinsOf(design, parent).lower[i]);
      node.upper.push_back(tree.BinsOf(design, parent).upper[i]);
    }
  }
}

double Impurity(const TreeDesign& design, const GrownNode& node) {
  if (design.isRegression) return IsMissing(node.squares) ? 0 : node.squares;
  double sum = 0;
  for (const double share : node.shares) sum += share * share;
  return node.rows * (1 - sum);
}

}  // namespace

BinEdges JoinedRanges(const TreeNode& node) {
  BinEdges ranges;
  for (std::size_t i = 0; i < node.lower.size(); ++i) {
    const bool isNext = i > 0 && !IsBelowEdge(node.upper[i - 1], node.lower[i]) &&
                        !IsBelowEdge(node.lower[i], node.upper[i - 1]);
    if (isNext) {
      ranges.upper.back() = node.upper[i];
    } else {
      ranges.lower.push_back(node.lower[i]);
      ranges.upper.push_back(node.upper[i]);
    }
  }
  return ranges;
}

std::int32_t TreeModel::Levels() const {
  std::int32_t deepest = 0;
  for (const TreeNode& node : nodes) deepest = std::max(deepest, node.level);
  return deepest + 1;
}

std::vector<std::int32_t> TreeModel::PathTo(std::int32_t node) const {
  std::vector<std::int32_t> path;
  for (; node >= 0; node = At(node).parent) path.push_back(node);
  std::ranges::reverse(path);
  return path;
}

Text Forest::NameOfPrediction(TextView prefix) const {
  const TextView target = First().target;
  const std::size_t room = HasClasses() ? 3 : HasMeans() ? 8 : 11;
  return Text(prefix) + Text(target.substr(0, target.size() - (target.size() + room >= 32 ? room : 0)));
}

std::shared_ptr<const TargetLevels> LevelsOfTarget(const TreeDesign& design) {
  const TreeColumn& target = design.Target();
  if (target.isNominal) {
    const std::size_t width = Levels(target.key).Width();
    return std::make_shared<const TargetLevels>(TargetLevels{.width = width, .texts = target.texts});
  }
  return std::make_shared<const TargetLevels>(
      TargetLevels{.lower = target.bins->lower, .upper = target.bins->upper});
}

TreeNode FinishNode(const TreeDesign& design, const GrownTree& grown, const GrownNode& from,
                    const std::shared_ptr<const TargetLevels>& levels, bool areShared) {
  const TreeColumn& target = design.Target();
  const bool isSplit = from.column >= 0;
  const auto place = isSplit ? static_cast<std::size_t>(from.column) : design.target;
  const TreeColumn& column = design.columns[place];
  TreeNode node;
  node.level = from.depth;
  node.parent = from.parent;
  node.children.assign(from.children.begin(), from.children.end());
  node.column = static_cast<std::int32_t>(place);
  node.name = column.Column().name;
  node.isNominal = column.isNominal;
  node.isNumeric = column.Column().type == qjVar::kNumeric;
  node.rows = from.rows;
  node.gain = from.gain;
  node.missingRows = from.rows - from.knownRows;
  node.mean = from.mean;
  node.deviation = from.Deviation();
  node.target = levels;
  node.shares.assign(from.shares.begin(), from.shares.end());
  node.predicted = PlaceOfLargest(from.shares, *levels);
  const auto predicted = static_cast<std::size_t>(node.predicted);
  if (target.isNominal) {
    node.text = target.texts.empty() ? "" : target.texts[predicted];
    if (!target.key.place.isText) node.low = node.high = kMissing;
  } else if (design.isRegression) {
    node.low = from.mean;
    node.high = from.Spread();
  } else {
    node.low = target.bins->lower[predicted];
    node.high = target.bins->upper[predicted];
  }
  if (design.isRegression) {
    node.worth = target.key.place.isText ? from.mean : kMissing;
  } else if (isSplit && !grown.statistics.empty()) {
    const auto number = static_cast<std::size_t>(&from - grown.nodes.data());
    node.worth = grown.statistics[number][place].logWorthG2;
  }
  if (!areShared) PutLargestFirst(node);
  const std::span<const std::int32_t> branch = grown.LevelsOf(design, from);
  node.levels.assign(branch.begin(), branch.end());
  if (from.parent >= 0) DescribeBranch(design, grown, node);
  return node;
}

TreeModel FinishTree(const TreeDesign& design, const GrownTree& grown,
                     std::shared_ptr<const TargetLevels> shared) {
  const TreeColumn& target = design.Target();
  const std::shared_ptr<const TargetLevels> levels = shared ? shared : LevelsOfTarget(design);
  TreeModel tree{.target = target.Column().name, .targetBins = target.isNominal ? 0 : design.targetBins};
  for (const TreeColumn& column : design.columns) {
    const std::int32_t width = column.source.format.width;
    tree.textWidth = std::max(tree.textWidth, static_cast<std::size_t>(std::max(width, 1)));
    if (column.isNominal) tree.textWidth = std::max(tree.textWidth, Levels(column.key).Width());
  }
  for (const GrownNode& node : grown.nodes) {
    tree.nodes.push_back(FinishNode(design, grown, node, levels, shared != nullptr));
  }
  return tree;
}

Importance ComputeVarImp(const TreeDesign& design, std::span<const GrownTree> trees) {
  // Forests have so many splits that a list of them would need much memory.
  const auto forEachSplit = [&](auto use) {
    for (const GrownTree& tree : trees) {
      for (const GrownNode& node : tree.nodes) {
        if (node.children.empty()) continue;
        double reduction = Impurity(design, node);
        for (const std::int32_t child : node.children) reduction -= Impurity(design, tree.At(child));
        use(static_cast<std::size_t>(node.column), reduction);
      }
    }
  };
  const std::size_t size = design.columns.size();
  std::vector<double> sums(size), counts(size), squares(size);
  forEachSplit([&](std::size_t column, double its) { sums[column] += its, ++counts[column]; });
  forEachSplit([&](std::size_t column, double its) {
    const double difference = its - sums[column] / counts[column];
    squares[column] += difference * difference;
  });
  Importance found;
  for (std::size_t i = 0; i < size; ++i) {
    found.means.push_back(sums[i] / static_cast<double>(trees.size()));
    found.deviations.push_back(std::sqrt(squares[i] / std::max(counts[i], 1.0)));
  }
  return found;
}

}  // namespace zolt
