#include <cmath>

#include "actions/trees/scored_rows.h"
#include "scan/scan.h"
#include "tables/columns/kinship.h"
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

  void Take(TreeWalker& walker, std::size_t row) {
    Clear();
    isJudged = true;
    for (std::size_t tree = 0; tree < ends.size() && isJudged; ++tree) {
      const TreeWalker::End end = walker.Walk(tree, row);
      isJudged = end.isJudged;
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
    std::ranges::fill(ends, TreeWalker::End{-1});
    isJudged = false;
    winner = 0;
    answers = sum = 0;
    least = most = kMissing;
  }

  bool HasAnswer(std::size_t tree) const { return ends[tree].node >= 0; }
  std::int32_t LeafOf(std::size_t tree) const { return ends[tree].node; }
  const TreeNode& Leaf(std::size_t tree) const { return forest.trees[tree].At(ends[tree].node); }
  double Answer(std::size_t tree) const {
    if (!HasAnswer(tree)) return kMissing;
    return forest.HasMeans() ? Leaf(tree).low : Leaf(tree).predicted;
  }
  double Votes(std::size_t level) const { return counts[level]; }
  double Mean() const { return isJudged && answers > 0 ? sum / answers : kMissing; }
  double Deviation() const {
    const double mean = Mean();
    if (IsMissing(mean)) return kMissing;
    double squares = 0;
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      const double answer = Answer(tree);
      if (!IsMissing(answer)) squares += (answer - mean) * (answer - mean);
    }
    return std::sqrt(squares / answers);
  }
  std::string_view WinnersText() const {
    for (std::size_t tree = 0; tree < ends.size(); ++tree) {
      if (HasAnswer(tree) && Leaf(tree).predicted == winner) return Leaf(tree).text;
    }
    return {};
  }

  bool isJudged = true;     // no required value was missing
  std::int32_t winner = 0;  // the first one of several with the same number of votes
  double least = kMissing, most = kMissing;

 private:
  void AddMean(double mean) {
    if (IsMissing(mean)) return;
    ++answers;
    sum += mean;
    least = IsMissing(least) ? mean : std::min(least, mean);
    most = IsMissing(most) ? mean : std::max(most, mean);
  }

  const Forest& forest;
  std::vector<TreeWalker::End> ends;  // node -1: no prediction
  std::vector<double> counts;
  double answers = 0, sum = 0;
};

struct ForestPass {
  struct Reader {
    TreeWalker walker;
    ForestVotes votes;
  };

  const Scoring& scoring;
  PerWorker<Reader>& readers;
  ForestScore score{};
  Reader* reader = nullptr;

  void Begin(Worker& thread) {
    reader = &readers.Of(thread, Reader{TreeWalker(*scoring.walks), ForestVotes(scoring.forest)});
  }
  void Add(const SelectedRows& rows) {
    auto& [walker, votes] = *reader;
    walker.Read(rows);
    const bool fillsMissing = scoring.question.Has(RandomForestOptions::kKeepTarget);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      ++score.read;
      const RowPart part = scoring.PartOf(rows, i, walker);
      score.answered += part == RowPart::Kept;
      if (part != RowPart::Scored) continue;
      votes.Take(walker, i);
      if (!votes.isJudged) continue;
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

  void operator()(TreeWalker& walker, std::size_t row, bool isKept, ScoredRows& to) {
    const TreeQuestion& question = scoring.question;
    isKept ? votes.Clear() : votes.Take(walker, row);
    const bool hasShares = question.Has(RandomForestOptions::kShares);
    const std::size_t shownTrees = question.Has(RandomForestOptions::kTreeColumns) ? forest.trees.size() : 0;
    const std::size_t levels = forest.First().nodes.front().shares.size();
    for (std::size_t level = 0; level < (hasShares ? levels : 1); ++level) {
      ScoredRows& target = to.Begin(row);
      forest.HasMeans() ? AddMean(walker, row, isKept, target) : AddWinner(walker, row, isKept, target);
      for (std::size_t tree = 0; tree < shownTrees; ++tree) {
        target.Add(votes.Answer(tree)).Add(votes.HasAnswer(tree) ? votes.LeafOf(tree) : kMissing);
      }
      for (std::size_t i = 0; scoring.hasShareColumns && i < levels; ++i) target.Add(Share(i));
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
    return votes.isJudged ? votes.Votes(level) / static_cast<double>(forest.trees.size()) : kMissing;
  }
  // Returns whether the prediction can be compared with the target of the row.
  bool IsCompared(const TreeWalker& walker, std::size_t row) const {
    return votes.isJudged && walker.HasTarget(row) && !scoring.question.Has(RandomForestOptions::kKeepTarget);
  }
  void AddMean(const TreeWalker& walker, std::size_t row, bool isKept, ScoredRows& target) const {
    const double mean = votes.Mean();
    const double rest = IsMissing(mean) ? kMissing : mean - walker.Target(row);
    const bool hasAnswer = votes.isJudged;
    target.Add(hasAnswer ? votes.least : kMissing)
        .Add(hasAnswer ? votes.most : kMissing)
        .Add(votes.Deviation());
    target.Add(isKept ? 0 : IsCompared(walker, row) ? rest : kNotCompared);
    target.Add(isKept ? walker.Target(row) : mean);
  }
  void AddWinner(const TreeWalker& walker, std::size_t row, bool isKept, ScoredRows& target) const {
    if (forest.HasClasses()) {
      target.Add(isKept ? walker.TargetText(row) : votes.isJudged ? votes.WinnersText() : std::string_view());
    } else {
      const BinEdges& bins = walker.TargetBins();
      const auto bin = static_cast<std::size_t>(isKept ? walker.TargetLevel(row) : votes.winner);
      const bool isKnown = isKept || votes.isJudged;
      target.Add(isKnown ? bins.lower[bin] : kMissing).Add(isKnown ? bins.upper[bin] : kMissing);
    }
    target.Add(isKept ? kMissing : votes.isJudged ? votes.winner : -1);
    target.Add(isKept ? 0 : IsCompared(walker, row) ? votes.winner != walker.TargetLevel(row) : kNotCompared);
    target.Add(isKept || !votes.isJudged ? kMissing : votes.Votes(static_cast<std::size_t>(votes.winner)));
  }

  const Scoring& scoring;
  const Forest& forest;
  ForestVotes votes;
};

}  // namespace

Status ScoreWithForest(RequestContext& ccx, const Scoring& scoring, ForestScore& score) {
  PerWorker<ForestPass::Reader> readers(ccx.Workers());
  ForestPass pass{scoring, readers};
  RETURN_IF_FAILED(ScanRows(ccx, pass));
  score = pass.score;
  return {};
}

Status MakeForestTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& made) {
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
  const qjVar value = NumberFrom(ccx.work.table->columns->FindName(forest.First().target), Kinship::Between);
  const auto addValues = [&](std::initializer_list<TextView> names) {
    for (const TextView name : names) layout.AddVar(value, name);
  };
  if (forest.HasClasses()) {
    layout.AddChrVar(forest.NameOfAnswer(U"RF_"), static_cast<std::int64_t>(width));
    add({U"_TargetLevel_", U"_Status_"});
  } else if (forest.HasMeans()) {
    addValues({U"_Vote_Min_", U"_Vote_Max_"});
    add({U"_Vote_Std_", U"_Resid_"});
  } else {
    addValues({U"_TargetLowerbd_", U"_TargetUpperbd_"});
    add({U"_TargetLevel_", U"_Status_"});
  }
  forest.HasMeans() ? addValues({U"_Vote_"}) : add({U"_Vote_"});
  const TreeQuestion& question = scoring.question;
  for (std::size_t i = 0; question.Has(question.forest.kTreeColumns) && i < forest.trees.size(); ++i) {
    const Text number = FromAscii(std::to_string(i)) + U'_';
    add({U"_Tree" + number, U"_Leaf" + number});
  }
  AddShareColumns(scoring, U"_RF_P", layout);
  if (question.Has(question.forest.kShares)) {
    forest.HasClasses() ? layout.AddChrVar(U"_RF_Level_", static_cast<std::int64_t>(width))
                        : layout.AddNumVar(U"_RF_BinID_");
    add({U"_RF_P_"});
    if (forest.First().targetBins > 1) add({U"_BinID_"});
  }
  const ForestRowWriter writer(scoring);
  return scored.Make([&](Worker&) { return TreeScorer<ForestRowWriter>{scoring, writer}; }, made);
}

}  // namespace zolt
