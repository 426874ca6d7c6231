#include "engines/trees/scoring_forest.h"

#include <algorithm>

#include "host/api/formats.h"
#include "tables/table.h"

namespace zolt {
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
                             std::size_t itsTarget, bool itsSkipsMissing, bool itsStopsAtMissing)
    : forest(itsForest),
      columns(std::move(itsColumns)),
      target(itsTarget),
      skipsMissing(itsSkipsMissing),
      stopsAtMissing(itsStopsAtMissing),
      isNominal(columns.size()),
      isRead(columns.size()),
      targetLevels(HasTarget() && columns[target].place.isText) {
  for (const KeyColumn& column : columns) levels.emplace_back(column.place.isText);
  std::vector<std::int32_t> counts(columns.size());  // of these levels
  // If another format wrote a number, it is the same level.
  const auto numberOf = [&](std::size_t column, const std::string& text) {
    const std::optional<double> number = columns[column].place.isText ? std::nullopt : TextToNumber(text);
    const std::int32_t known = levels[column].Find(text, number, counts[column]);
    if (known == counts[column]) levels[column].Add(text, counts[column]++);
    return known;
  };
  for (const TreeModel& tree : forest.trees) {
    std::vector<Step>& steps = trees.emplace_back();
    steps.reserve(tree.nodes.size());
    for (const TreeNode& node : tree.nodes) {
      Step& step = steps.emplace_back();
      if (forest.HasClasses()) targetLevels.Add(node.text, node.predicted);
      if (node.IsLeaf()) continue;
      step.column = node.column;
      step.isNominal = node.isNominal;
      const auto column = static_cast<std::size_t>(node.column);
      (node.isNominal ? isNominal : isRead)[column] = true;
      double most = 0;
      for (const std::int32_t child : node.children) {
        const TreeNode& there = tree.At(child);
        if (there.rows > most) most = there.rows, step.largest = child;
        for (const std::string& text : there.texts) step.branches.push_back({numberOf(column, text), child});
        const BinEdges ranges = JoinedRanges(there);
        for (std::size_t i = 0; i < ranges.lower.size(); ++i) {
          if (ranges.lower[i] < step.low) step.low = ranges.lower[i], step.lowest = child;
          if (ranges.upper[i] > step.high) step.high = ranges.upper[i], step.highest = child;
          step.ranges.push_back({ranges.lower[i], ranges.upper[i], child});
        }
      }
      std::ranges::stable_sort(
          step.ranges, [](const Range& a, const Range& b) { return CompareNumbers(a.lower, b.lower) < 0; });
      std::ranges::stable_sort(step.branches, {}, &Branch::level);
    }
  }
  const TargetLevels& ofTarget = *forest.First().nodes.front().target;
  targetBins = {ofTarget.lower, ofTarget.upper};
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

std::int32_t ScoringForest::ByLevel(const Step& step, std::int32_t level) {
  const auto found = std::ranges::lower_bound(step.branches, level, {}, &Branch::level);
  return found != step.branches.end() && found->level == level ? found->child : step.largest;
}

LeafFinder::LeafFinder(const ScoringForest& shared)
    : scoringForest(shared),
      levels(shared.columns.size()),
      found(levels.size()),
      numbers(levels.size()),
      splitLevels(levels.size()) {
  for (std::size_t i = 0; i < levels.size(); ++i) {
    if (scoringForest.isNominal[i]) levels[i].emplace(scoringForest.columns[i]);
  }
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
    targetLevels[i] = Find(scoringForest.targetLevels, column, level, levelOfTarget);
    isMissing[i] = IsMissingLevel(column, level);
  }
}

bool LeafFinder::IsMissingLevel(std::size_t column, std::uint32_t level) const {
  if (scoringForest.columns[column].place.isText) return TrimBlanks(levels[column]->Raw(level)).empty();
  return IsMissing(levels[column]->Number(level));
}

std::int32_t LeafFinder::Find(const LevelMap& ofForest, std::size_t column, std::uint32_t level,
                              std::vector<std::int32_t>& known) const {
  while (known.size() <= level) {
    const auto next = static_cast<std::uint32_t>(known.size());
    std::optional<double> number;
    if (!scoringForest.columns[column].place.isText) number = levels[column]->Number(next);
    known.push_back(ofForest.Find(levels[column]->Text(next), number, kUnknown));
  }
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
    const std::uint32_t level = step.isNominal ? found[column][row] : 0;
    const double value = step.isNominal ? 0 : numbers[column][row];
    const bool isMissingValue =
        step.isNominal ? scoringForest.skipsMissing && IsMissingLevel(column, level) : IsMissing(value);
    std::int32_t next;
    if (isMissingValue && scoringForest.skipsMissing) {
      end.isEvaluated = false;
      if (scoringForest.stopsAtMissing) return end;
      next = step.largest;
    } else if (step.isNominal) {
      next = ScoringForest::ByLevel(step,
                                    Find(scoringForest.levels[column], column, level, splitLevels[column]));
    } else {
      next = scoringForest.ByNumber(step, isMissingValue ? -kLargest : value);
    }
    if (next < 0) return end;
    end.node = next;
  }
}

}  // namespace zolt
