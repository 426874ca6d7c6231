// Grows a decision tree, or scores the rows of a table with one.
#include <array>
#include <limits>

#include "actions/trees/model_table.h"
#include "actions/trees/node_records.h"
#include "actions/trees/scored_rows.h"
#include "request/flags_of.h"
#include "results/answer.h"
#include "results/send.h"
#include "results/tree_program.h"
#include "results/tree_tables.h"
#include "scan/seen_rows.h"

namespace zolt {
namespace {

struct TreeAnswer {
  TreeDesign design;
  GrownTree grown;
  Forest forest;
  TreeScore score;
  bool isScored = false;
  std::int64_t read = 0;  // rows that were scored
  std::vector<QJTable> tables;
  std::array<TemporaryTable, 2> kept;
  TemporaryTable &model = kept[0], &scored = kept[1];
};

Status ScoreRowsOf(RequestContext& ccx, const TreeQuestion& question, TreeAnswer& answer) {
  Scoring scoring{question, answer.forest};
  RETURN_IF_FAILED(scoring.Prepare(ccx, answer.design));
  const bool asTable = question.Has(question.kAsTable);
  RETURN_IF_FAILED(ScoreWithTree(ccx, scoring, !asTable && question.rowOutput != 0, answer.score));
  answer.isScored = true;
  answer.read = ccx.work.file->globalRows;
  RETURN_IF_FAILED(HideRows(ccx, answer.read));
  return asTable ? MakeTreeTable(ccx, scoring, answer.scored) : Status();
}

Status Grow(RequestContext& ccx, const TreeQuestion& question, TreeAnswer& answer) {
  TreeDesign& design = answer.design;
  CodedRows rows;
  RETURN_IF_FAILED(FindLevels(ccx, design));
  RETURN_IF_FAILED(CodeRows(ccx, design, rows));
  RETURN_IF_FAILED(BuildDecisionTree(ccx, design, rows, question.Rules(), answer.grown));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    answer.forest.trees = {FinishTree(design, answer.grown, nullptr)};
    if (!ccx.instance.TalksToClients()) return Status();
    if (question.Has(question.kTables)) {
      answer.tables.push_back(DTreeVarStatInfo(ccx, design, answer.grown));
      const Importance importance = ComputeVarImp(design, {&answer.grown, 1});
      answer.tables.push_back(VarImpInfo(ccx, U"DTreeVarImpInfo", design, importance));
    }
    if (question.Has(question.kScoreCode)) {
      const ProgramOptions options = ReadProgramOptions(ccx, question.scoreCode);
      answer.tables.push_back(CodeGenForDTree(ccx, design, answer.forest, options));
    }
    return Status();
  }));
  if (!question.Has(question.kAsTable)) return {};
  RETURN_IF_FAILED(SaveTrees(ccx, answer.forest, Kept::Tree, answer.model));
  return question.Has(question.kDontScore) ? Status() : ScoreRowsOf(ccx, question, answer);
}

// Discards rows that are sent with a tree: the rows of the table are scored instead.
Status PassOverRows(RequestContext& ccx, const TreeQuestion& question) {
  constexpr std::int64_t kPiece = 1 << 20;
  if (question.hasUploadedRows == 0) return {};
  const std::int64_t length = question.uploadedRowLength, count = question.nUploadedRows;
  if (length < 0 || count < 0 || (count > 0 && length > std::numeric_limits<std::int64_t>::max() / count)) {
    return ZOLT_E_INVALID_OPTION;
  }
  std::vector<std::byte> piece;
  for (std::int64_t left = length * count; left > 0; left -= std::min(left, kPiece)) {
    RETURN_IF_FAILED(ccx.client.Read(piece, std::min(left, kPiece)));
  }
  return {};
}

// If the client hasn't named the target, the logged parameters get its name from the tree.
Status FindTree(RequestContext& ccx, Parameters<TreeQuestion>& question, Forest& forest) {
  if (question.BringsTree()) {
    RETURN_IF_FAILED(ReadDTreeNodes(ccx, question.nNodes, forest.trees.emplace_back()));
    RETURN_IF_FAILED(PassOverRows(ccx, question));
    if (question.Has(question.kScoreCode)) RETURN_IF_FAILED(ccx.client.Read(question.scoreCode));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckTrees(forest.trees); }));
  } else {
    RETURN_IF_FAILED(LoadTrees(ccx, Kept::Tree, forest));
  }
  if (FieldText(question.targetVarName).empty()) FillField(question.targetVarName, forest.First().target);
  return {};
}

Status Compute(RequestContext& ccx, Parameters<TreeQuestion>& question, TreeAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  if (question.IsScoring() || question.BringsTree()) {
    const Status status = FindTree(ccx, question, answer.forest);
    // If a new tree is grown, the status of the one from the client doesn't matter.
    if (question.IsScoring()) RETURN_IF_FAILED(status);
  }
  RETURN_IF_FAILED(DesignTrees(ccx, question, answer.forest, answer.design));
  if (question.IsScoring()) return ScoreRowsOf(ccx, question, answer);
  return question.Has(question.kGrow) ? Grow(ccx, question, answer) : Status();
}

// Sends the results of the rows as lists, each preceded by its length.
void SendRows(RequestContext& ccx, const TreeAnswer& answer) {
  const TreeModel& tree = answer.forest.First();
  const std::vector<ScoredRow>& rows = answer.score.rows;
  const auto nodeOf = [&](const ScoredRow& row) -> const TreeNode& { return tree.At(row.node); };
  const auto count = static_cast<std::int32_t>(rows.size());
  const auto send = [&](bool isWanted, std::int32_t width, const auto& write) {
    ccx.client.Write(isWanted ? count * width : 0);
    for (std::size_t i = 0; isWanted && i < rows.size(); ++i) write(rows[i]);
  };
  const bool hasClasses = answer.forest.HasClasses();
  const auto width = static_cast<std::int32_t>(tree.textWidth);
  send(true, 1, [&](const ScoredRow& row) { ccx.client.Write(row.fit); });
  send(true, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).predicted); });
  send(!hasClasses, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).low); });
  send(!hasClasses, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).high); });
  send(hasClasses, 1, [&](const ScoredRow& row) {
    ccx.client.Write(static_cast<std::int32_t>(std::min(nodeOf(row).text.size(), tree.textWidth)));
  });
  send(hasClasses, width, [&](const ScoredRow& row) {
    std::string text = nodeOf(row).text;
    text.resize(tree.textWidth, '\0');
    ccx.client.WriteBytes(text);
  });
  send(true, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).level + 1); });
  const auto levels = static_cast<std::size_t>(tree.Levels());
  send(true, 1, [&](const ScoredRow& row) {
    std::vector<std::int32_t> path = tree.PathTo(row.node);
    path.resize(levels);
    ccx.client.Write(std::as_bytes(std::span(path)));
  });
}

// Returns whether the length of a list would overflow.
bool AreTooLong(const TreeAnswer& answer) {
  constexpr std::size_t kMost = std::numeric_limits<std::int32_t>::max();
  const TreeModel& tree = answer.forest.First();
  const std::size_t widest = std::max(tree.textWidth, static_cast<std::size_t>(4 * tree.Levels()));
  return answer.score.rows.size() > kMost / widest;
}

void SendScore(RequestContext& ccx, const TreeAnswer& answer, std::int32_t kind) {
  const TreeModel& tree = answer.forest.First();
  QJPLIM_DTREE_SCORESUMMARY summary{};
  summary.resultKind = kind;
  if (answer.isScored) {
    summary.nRowsRead = answer.read;
    summary.nRowsScored = static_cast<std::int64_t>(answer.score.scored);
    summary.scoreError = answer.score.Error(answer.forest.HasMeans());
    summary.depth = tree.Levels();
    summary.nTargetBins = tree.targetBins;
    summary.levelNameWidth = static_cast<std::int32_t>(tree.textWidth);
    if (answer.scored.table)
      summary.tableNameLength = static_cast<std::int32_t>(answer.scored.table->name.size());
  }
  ccx.client.Write(std::int32_t{1});
  ccx.client.Write(summary);
  SendRows(ccx, answer);
}

void WriteAnswer(RequestContext& ccx, const TreeQuestion& question, const TreeAnswer& answer) {
  if (question.IsScoring()) {
    SendScore(ccx, answer, question.Has(question.kAsTable));
    if (question.Has(question.kAsTable)) SendOneTempTable(ccx, answer.scored);
    return;
  }
  ccx.client.Write(std::int32_t{1});
  if (question.Has(question.kAsTable)) {
    ccx.client.Write(std::int32_t{0});
    SendScore(ccx, answer, answer.isScored ? 2 : 1);
    SendOneTempTable(ccx, answer.model);
    SendOneTempTable(ccx, answer.scored);
  } else {
    SendDTreeNodes(ccx, answer.forest.First());
    ccx.client.Write(std::int32_t{0});
  }
  if (question.Has(question.kTables) || question.Has(question.kScoreCode)) SendQJTabs(ccx, answer.tables);
}

}  // namespace

Status DecisionTree(RequestContext& ccx) {
  TreeQuestion known;
  known.hasModelTable = !ccx.furtherTables.empty();
  Parameters<TreeQuestion> question(ccx, std::move(known));
  TreeAnswer answer;
  Status status = Compute(ccx, question, answer);
  const bool hasNothingToDo = status.Ok() && !question.Has(question.kGrow) && !question.Has(question.kScore);
  if (hasNothingToDo) return {};
  if (status.Ok()) status = ReconcileStatus(ccx, AreTooLong(answer) ? ZOLT_E_NO_MEMORY : Status());
  return SendAnswer(ccx, status, answer.kept, AfterFailure::Zero,
                    [&] { WriteAnswer(ccx, question, answer); });
}

}  // namespace zolt
