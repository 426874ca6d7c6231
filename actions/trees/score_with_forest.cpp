#include <cmath>

#include "actions/trees/scored_rows.h"
#include "scan/scan.h"
#include "tables/columns/derived_format.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr double kNotCompared = -4;

// The votes of a forest's trees for one row, and their combination.
class ForestVotes {
 public:
  explicit ForestVotes(const Forest& itsForest)
      : forest(itsForest),
        ends(forest.trees.size()),
        counts(std::max<std::size_t>(forest.First().nodes.front().shares.size(), 1)) {
  }  // at least one, in case there are no levels

  void Take(LeafFinder& walker, std::size_t row) {
    Clear();
    isEvaluated = true;
    for (std::size_t tree = 0; tree < ends.size() && isEvaluated; ++tree) {
      const LeafFinder::End end = walker.Walk(tree, row);
      isEvaluated = end.isEvaluated;
      if (!end.isLeaf) continue;
      ends[tree] = end;
      const TreeNode& leaf = Leaf(tree);
      if (forest.HasMeans()) {
        AddMean(leaf.low);
      } else {
        ++counts[static_cast<std::size_t>(leaf.predicted)];
      }
    }
    winner = static_cast<std::int32_t>(std::ranges::max_element(counts) - counts.begin());
  }
  void Clear() {
    std::ranges::fill(counts, 0);
    std::ranges::fill(ends, LeafFinder::End{-1});
    isEvaluated = false;
    winner = 0;
    results = sum = 0;
    least = most = kMissing;
  }

  bool HasPrediction(std::size_t tree) const { return ends[tree].node >= 0; }
  std::int32_t LeafOf(std::size_t tree) const { return ends[tree].node; }
  const TreeNode& Leaf(std::size_t tree) const { return forest.trees[tree].At(ends[tree].node); }
  double Answer(std::size_t tree) const {
    if (!HasPrediction(tree)) return kMissing;
    return forest.HasMeans() ? Leaf(tree).low : Leaf(tree).predicted;
  }
  double Votes(std::size_t level) const { return counts[level]; }
  double Mean() const { return isEvaluated && results > 0 ? sum / results : kMissing; }
  double Deviation() const {
    const double mean = Mean();
    if (IsMissing(mean)) return kMissing;
    double squares = 0;
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      const double result = Answer(tree);
      if (!IsMissing(result)) squares += (result - mean) * (result - mean);
    }
    return std::sqrt(squares / results);
  }
  std::string_view WinnersText() const {
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      if (HasPrediction(tree) && Leaf(tree).predicted == winner) return Leaf(tree).text;
    }
    return {};
  }

  bool isEvaluated = true;  // no required value was missing
  std::int32_t winner = 0;  // the first one of several with the same number of votes
  double least = kMissing, most = kMissing;

 private:
  void AddMean(double mean) {
    if (IsMissing(mean)) return;
    ++results;
    sum += mean;
    least = IsMissing(least) ? mean : std::min(least, mean);
    most = IsMissing(most) ? mean : std::max(most, mean);
  }

  const Forest& forest;
  std::vector<LeafFinder::End> ends;  // node -1: no prediction
  std::vector<double> counts;
  double results = 0, sum = 0;
};

struct ForestPass {
  struct Reader {
    LeafFinder walker;
    ForestVotes votes;
  };

  const Scoring& scoring;
  PerThread<Reader>& readers;
  ForestScore score{};
  Reader* reader = nullptr;

  void Begin(PoolThread& thread) {
    reader = &readers.Of(thread, Reader{LeafFinder(*scoring.walks), ForestVotes(scoring.forest)});
  }
  void Add(const SelectedRows& rows) {
    auto& [walker, votes] = *reader;
    walker.Read(rows);
    const bool fillsMissing = scoring.query.Has(RandomForestOptions::kKeepTarget);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      ++score.read;
      const RowUse part = scoring.PartOf(rows, i, walker);
      score.answered += part == RowUse::Kept;
      if (part != RowUse::Scored) continue;
      votes.Take(walker, i);
      if (!votes.isEvaluated) continue;
      ++score.answered;
      score.filled += fillsMissing;
      if (fillsMissing || !walker.HasTarget(i)) continue;
      ++score.known;
      score.wrong += !scoring.forest.HasMeans() && votes.winner != walker.TargetLevel(i);
    }
  }
  void Merge(const ForestPass& other) {
    score.read += other.score.read;
    score.known += other.score.known;
    score.answered += other.score.answered;
    score.filled += other.score.filled;
    score.wrong += other.score.wrong;
  }
  Status MergeOver(Communicator& grid, Status mine) {
    std::array<double, 5> sums{score.read, score.known, score.answered, score.filled, score.wrong};
    RETURN_IF_FAILED(AddOverGrid(grid, mine, sums));
    score = {sums[0], sums[1], sums[2], sums[3], sums[4]};
    return {};
  }
};

class ForestRowWriter {
 public:
  explicit ForestRowWriter(const Scoring& itsScoring)
      : scoring(itsScoring), forest(scoring.forest), votes(forest) {}

  void operator()(LeafFinder& walker, std::size_t row, bool isKept, ScoredRows& to) {
    const TreeQuery& query = scoring.query;
    isKept ? votes.Clear() : votes.Take(walker, row);
    const bool hasShares = query.Has(RandomForestOptions::kShares);
    const std::size_t shownTrees = query.Has(RandomForestOptions::kTreeColumns) ? forest.trees.size() : 0;
    const std::size_t levels = forest.First().nodes.front().shares.size();
    for (std::size_t level = 0; level < (hasShares ? levels : 1); ++level) {
      ScoredRows& target = to.Begin(row);
      forest.HasMeans() ? AddMean(walker, row, isKept, target) : AddWinner(walker, row, isKept, target);
      for (std::size_t tree = 0; tree < shownTrees; ++tree) {
        target.Add(votes.Answer(tree)).Add(votes.HasPrediction(tree) ? votes.LeafOf(tree) : kMissing);
      }
      for (std::size_t i = 0; scoring.hasProbabilityColumns && i < levels; ++i) target.Add(Share(i));
      if (!hasShares) continue;
      if (forest.HasClasses()) {
        target.Add(std::string_view(forest.First().nodes.front().target->texts[level]));
      } else {
        target.Add(static_cast<double>(level));
      }
      target.Add(forest.HasMeans() ? 0 : votes.Votes(level) / static_cast<double>(forest.trees.size()));
      if (forest.First().targetBins > 1) target.Add(walker.HasTarget(row) ? walker.TargetLevel(row) : 0);
    }
  }

 private:
  double Share(std::size_t level) const {
    return votes.isEvaluated ? votes.Votes(level) / static_cast<double>(forest.trees.size()) : kMissing;
  }
  // Returns whether the prediction can be compared with the target of the row.
  bool IsCompared(const LeafFinder& walker, std::size_t row) const {
    return votes.isEvaluated && walker.HasTarget(row) && !scoring.query.Has(RandomForestOptions::kKeepTarget);
  }
  void AddMean(const LeafFinder& walker, std::size_t row, bool isKept, ScoredRows& target) const {
    const double mean = votes.Mean();
    const double rest = IsMissing(mean) ? kMissing : mean - walker.Target(row);
    const bool hasAnswer = votes.isEvaluated;
    target.Add(hasAnswer ? votes.least : kMissing)
        .Add(hasAnswer ? votes.most : kMissing)
        .Add(votes.Deviation());
    target.Add(isKept ? 0 : IsCompared(walker, row) ? rest : kNotCompared);
    target.Add(isKept ? walker.Target(row) : mean);
  }
  void AddWinner(const LeafFinder& walker, std::size_t row, bool isKept, ScoredRows& target) const {
    if (forest.HasClasses()) {
      target.Add(isKept              ? walker.TargetText(row)
                 : votes.isEvaluated ? votes.WinnersText()
                                     : std::string_view());
    } else {
      const BinEdges& bins = walker.TargetBins();
      const auto bin = static_cast<std::size_t>(isKept ? walker.TargetLevel(row) : votes.winner);
      const bool isKnown = isKept || votes.isEvaluated;
      target.Add(isKnown ? bins.lower[bin] : kMissing).Add(isKnown ? bins.upper[bin] : kMissing);
    }
    target.Add(isKept ? kMissing : votes.isEvaluated ? votes.winner : -1);
    target.Add(isKept ? 0 : IsCompared(walker, row) ? votes.winner != walker.TargetLevel(row) : kNotCompared);
    target.Add(isKept || !votes.isEvaluated ? kMissing : votes.Votes(static_cast<std::size_t>(votes.winner)));
  }

  const Scoring& scoring;
  const Forest& forest;
  ForestVotes votes;
};

}  // namespace

Status ScoreWithForest(RequestContext& ccx, const Scoring& scoring, ForestScore& score) {
  PerThread<ForestPass::Reader> readers(ccx.Threads());
  ForestPass pass{scoring, readers};
  RETURN_IF_FAILED(ScanRows(ccx, pass));
  score = pass.score;
  return {};
}

Status MakeForestTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable) {
  const Forest& forest = scoring.forest;
  std::size_t width = 1;
  for (const TreeModel& tree : forest.trees) {
    for (const TreeNode& node : tree.nodes) width = std::max(width, node.text.size());
  }
  ScoredTable scored(ccx);
  for (const qjVar* const column : scoring.carried) scored.Carry(*column);
  RowLayout& layout = scored.layout;
  const auto add = [&](std::initializer_list<TextView> names) {
    for (const TextView name : names) layout.AddNumVar(name);
  };
  const qjVar value = DerivedNumberColumn(ccx.visible.table->columns->FindName(forest.First().target),
                                          ValueRelation::Between);
  const auto addValues = [&](std::initializer_list<TextView> names) {
    for (const TextView name : names) layout.AddVar(value, name);
  };
  if (forest.HasClasses()) {
    layout.AddChrVar(forest.NameOfPrediction(U"RF_"), static_cast<std::int64_t>(width));
    add({U"_TargetLevel_", U"_Status_"});
  } else if (forest.HasMeans()) {
    addValues({U"_Vote_Min_", U"_Vote_Max_"});
    add({U"_Vote_Std_", U"_Resid_"});
  } else {
    addValues({U"_TargetLowerbd_", U"_TargetUpperbd_"});
    add({U"_TargetLevel_", U"_Status_"});
  }
  forest.HasMeans() ? addValues({U"_Vote_"}) : add({U"_Vote_"});
  const TreeQuery& query = scoring.query;
  for (std::size_t i = 0; query.Has(query.forest.kTreeColumns) && i < forest.trees.size(); ++i) {
    const Text number = FromAscii(std::to_string(i)) + U'_';
    add({U"_Tree" + number, U"_Leaf" + number});
  }
  AddProbabilityColumns(scoring, U"_RF_P", layout);
  if (query.Has(query.forest.kShares)) {
    forest.HasClasses() ? layout.AddChrVar(U"_RF_Level_", static_cast<std::int64_t>(width))
                        : layout.AddNumVar(U"_RF_BinID_");
    add({U"_RF_P_"});
    if (forest.First().targetBins > 1) add({U"_BinID_"});
  }
  const ForestRowWriter writer(scoring);
  return scored.Make([&](PoolThread&) { return TreeScorer<ForestRowWriter>{scoring, writer}; }, newTable);
}

}  // namespace zolt
