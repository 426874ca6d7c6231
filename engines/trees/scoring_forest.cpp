#include "engines/trees/scoring_forest.h"

#include <algorithm>

#include "tables/table.h"

namespace zolt {
namespace {

bool IsMissingLevel(const Levels& levels, std::uint32_t level) {
  if (levels.Key().place.isText) return TrimBlanks(levels.Raw(level)).empty();
  return IsMissing(levels.Number(level));
}

// Returns the number that the forest gives to a level of the rows.
std::int32_t Find(const LevelMap& ofForest, const Levels& levels, std::uint32_t level,
                  std::int32_t otherwise) {
  std::optional<double> number;
  if (!levels.Key().place.isText) number = levels.Number(level);
  return ofForest.Find(levels.Text(level), number, otherwise);
}

}  // namespace

Status CheckScoringTable(RequestContext& ccx, const TreeDesign& design, FlatForest& forest) {
  const TextView table = ccx.visible.table->wideName;
  const bool lacksTarget = design.target == design.columns.size();
  for (FlatForest::Column& column : forest.columns) {
    if (!column.isSplit && lacksTarget) continue;
    const auto isSame = [&](const TreeColumn& its) { return IsSameName(its.Column().name, column.name); };
    const auto place = std::ranges::find_if(design.columns, isSame);
    if (place == design.columns.end()) {
      return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {TextView(column.name), table});
    }
    if ((place->Column().type == qjVar::kNumeric) != column.isNumeric) {
      return ccx.journal->Report(ZOLT_E_VAR_TYPE, {TextView(column.name)});
    }
    column.place = static_cast<std::size_t>(place - design.columns.begin());
  }
  return {};
}

ScoringForest::ScoringForest(const FlatForest& itsForest, std::vector<KeyColumn> itsColumns,
                             std::size_t itsTarget, bool itsSkipsMissing, bool itsStopsAtMissing)
    : forest(itsForest),
      columns(std::move(itsColumns)),
      target(itsTarget),
      skipsMissing(itsSkipsMissing),
      stopsAtMissing(itsStopsAtMissing),
      targetBins{forest.target->lower, forest.target->upper},
      targetLevels(HasTarget() && columns[target].place.isText) {
  for (std::vector<double>* const edges : {&targetBins.lower, &targetBins.upper}) {
    std::ranges::replace_if(*edges, IsMissing, -kLargest);
    std::ranges::sort(*edges);
  }
  if (!forest.HasClasses()) return;
  for (const auto& [text, level] : forest.classes) targetLevels.Add(text, level);
}

LeafFinder::LeafFinder(const ScoringForest& shared)
    : scoringForest(shared), inputs(shared.forest.columns.size()) {
  for (std::size_t i = 0; i < inputs.size(); ++i) {
    const FlatForest::Column& column = shared.forest.columns[i];
    if (column.isSplit && column.isNominal) inputs[i].levels.emplace(shared.columns[column.place]);
  }
  const bool hasClasses = shared.forest.HasClasses();
  if (shared.HasTarget()) {
    if (hasClasses) classes.emplace(shared.columns[shared.target]);
    return;
  }
  isMissing.fill(true);
  targetLevels.fill(hasClasses ? kUnknown : 0);
}

void LeafFinder::Read(const SelectedRows& rows) {
  for (std::size_t i = 0; i < inputs.size(); ++i) {
    const FlatForest::Column& column = scoringForest.forest.columns[i];
    const ValueLocation& place = scoringForest.columns[column.place].place;
    Input& input = inputs[i];
    if (input.levels) {
      ReadLevels(rows, column, input);
    } else if (column.isSplit && !place.isText) {
      rows.Gather(place, input.values.data());
      if (!scoringForest.skipsMissing) std::ranges::replace_if(input.values, IsMissing, -kLargest);
    }
  }
  if (scoringForest.HasTarget()) ReadTarget(rows);
}

void LeafFinder::ReadLevels(const SelectedRows& rows, const FlatForest::Column& column, Input& input) const {
  Places found;
  input.levels->Find(rows, found.data());
  for (auto level = static_cast<std::uint32_t>(input.numberOf.size()); level < input.levels->Size();
       ++level) {
    const bool isMissingOne = IsMissingLevel(*input.levels, level);
    const std::int32_t number = Find(column.levels, *input.levels, level, column.levelCount);
    const bool isNoted = scoringForest.notesUnknown && !isMissingOne && number == column.levelCount;
    const bool isSkipped = scoringForest.skipsMissing && isMissingOne;
    input.numberOf.push_back(isSkipped || isNoted ? kMissing : number);
  }
  for (std::size_t i = 0; i < rows.Size(); ++i) input.values[i] = input.numberOf[found[i]];
}

void LeafFinder::ReadTarget(const SelectedRows& rows) {
  if (!classes) {
    const ValueLocation& place = scoringForest.columns[scoringForest.target].place;
    if (!place.isText) rows.Gather(place, targets.data());
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      isMissing[i] = IsMissing(targets[i]);
      const std::size_t bin = isMissing[i] ? 0 : scoringForest.targetBins.Find(targets[i]);
      targetLevels[i] = static_cast<std::int32_t>(bin);
    }
    return;
  }
  classes->Find(rows, classOf.data());
  for (auto level = static_cast<std::uint32_t>(levelOf.size()); level < classes->Size(); ++level) {
    levelOf.push_back(Find(scoringForest.targetLevels, *classes, level, kUnknown));
  }
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    targetLevels[i] = levelOf[classOf[i]];
    isMissing[i] = IsMissingLevel(*classes, classOf[i]);
  }
}

void LeafFinder::Choose(std::span<const std::uint32_t> rows) {
  chosen.assign(rows.begin(), rows.end());
  together = std::span(chosen).first(0);
  nextRow = 0;
}

void LeafFinder::FindLeaves() {
  constexpr std::size_t kMostEnds = std::size_t{1} << 18;  // limits the rows if there are many trees
  struct Rows {
    double Value(std::size_t i, std::uint32_t column) const {
      return finder.inputs[column].values[finder.together[i]];
    }
    bool PassMissing(std::size_t i) {
      finder.lacksValue[i] = true;
      return finder.scoringForest.notesUnknown || !finder.scoringForest.stopsAtMissing;
    }

    LeafFinder& finder;
  };
  const std::vector<FlatTree>& trees = scoringForest.forest.trees;
  const std::span<const std::uint32_t> left(together.data() + together.size(), std::to_address(chosen.end()));
  together = left.first(std::min(left.size(), std::max(kMostEnds / trees.size(), std::size_t{1})));
  nextRow = together.size() < left.size() ? left[together.size()] : SelectedRows::kMost;
  for (std::uint32_t i = 0; i < together.size(); ++i) placeOf[together[i]] = i;
  ends.resize(trees.size() * together.size());
  leaves.resize(together.size());
  auto end = ends.begin();
  for (const FlatTree& tree : trees) {
    lacksValue.fill(false);
    tree.FindLeaves(Rows{*this}, leaves, active);
    for (std::size_t i = 0; i < together.size(); ++i) {
      const bool isLeaf = tree.IsLeaf(leaves[i]);
      const bool lacksTarget =
          isLeaf && scoringForest.skipsMissing && scoringForest.HasTarget() && isMissing[together[i]];
      const bool isUnknown = scoringForest.notesUnknown && lacksValue[i];
      *end++ = {leaves[i], isLeaf, (isUnknown || !lacksValue[i]) && !lacksTarget, isUnknown};
    }
  }
}

}  // namespace zolt
