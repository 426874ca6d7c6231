#include <cmath>

#include "actions/trees/scored_rows.h"
#include "scan/scan.h"
#include "tables/columns/derived_format.h"
#include "tables/table.h"

namespace zolt {
namespace {

// Evaluates the prediction for a row, given the node where it ends, and adds it to the score.
std::int32_t Evaluate(const Scoring& scoring, const LeafFinder& leafFinder, const LeafFinder::End& end,
                      std::size_t row, TreeScore& score) {
  const TreeNode& node = scoring.forest.First().At(end.node);
  const bool isKnown = leafFinder.HasTarget(row);
  if (scoring.forest.HasMeans()) {
    if (!end.isLeaf || !isKnown || IsMissing(node.low)) return ScoredRow::kMean;
    ++score.scored;
    if (!end.isEvaluated) return ScoredRow::kMean;
    const double error = leafFinder.Target(row) - node.low;
    ++score.evaluated;
    score.sum += error * error;
    return ScoredRow::kMean;
  }
  if (!end.isLeaf) return ScoredRow::kUnknown;
  ++score.scored;
  if (!isKnown) return ScoredRow::kUnknown;
  if (!end.isEvaluated) return ScoredRow::kRight;  // no evidence against it
  ++score.evaluated;
  const bool isRight = leafFinder.TargetLevel(row) == node.predicted;
  score.sum += isRight;
  return isRight ? ScoredRow::kRight : node.rows > 0 ? ScoredRow::kWrong : ScoredRow::kUnfounded;
}

// Scan accumulator that evaluates the tree without a table of the rows.
struct TreePass {
  const Scoring& scoring;
  PerThread<RowsToScore>& readers;
  bool keepsRows;
  TreeScore score{};
  RowsToScore* reader = nullptr;

  void Begin(PoolThread& thread) { reader = &readers.Of(thread, scoring); }
  void Add(const SelectedRows& rows) {
    reader->Read(rows);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const RowUse use = reader->uses[i];
      if (use == RowUse::TargetKept) {  // it counts as correct
        ++score.scored;
        ++score.evaluated;
        score.sum += !scoring.forest.HasMeans();
      }
      if (use != RowUse::Scored) continue;
      const LeafFinder::End end = reader->leafFinder.EndOf(0, i);
      const double before = score.scored;
      const std::int32_t fit = Evaluate(scoring, reader->leafFinder, end, i, score);
      if (keepsRows && score.scored > before) score.rows.push_back({end.node, fit});
    }
  }
  void Merge(const TreePass& other) {
    score.scored += other.score.scored;
    score.evaluated += other.score.evaluated;
    score.sum += other.score.sum;
    score.rows.insert(score.rows.end(), other.score.rows.begin(), other.score.rows.end());
  }
  Status MergeOver(Communicator& grid, Status mine) {
    std::array<double, 3> sums{score.scored, score.evaluated, score.sum};
    RETURN_IF_FAILED(AddOverGrid(grid, mine, sums));
    score.scored = sums[0], score.evaluated = sums[1], score.sum = sums[2];
    return {};
  }
};

// Collects the rows in the process that talks to the client, in the order of processes.
Status CollectRows(RequestContext& ccx, std::vector<ScoredRow>& rows) {
  constexpr int kTag = 0;
  Communicator& grid = ccx.Grid();
  const int last = grid.Size() - 1;
  const std::int64_t all = grid.Sum(std::ssize(rows));
  std::vector<ScoredRow> collected;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (grid.Rank() == last && last > 0) collected.resize(static_cast<std::size_t>(all));
    return Status();
  }));
  if (grid.Rank() < last) {
    grid.Send(std::as_bytes(std::span(rows)), last, kTag);
    return {};
  }
  std::span<std::byte> room = std::as_writable_bytes(std::span(collected));
  for (int rank = 0; rank < last; ++rank) {
    const std::size_t size = grid.Probe(rank, kTag).bytes;
    grid.Receive(room.first(size), rank, kTag);
    room = room.subspan(size);
  }
  if (last > 0) rows = std::move(collected);
  return {};
}

// Adds the columns for the prediction.
void AddPredictionColumns(const RequestContext& ccx, const Forest& forest, std::size_t width,
                          RowLayout& layout) {
  if (forest.HasClasses()) {
    layout.AddChrVar(U"_TargetName_", static_cast<std::int64_t>(width));
    return;
  }
  const qjVar value = DerivedNumberColumn(ccx.visible.table->columns->FindName(forest.First().target),
                                          ValueRelation::Between);
  layout.AddVar(value, forest.HasMeans() ? U"_TargetMean_" : U"_TargetLowerbd_");
  forest.HasMeans() ? layout.AddNumVar(U"_TargetStd_") : layout.AddVar(value, U"_TargetUpperbd_");
}

// Writes the predictions for each row to the new table.
class TreeRowWriter {
 public:
  explicit TreeRowWriter(const Scoring& itsScoring)
      : scoring(itsScoring), tree(scoring.forest.First()), levels(static_cast<std::size_t>(tree.Levels())) {
    if (scoring.hasProbabilityColumns) FindShares();
  }

  void operator()(LeafFinder& leafFinder, std::size_t row, bool isTargetKept, ScoredRows& to) {
    const Forest& forest = scoring.forest;
    const bool hasShares = scoring.query.Has(QJPLIM_DTREE_PARMS::kProbabilities);
    const TreeNode* node = nullptr;
    std::int32_t leaf = -1, fit = ScoredRow::kRight;
    bool isUnknown = false;
    if (!isTargetKept) {
      TreeScore score;
      const LeafFinder::End end = leafFinder.EndOf(0, row);
      fit = Evaluate(scoring, leafFinder, end, row, score);
      leaf = end.node;
      isUnknown = end.isUnknown;
    } else if (!forest.HasClasses()) {
      leaf = LeafOf(leafFinder.Target(row));
    }
    if (leaf >= 0) node = &tree.At(leaf);
    const std::size_t count = hasShares ? tree.nodes.front().target->Size() : 1;
    for (std::size_t level = 0; level < count; ++level) {
      ScoredRows& target = to.Begin(row);
      if (forest.HasClasses()) {
        isTargetKept ? target.Add(leafFinder.TargetText(row)) : target.Add(std::string_view(node->text));
      } else {
        target.Add(node ? node->low : kMissing).Add(node ? node->high : kMissing);
      }
      target.Add(isTargetKept ? (forest.HasClasses() ? -1 : leafFinder.TargetLevel(row)) : node->predicted)
          .Add(fit);
      AddPath(isTargetKept ? -1 : leaf, target);
      target.Add(leaf < 0 ? kMissing : leaf);
      if (hasShares)
        AddShare(node, level, isTargetKept && forest.HasMeans() ? leafFinder.Target(row) : kMissing, target);
      if (hasShares && forest.First().targetBins > 1)
        target.Add(leafFinder.HasTarget(row) ? leafFinder.TargetLevel(row) : 0);
      for (std::size_t i = 0; i < classes; ++i) {
        target.Add(node ? shares[static_cast<std::size_t>(leaf) * classes + i] : kMissing);
      }
      if (scoring.notesUnknown) target.Add(static_cast<double>(isUnknown));
    }
  }

 private:
  // Arranges the shares of each node in the order of the root's levels, because each node has its own order.
  void FindShares() {
    const std::vector<std::string>& texts = tree.nodes.front().target->texts;
    classes = texts.size();
    for (const TreeNode& node : tree.nodes) {
      for (const std::string& text : texts) {
        const auto place = std::ranges::find(node.target->texts, text) - node.target->texts.begin();
        const bool isThere = place < std::ssize(node.shares);
        shares.push_back(isThere ? node.shares[static_cast<std::size_t>(place)] : kMissing);
      }
    }
  }
  std::int32_t LeafOf(double value) const {
    if (scoring.forest.HasMeans()) return -1;
    const auto holds = [&](const TreeNode& node) {
      return node.IsLeaf() && IsInInterval(value, node.low, node.high);
    };
    const auto found = std::ranges::find_if(tree.nodes, holds);
    return found == tree.nodes.end() ? -1 : static_cast<std::int32_t>(found - tree.nodes.begin());
  }
  void AddPath(std::int32_t leaf, ScoredRows& target) const {
    const std::vector<std::int32_t> path = tree.PathTo(leaf);
    target.Add(static_cast<double>(path.size()));
    for (std::size_t i = 0; i < levels; ++i) target.Add(i < path.size() ? path[i] : kMissing);
  }
  void AddShare(const TreeNode* node, std::size_t level, double stored, ScoredRows& target) const {
    const TargetLevels& of = *(node ? *node : tree.nodes.front()).target;
    if (scoring.forest.HasClasses()) {
      target.Add(std::string_view(of.texts[level]));
    } else {
      const std::vector<double>& edges = tree.nodes.front().target->lower;
      target.Add(static_cast<double>(
          std::ranges::count_if(edges, [&](double edge) { return edge < of.lower[level]; })));
    }
    if (scoring.forest.HasMeans()) {
      target.Add(node ? node->low : stored);
    } else {
      target.Add(node ? node->shares[level] : kMissing);
    }
  }

  const Scoring& scoring;
  const TreeModel& tree;
  const std::size_t levels;
  std::size_t classes = 0;  // with columns
  std::vector<double> shares;
};

}  // namespace

double TreeScore::Error(bool hasMeans) const {
  if (evaluated < 1) return -1;
  return hasMeans ? std::sqrt(sum / evaluated) : 1 - sum / evaluated;
}

Status ScoreWithTree(RequestContext& ccx, const Scoring& scoring, bool keepsRows, TreeScore& score) {
  PerThread<RowsToScore> readers(ccx.Threads());
  TreePass pass{scoring, readers, keepsRows};
  RETURN_IF_FAILED(ScanRows(ccx, pass));
  score = std::move(pass.score);
  return keepsRows ? CollectRows(ccx, score.rows) : Status();
}

Status MakeTreeTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable) {
  const Forest& forest = scoring.forest;
  std::size_t width = 1;
  for (const TreeNode& node : forest.First().nodes) width = std::max(width, node.text.size());
  ScoredTable scored(ccx);
  for (const qjVar* const column : scoring.carried) scored.Carry(*column);
  RowLayout& layout = scored.layout;
  AddPredictionColumns(ccx, forest, width, layout);
  for (const TextView name : {U"_TargetLevel_", U"_MissIt_", U"_NumNodes_"}) layout.AddNumVar(name);
  for (std::int32_t i = 0; i < forest.First().Levels(); ++i) {
    layout.AddNumVar(U"_NodeList" + FromAscii(std::to_string(i)) + U'_');
  }
  layout.AddNumVar(U"_DT_Leafid_");
  if (scoring.query.Has(QJPLIM_DTREE_PARMS::kProbabilities)) {
    forest.HasClasses() ? layout.AddChrVar(U"_DT_Level_", static_cast<std::int64_t>(width))
                        : layout.AddNumVar(U"_DT_BinID_");
    layout.AddNumVar(U"_DT_P_");
    if (forest.First().targetBins > 1) layout.AddNumVar(U"_BinID_");
  }
  AddColumnsForOurClient(scoring, U"_DT_P", layout);
  const TreeRowWriter writer(scoring);
  const auto newScorer = [&](PoolThread&) { return TreeScorer<TreeRowWriter>{scoring, writer}; };
  return scored.Make(newScorer, newTable, scoring.Yield());
}

}  // namespace zolt
