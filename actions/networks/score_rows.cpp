#include "actions/networks/score_rows.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engines/new_tables/scored_table.h"
#include "numeric/networks/layers.h"
#include "numeric/networks/recurrent_network.h"
#include "scan/scan.h"
#include "tables/columns/derived_format.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::size_t kMost = SelectedRows::kMost;

// The networks, shared by all threads.
struct Members {
  explicit Members(const NetworkModel& itsModel) : model(itsModel) {
    if (model.network.hasLoops) return;
    for (const NetworkWeights& member : model.members) layered.emplace_back(model.network).SetWeights(member);
  }

  const NetworkModel& model;
  std::vector<LayeredNetwork> layered{};  // empty for recurrent networks
};

// Computes all nodes for batches of rows. Not thread-safe.
class NetworkScorer {
 public:
  NetworkScorer(const NetworkScoring& itsScoring, const Members& itsMembers)
      : scoring(itsScoring),
        model(scoring.model),
        members(itsMembers),
        reader(model, scoring.columns),
        matrix(model, scoring.columns.target.has_value()),
        numbers(NetworkReader::Numbers(model, scoring.columns) * kMost),
        levels(NetworkReader::LevelColumns(model, scoring.columns) * kMost),
        outputs(model.network.outputs * kMost) {
    members.layered.empty() ? void(loops.emplace(model.network))
                            : void(layers.emplace(members.layered.front()));
  }

  void Read(const SelectedRows& rows) {
    count = rows.Size();
    reader.Find(rows, numbers.data(), levels.data());
    FindComplete();
    matrix.Fill({numbers.data(), levels.data(), kMost, count});
    std::ranges::fill(outputs, 0);
    for (std::size_t i = 0; i < model.members.size(); ++i) {
      loops ? loops->Run(model.network, model.members[i], matrix.Rows())
            : members.layered[i].Forward(matrix.Rows(), *layers);
      for (std::size_t output = 0; output < model.network.outputs; ++output) {
        const double* const values = NodeValues(model.network.FirstOutput() + output);
        for (std::size_t row = 0; row < count; ++row) outputs[output * kMost + row] += values[row];
      }
    }
    const auto size = static_cast<double>(model.members.size());
    for (double& output : outputs) output /= size;
    if (model.kind == NetworkTarget::Class && scoring.query.Has(ANNParms::kProbabilities)) NormalizeOutputs();
  }

  bool IsComplete(std::size_t row) const { return isComplete[row]; }
  double Output(std::size_t output, std::size_t row) const {
    return isComplete[row] ? outputs[output * kMost + row] : kMissing;
  }
  // With several networks, hidden nodes have the values of the last one.
  double Node(std::size_t node, std::size_t row) const {
    const Network& network = model.network;
    if (node < network.inputs) return matrix.Rows().Input(node, row);
    if (node >= network.FirstOutput()) return Output(node - network.FirstOutput(), row);
    return isComplete[row] ? NodeValues(node)[row] : kMissing;
  }

  // Returns the first level with the largest output, or -1 for an incomplete row.
  std::int32_t Predicted(std::size_t row) const {
    std::int32_t best = -1;
    for (std::size_t i = 0; i < model.network.outputs; ++i) {
      const double value = Output(i, row);
      const bool isBetter =
          best < 0 ? !IsMissing(value) : value > Output(static_cast<std::size_t>(best), row);
      if (isBetter) best = static_cast<std::int32_t>(i);
    }
    return best;
  }

  // The target in the row itself.
  bool HasTarget(std::size_t row) const {
    if (model.kind == NetworkTarget::Inputs) return true;
    if (!scoring.columns.target) return false;
    if (model.kind == NetworkTarget::Number) return !IsMissing(Target(row));
    return TargetLevel(row) >= 0 || !reader.IsTargetMissing(row);
  }
  double Target(std::size_t row) const { return matrix.Target(0)[row]; }
  std::int32_t TargetLevel(std::size_t row) const {  // -1: unknown to the networks
    return static_cast<std::int32_t>(levels[levels.size() - kMost + row]);
  }
  std::string_view TargetText(std::size_t row) const { return reader.TargetText(row); }

  void AddScore(std::size_t row, NetworkScore& score) const {
    if (!IsComplete(row)) return;
    ++score.rows;
    if (!HasTarget(row)) return;
    const double weight = scoring.columns.weight ? numbers[numbers.size() - kMost + row] : 1;
    score.targetWeight += weight;
    score.error += weight * Error(row);
  }

 private:
  // For a complete row with a target: the sum of squared errors, or 1 if the class is wrong.
  double Error(std::size_t row) const {
    if (model.kind == NetworkTarget::Class) return Predicted(row) != TargetLevel(row);
    double sum = 0;
    for (std::size_t i = 0; i < model.network.outputs; ++i) {
      const double error = Output(i, row) - matrix.Target(i)[row];
      sum += error * error;
    }
    return sum;
  }

  const double* NodeValues(std::size_t node) const {
    return loops ? loops->Values(node) : members.layered.front().Values(*layers, node);
  }

  void FindComplete() {
    std::fill_n(isComplete.begin(), count, true);
    const double* number = numbers.data();
    const std::uint32_t* level = levels.data();
    for (const NetworkVariable& variable : model.inputs) {
      for (std::size_t row = 0; row < count; ++row) {
        isComplete[row] &= variable.isClass ? level[row] != NetworkReader::kUnknown : !IsMissing(number[row]);
      }
      variable.isClass ? void(level += kMost) : void(number += kMost);
    }
  }

  // Turns the outputs into probabilities.
  void NormalizeOutputs() {
    for (std::size_t row = 0; row < count; ++row) {
      double sum = 0;
      for (std::size_t i = row; i < outputs.size(); i += kMost) sum += outputs[i];
      if (!(std::abs(sum) > 0x1p-53)) continue;
      for (std::size_t i = row; i < outputs.size(); i += kMost) outputs[i] /= sum;
    }
  }

  const NetworkScoring& scoring;
  const NetworkModel& model;
  const Members& members;
  NetworkReader reader;
  NetworkMatrix matrix;
  std::vector<double> numbers;
  std::vector<std::uint32_t> levels;
  std::vector<double> outputs;
  std::optional<LayeredNetwork::Workspace> layers;
  std::optional<RecurrentNetwork> loops;
  std::size_t count = 0;
  std::array<bool, kMost> isComplete{};
};

Status AddScores(Communicator& grid, Status mine, NetworkScore& score) {
  std::array<double, 3> sums{score.rows, score.targetWeight, score.error};
  RETURN_IF_FAILED(AddOverGrid(grid, mine, sums));
  score = {sums[0], sums[1], sums[2]};
  return {};
}

// Scan accumulator that evaluates the networks without a table of the rows.
struct ScorePass {
  PerThread<NetworkScorer>& scorers;
  const NetworkScoring& scoring;
  const Members& members;
  NetworkScore score{};
  NetworkScorer* scorer = nullptr;

  void Begin(PoolThread& thread) { scorer = &scorers.Of(thread, scoring, members); }
  void Add(const SelectedRows& rows) {
    scorer->Read(rows);
    for (std::size_t row = 0; row < rows.Size(); ++row) scorer->AddScore(row, score);
  }
  void Merge(const ScorePass& other) { score.Add(other.score); }
  Status MergeOver(Communicator& grid, Status mine) { return AddScores(grid, mine, score); }
};

// Scores of successive rows. They are summed in the order of rows, so that the result doesn't depend on the
// threads.
struct ScoredChunk {
  BlockRowRange rows;
  NetworkScore score{};
};

// Writes the predictions of each row to the new table, and evaluates them.
class NetworkRowWriter {
 public:
  NetworkRowWriter(const NetworkScoring& itsScoring, const Members& members,
                   std::vector<ScoredChunk>& itsChunks)
      : chunks(itsChunks),
        scoring(itsScoring),
        model(scoring.model),
        scorer(scoring, members),
        listed(ListNodes(model.network, scoring.query.listNode)) {}

  void Begin(const BlockRowRange& rows) { chunks.push_back({rows}); }
  void Read(const SelectedRows& rows) { scorer.Read(rows); }
  void Write(std::size_t row, ScoredRows& to) {
    scorer.AddScore(row, chunks.back().score);
    const bool hasShares = model.kind == NetworkTarget::Class && scoring.query.Has(ANNParms::kProbabilities);
    const std::size_t count = hasShares ? model.network.outputs : 1;
    for (std::size_t level = 0; level < count; ++level) {
      ScoredRows& target = to.Begin(row);
      const bool isTargetKept = scoring.query.Has(ANNParms::kKeepTarget) && scorer.HasTarget(row);
      if (model.kind == NetworkTarget::Number)
        target.Add(isTargetKept ? scorer.Target(row) : scorer.Output(0, row));
      if (model.kind == NetworkTarget::Class) AddClass(row, isTargetKept, target);
      if (hasShares) target.Add(model.target.levels[level]).Add(scorer.Output(level, row));
      for (const std::size_t node : listed) target.Add(scorer.Node(node, row));
    }
  }

 private:
  void AddClass(std::size_t row, bool isTargetKept, ScoredRows& target) const {
    const std::int32_t level = isTargetKept ? scorer.TargetLevel(row) : scorer.Predicted(row);
    if (level >= 0) {
      const auto output = static_cast<std::size_t>(level);
      target.Add(model.target.levels[output]).Add(scorer.Output(output, row));
    } else {
      target.Add(isTargetKept ? scorer.TargetText(row) : std::string_view()).Add(kMissing);
    }
  }

  std::vector<ScoredChunk>& chunks;
  const NetworkScoring& scoring;
  const NetworkModel& model;
  NetworkScorer scorer;
  const std::vector<std::size_t> listed;
};

// Without a target column the error is unknown.
void ClearUnknownError(const NetworkScoring& scoring, NetworkScore& score) {
  const bool isEvaluated = scoring.columns.target || scoring.model.kind == NetworkTarget::Inputs;
  if (!isEvaluated) score.error = kMissing;
}

}  // namespace

Status ScoreRows(RequestContext& ccx, const NetworkScoring& scoring, NetworkScore& score) {
  std::optional<Members> members;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return members.emplace(scoring.model), Status(); }));
  PerThread<NetworkScorer> scorers(ccx.Threads());
  ScorePass pass{scorers, scoring, *members};
  RETURN_IF_FAILED(ScanRows(ccx, pass));
  score = pass.score;
  ClearUnknownError(scoring, score);
  return {};
}

Status MakeScoredTable(RequestContext& ccx, const NetworkScoring& scoring, TemporaryTable& newTable,
                       NetworkScore& score) {
  const NetworkModel& model = scoring.model;
  ScoredTable scored(ccx);
  for (const qjVar* const column : scoring.design.carried) scored.Carry(*column);
  RowLayout& layout = scored.layout;
  const auto width = static_cast<std::int64_t>(model.target.Width());
  const Text name = scoring.columns.target ? model.target.name : Text();
  if (model.kind == NetworkTarget::Number) {
    const qjVar* const target = ccx.visible.table->columns->FindName(name);
    layout.AddVar(DerivedNumberColumn(target, ValueRelation::Between), PredictionName(name, false));
  }
  if (model.kind == NetworkTarget::Class) {
    layout.AddChrVar(PredictionName(name, false), width);
    layout.AddNumVar(PredictionName(name, true));
    if (scoring.query.Has(ANNParms::kProbabilities)) {
      layout.AddChrVar(U"_NN_Level_", width);
      layout.AddNumVar(U"_NN_P_");
    }
  }
  const std::size_t listed = ListNodes(model.network, scoring.query.listNode).size();
  for (std::size_t i = 0; i < listed; ++i) layout.AddNumVar(U"_Node_" + FromAscii(std::to_string(i)));
  std::optional<Members> members;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return members.emplace(model), Status(); }));
  PerThread<std::vector<ScoredChunk>> found(ccx.Threads());
  const auto newWriter = [&](PoolThread& thread) {
    return NetworkRowWriter(scoring, *members, found.Of(thread));
  };
  RETURN_IF_FAILED(scored.Make(newWriter, newTable, RowYield::AtLeastOne));
  const Status status = Attempt([&] {
    std::vector<ScoredChunk> chunks;
    found.ForEach(
        [&](const std::vector<ScoredChunk>& of) { chunks.insert(chunks.end(), of.begin(), of.end()); });
    std::ranges::sort(chunks, {},
                      [](const ScoredChunk& chunk) { return std::pair(chunk.rows.place, chunk.rows.begin); });
    for (const ScoredChunk& chunk : chunks) score.Add(chunk.score);
    return Status();
  });
  RETURN_IF_FAILED(AddScores(ccx.Grid(), status, score));
  ClearUnknownError(scoring, score);
  return {};
}

}  // namespace zolt
