#include "engines/trees/scoring_forest.h"

#include <algorithm>

#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::int32_t kNotCached = -2;
// Cached levels of a node. Forests have many nodes and columns may have many levels, so not all are cached.
constexpr std::uint32_t kMostRoutes = 4096;

}  // namespace

Status CheckScoringTable(RequestContext& ccx, const TreeDesign& design, Forest& forest) {
  const TextView table = ccx.visible.table->wideName;
  const bool lacksTarget = design.target == design.columns.size();
  for (TreeModel& tree : forest.trees) {
    for (TreeNode& node : tree.nodes) {
      if (node.IsLeaf() && lacksTarget) continue;
      const auto isSame = [&](const TreeColumn& column) {
        return IsSameName(column.Column().name, node.name);
      };
      const auto place = std::ranges::find_if(design.columns, isSame);
      if (place == design.columns.end()) {
        return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {TextView(node.name), table});
      }
      if ((place->Column().type == qjVar::kNumeric) != node.isNumeric) {
        return ccx.journal->Report(ZOLT_E_VAR_TYPE, {TextView(node.name)});
      }
      node.column = static_cast<std::int32_t>(place - design.columns.begin());
    }
  }
  return {};
}

ScoringForest::ScoringForest(const Forest& itsForest, std::vector<KeyColumn> itsColumns,
                             std::size_t itsTarget, bool itsSkipsMissing)
    : forest(itsForest),
      columns(std::move(itsColumns)),
      target(itsTarget),
      skipsMissing(itsSkipsMissing),
      isNominal(columns.size()),
      isRead(columns.size()),
      targetLevels(HasTarget() && columns[target].place.isText) {
  for (const TreeModel& tree : forest.trees) {
    std::vector<Step>& steps = trees.emplace_back();
    for (const TreeNode& node : tree.nodes) {
      Step& step = steps.emplace_back();
      if (forest.HasClasses()) targetLevels.Add(node.text, node.predicted);
      if (node.IsLeaf()) continue;
      step.column = node.column;
      step.isNominal = node.isNominal;
      const auto column = static_cast<std::size_t>(node.column);
      (node.isNominal ? isNominal : isRead)[column] = true;
      step.byLevel = LevelMap(columns[column].place.isText);
      double most = 0;
      for (const std::int32_t child : node.children) {
        const TreeNode& there = tree.At(child);
        if (there.rows > most) most = there.rows, step.largest = child;
        for (const std::string& text : there.texts) step.byLevel.Add(text, child);
        const BinEdges ranges = JoinedRanges(there);
        for (std::size_t i = 0; i < ranges.lower.size(); ++i) {
          if (ranges.lower[i] < step.low) step.low = ranges.lower[i], step.lowest = child;
          if (ranges.upper[i] > step.high) step.high = ranges.upper[i], step.highest = child;
          step.ranges.push_back({ranges.lower[i], ranges.upper[i], child});
        }
      }
      std::ranges::stable_sort(
          step.ranges, [](const Range& a, const Range& b) { return CompareNumbers(a.lower, b.lower) < 0; });
    }
  }
  const TargetLevels& levels = *forest.First().nodes.front().target;
  targetBins = {levels.lower, levels.upper};
  for (std::vector<double>* const edges : {&targetBins.lower, &targetBins.upper}) {
    std::ranges::replace_if(*edges, IsMissing, -kLargest);
    std::ranges::sort(*edges);
  }
  if (HasTarget()) (forest.HasClasses() ? isNominal : isRead)[target] = true;
}

std::int32_t ScoringForest::ByNumber(const Step& step, double value) const {
  const auto next = std::ranges::partition_point(
      step.ranges, [value](const Range& range) { return !IsBelowEdge(value, range.lower); });
  if (next != step.ranges.begin() && IsBelowEdge(value, std::prev(next)->upper))
    return std::prev(next)->child;
  if (!IsBelowEdge(step.low, value)) return step.lowest;
  return IsBelowEdge(value, step.high) ? step.largest : step.highest;
}

LeafFinder::LeafFinder(const ScoringForest& shared)
    : scoringForest(shared), levels(shared.columns.size()), found(levels.size()), numbers(levels.size()) {
  for (std::size_t i = 0; i < levels.size(); ++i) {
    if (scoringForest.isNominal[i]) levels[i].emplace(scoringForest.columns[i]);
  }
  for (const auto& tree : scoringForest.trees) routes.emplace_back(tree.size());
  if (scoringForest.HasTarget()) return;
  isMissing.fill(true);
  targetLevels.fill(scoringForest.forest.HasClasses() ? kUnknown : 0);
}

void LeafFinder::Read(const SelectedRows& rows) {
  for (std::size_t i = 0; i < levels.size(); ++i) {
    if (levels[i]) levels[i]->Find(rows, found[i].data());
    if (scoringForest.isRead[i] && !scoringForest.columns[i].place.isText)
      rows.Gather(scoringForest.columns[i].place, numbers[i].data());
  }
  if (scoringForest.HasTarget()) ReadTarget(rows);
}

void LeafFinder::ReadTarget(const SelectedRows& rows) {
  const std::size_t column = scoringForest.target;
  if (!levels[column] || !scoringForest.forest.HasClasses()) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      isMissing[i] = IsMissing(numbers[column][i]);
      const std::size_t bin = isMissing[i] ? 0 : scoringForest.targetBins.Find(numbers[column][i]);
      targetLevels[i] = static_cast<std::int32_t>(bin);
    }
    return;
  }
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const std::uint32_t level = found[column][i];
    while (levelOfTarget.size() <= level) {
      const auto next = static_cast<std::uint32_t>(levelOfTarget.size());
      levelOfTarget.push_back(Find(scoringForest.targetLevels, column, next, kUnknown));
    }
    targetLevels[i] = levelOfTarget[level];
    isMissing[i] = IsMissingLevel(column, level);
  }
}

bool LeafFinder::IsMissingLevel(std::size_t column, std::uint32_t level) const {
  if (scoringForest.columns[column].place.isText) return TrimBlanks(levels[column]->Raw(level)).empty();
  return IsMissing(levels[column]->Number(level));
}

std::int32_t LeafFinder::Find(const LevelMap& byLevel, std::size_t column, std::uint32_t level,
                              std::int32_t otherwise) const {
  std::optional<double> number;
  if (!scoringForest.columns[column].place.isText) number = levels[column]->Number(level);
  return byLevel.Find(levels[column]->Text(level), number, otherwise);
}

std::int32_t LeafFinder::ByText(std::size_t tree, std::size_t node, std::uint32_t level) {
  const ScoringForest::Step& step = scoringForest.trees[tree][node];
  const auto find = [&] {
    return Find(step.byLevel, static_cast<std::size_t>(step.column), level, step.largest);
  };
  if (level >= kMostRoutes) return find();
  std::vector<std::int32_t>& known = routes[tree][node];
  if (level >= known.size()) known.resize(level + 1, kNotCached);
  if (known[level] == kNotCached) known[level] = find();
  return known[level];
}

LeafFinder::End LeafFinder::Walk(std::size_t tree, std::size_t row) {
  const std::vector<ScoringForest::Step>& steps = scoringForest.trees[tree];
  for (End end;;) {
    const auto node = static_cast<std::size_t>(end.node);
    const ScoringForest::Step& step = steps[node];
    if (step.column < 0) {
      end.isLeaf = true;
      if (scoringForest.skipsMissing && scoringForest.HasTarget() && isMissing[row]) end.isEvaluated = false;
      return end;
    }
    const auto column = static_cast<std::size_t>(step.column);
    std::int32_t next;
    if (step.isNominal) {
      const std::uint32_t level = found[column][row];
      const bool isMissingValue = scoringForest.skipsMissing && IsMissingLevel(column, level);
      next = isMissingValue ? step.largest : ByText(tree, node, level);
      end.isEvaluated &= !isMissingValue;
    } else {
      const double value = numbers[column][row];
      const bool isMissingValue = IsMissing(value);
      next = isMissingValue && scoringForest.skipsMissing
                 ? step.largest
                 : scoringForest.ByNumber(step, isMissingValue ? -kLargest : value);
      end.isEvaluated &= !(isMissingValue && scoringForest.skipsMissing);
    }
    if (next < 0) return end;
    end.node = next;
  }
}

}  // namespace zolt
