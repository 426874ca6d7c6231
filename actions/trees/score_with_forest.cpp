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
  explicit ForestVotes(const Scoring& scoring)
      : forest(scoring.flatForest),
        hasMeans(scoring.forest.HasMeans()),
        splitsVotes(scoring.hasProbabilityColumns),
        ends(forest.trees.size()),
        // At least one, in case there are no levels.
        counts(std::max<std::size_t>(forest.target->Size(), 1)) {}

  void Vote(LeafFinder& leafFinder, std::size_t row) {
    Clear();
    isEvaluated = true;
    for (std::size_t tree = 0; tree < ends.size() && isEvaluated; ++tree) {
      const LeafFinder::End end = leafFinder.EndOf(tree, row);
      isEvaluated = end.isEvaluated;
      isUnknown |= end.isUnknown;
      if (!end.isLeaf) continue;
      ends[tree] = end;
      hasMeans ? AddMean(Leaf(tree).mean) : AddVote(tree);
    }
    winner = static_cast<std::int32_t>(std::ranges::max_element(counts) - counts.begin());
  }
  void Clear() {
    std::ranges::fill(counts, 0);
    std::ranges::fill(ends, LeafFinder::End{-1});
    isEvaluated = isUnknown = false;
    winner = 0;
    results = sum = 0;
    least = most = kMissing;
  }

  bool HasPrediction(std::size_t tree) const { return ends[tree].node >= 0; }
  std::int32_t LeafOf(std::size_t tree) const { return ends[tree].node; }
  const FlatForest::Result& Leaf(std::size_t tree) const { return forest.At(tree, ends[tree].node); }
  double PredictionOf(std::size_t tree) const {
    if (!HasPrediction(tree)) return kMissing;
    return hasMeans ? Leaf(tree).mean : Leaf(tree).level;
  }
  double Votes(std::size_t level) const { return counts[level]; }
  double Mean() const { return isEvaluated && results > 0 ? sum / results : kMissing; }
  double Deviation() const {
    const double mean = Mean();
    if (IsMissing(mean)) return kMissing;
    double squares = 0;
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      const double result = PredictionOf(tree);
      if (!IsMissing(result)) squares += (result - mean) * (result - mean);
    }
    return std::sqrt(squares / results);
  }
  std::string_view WinnersText() const {
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      if (HasPrediction(tree) && Leaf(tree).level == winner) return forest.texts[Leaf(tree).text].text;
    }
    // It may be the second choice of all trees.
    const std::vector<std::string>& texts = forest.target->texts;
    return splitsVotes && !texts.empty() ? std::string_view(texts[static_cast<std::size_t>(winner)])
                                         : std::string_view();
  }

  bool isEvaluated = true;  // no required value was missing
  bool isUnknown = false;   // see LeafFinder::End
  std::int32_t winner = 0;  // the first one of several with the same number of votes
  double least = kMissing, most = kMissing;

 private:
  void AddVote(std::size_t tree) {
    std::span<const LevelShare> shares;
    if (splitsVotes) shares = forest.SharesAt(tree, ends[tree].node);
    for (const auto& [level, share] : shares) counts[static_cast<std::size_t>(level)] += share;
    if (shares.empty()) ++counts[static_cast<std::size_t>(Leaf(tree).level)];
  }
  void AddMean(double mean) {
    if (IsMissing(mean)) return;
    ++results;
    sum += mean;
    least = IsMissing(least) ? mean : std::min(least, mean);
    most = IsMissing(most) ? mean : std::max(most, mean);
  }

  const FlatForest& forest;
  const bool hasMeans;
  // Each tree votes for all levels in its leaf, by their shares. In large tables, leaves have many rows, so
  // that a rare level would hardly get any votes otherwise. Other clients expect whole votes.
  const bool splitsVotes;
  std::vector<LeafFinder::End> ends;  // node -1: no prediction
  std::vector<double> counts;
  double results = 0, sum = 0;
};

// Scan accumulator that evaluates the forest without a table of the rows.
struct ForestPass {
  struct Reader {
    RowsToScore rows;
    ForestVotes votes;
  };

  const Scoring& scoring;
  PerThread<Reader>& readers;
  ForestScore score{};
  Reader* reader = nullptr;

  void Begin(PoolThread& thread) {
    reader = &readers.Of(thread, Reader{RowsToScore(scoring), ForestVotes(scoring)});
  }
  void Add(const SelectedRows& rows) {
    auto& [read, votes] = *reader;
    read.Read(rows);
    LeafFinder& leafFinder = read.leafFinder;
    const bool fillsMissing = scoring.query.Has(RandomForestOptions::kKeepTarget);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      ++score.read;
      const RowUse use = read.uses[i];
      score.predicted += use == RowUse::TargetKept;
      if (use != RowUse::Scored) continue;
      votes.Vote(leafFinder, i);
      if (!votes.isEvaluated) continue;
      ++score.predicted;
      score.filled += fillsMissing;
      if (fillsMissing || !leafFinder.HasTarget(i)) continue;
      ++score.known;
      score.wrong += !scoring.forest.HasMeans() && votes.winner != leafFinder.TargetLevel(i);
    }
  }
  void Merge(const ForestPass& other) {
    score.read += other.score.read;
    score.known += other.score.known;
    score.predicted += other.score.predicted;
    score.filled += other.score.filled;
    score.wrong += other.score.wrong;
  }
  Status MergeOver(Communicator& grid, Status mine) {
    std::array<double, 5> sums{score.read, score.known, score.predicted, score.filled, score.wrong};
    RETURN_IF_FAILED(AddOverGrid(grid, mine, sums));
    score = {sums[0], sums[1], sums[2], sums[3], sums[4]};
    return {};
  }
};

// Writes the predictions for each row to the new table.
class ForestRowWriter {
 public:
  explicit ForestRowWriter(const Scoring& itsScoring)
      : scoring(itsScoring), forest(scoring.forest), votes(scoring) {}

  void operator()(LeafFinder& leafFinder, std::size_t row, bool isTargetKept, ScoredRows& to) {
    const TreeQuery& query = scoring.query;
    isTargetKept ? votes.Clear() : votes.Vote(leafFinder, row);
    const bool hasShares = query.Has(RandomForestOptions::kProbabilities);
    const std::size_t shownTrees =
        query.Has(RandomForestOptions::kTreeColumns) ? scoring.flatForest.trees.size() : 0;
    const std::size_t levels = scoring.flatForest.target->Size();
    for (std::size_t level = 0; level < (hasShares ? levels : 1); ++level) {
      ScoredRows& target = to.Begin(row);
      forest.HasMeans() ? AddMean(leafFinder, row, isTargetKept, target)
                        : AddWinner(leafFinder, row, isTargetKept, target);
      for (std::size_t tree = 0; tree < shownTrees; ++tree) {
        target.Add(votes.PredictionOf(tree)).Add(votes.HasPrediction(tree) ? votes.LeafOf(tree) : kMissing);
      }
      for (std::size_t i = 0; scoring.hasProbabilityColumns && i < levels; ++i) {
        target.Add(votes.isEvaluated ? ShareOf(i) : kMissing);
      }
      if (scoring.notesUnknown) target.Add(static_cast<double>(votes.isUnknown));
      if (!hasShares) continue;
      if (forest.HasClasses()) {
        target.Add(std::string_view(forest.First().nodes.front().target->texts[level]));
      } else {
        target.Add(static_cast<double>(level));
      }
      target.Add(forest.HasMeans() ? 0 : ShareOf(level));
      if (forest.First().targetBins > 1)
        target.Add(leafFinder.HasTarget(row) ? leafFinder.TargetLevel(row) : 0);
    }
  }

 private:
  double ShareOf(std::size_t level) const {
    return votes.Votes(level) / static_cast<double>(scoring.flatForest.trees.size());
  }
  // Returns whether the prediction can be compared with the target of the row.
  bool IsCompared(const LeafFinder& leafFinder, std::size_t row) const {
    return votes.isEvaluated && leafFinder.HasTarget(row) &&
           !scoring.query.Has(RandomForestOptions::kKeepTarget);
  }
  void AddMean(const LeafFinder& leafFinder, std::size_t row, bool isTargetKept, ScoredRows& target) const {
    const double mean = votes.Mean();
    const double residual = IsMissing(mean) ? kMissing : mean - leafFinder.Target(row);
    const bool hasPrediction = votes.isEvaluated;
    target.Add(hasPrediction ? votes.least : kMissing)
        .Add(hasPrediction ? votes.most : kMissing)
        .Add(votes.Deviation());
    target.Add(isTargetKept ? 0 : IsCompared(leafFinder, row) ? residual : kNotCompared);
    target.Add(isTargetKept ? leafFinder.Target(row) : mean);
  }
  void AddWinner(const LeafFinder& leafFinder, std::size_t row, bool isTargetKept, ScoredRows& target) const {
    if (forest.HasClasses()) {
      target.Add(isTargetKept        ? leafFinder.TargetText(row)
                 : votes.isEvaluated ? votes.WinnersText()
                                     : std::string_view());
    } else {
      const BinEdges& bins = leafFinder.TargetBins();
      const auto bin = static_cast<std::size_t>(isTargetKept ? leafFinder.TargetLevel(row) : votes.winner);
      const bool isKnown = isTargetKept || votes.isEvaluated;
      target.Add(isKnown ? bins.lower[bin] : kMissing).Add(isKnown ? bins.upper[bin] : kMissing);
    }
    target.Add(isTargetKept ? kMissing : votes.isEvaluated ? votes.winner : -1);
    target.Add(isTargetKept                  ? 0
               : IsCompared(leafFinder, row) ? votes.winner != leafFinder.TargetLevel(row)
                                             : kNotCompared);
    target.Add(isTargetKept || !votes.isEvaluated ? kMissing
                                                  : votes.Votes(static_cast<std::size_t>(votes.winner)));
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
  for (const FlatForest::Class& its : scoring.flatForest.classes) width = std::max(width, its.text.size());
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
  for (std::size_t i = 0; query.Has(query.forest.kTreeColumns) && i < scoring.flatForest.trees.size(); ++i) {
    const Text number = FromAscii(std::to_string(i)) + U'_';
    add({U"_Tree" + number, U"_Leaf" + number});
  }
  AddColumnsForOurClient(scoring, U"_RF_P", layout);
  if (query.Has(query.forest.kProbabilities)) {
    forest.HasClasses() ? layout.AddChrVar(U"_RF_Level_", static_cast<std::int64_t>(width))
                        : layout.AddNumVar(U"_RF_BinID_");
    add({U"_RF_P_"});
    if (forest.First().targetBins > 1) add({U"_BinID_"});
  }
  const ForestRowWriter writer(scoring);
  const auto newScorer = [&](PoolThread&) { return TreeScorer<ForestRowWriter>{scoring, writer}; };
  return scored.Make(newScorer, newTable, scoring.Yield());
}

}  // namespace zolt
