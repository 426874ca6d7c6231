// Grows a decision tree, or scores the rows of a table with one.
#include <array>
#include <limits>

#include "actions/trees/model_table.h"
#include "actions/trees/node_records.h"
#include "actions/trees/scored_rows.h"
#include "engines/trees/growth.h"
#include "request/flags_of.h"
#include "results/send.h"
#include "results/table_reply.h"
#include "results/tree_tables.h"
#include "scan/row_counts.h"
#include "score_code/tree_program.h"

namespace zolt {
namespace {

struct TreeResult {
  TreeDesign design;
  GrownTree grown;
  Forest forest;
  TreeScore score;
  bool isScored = false;
  std::int64_t read = 0;  // rows that were scored
  std::vector<QJTable> tables;
  std::array<TemporaryTable, 2> stored;
  // Names for the elements of `stored`, which is sent as a whole. In a copy of this struct they
  // would still refer to the original, so pass it by reference.
  TemporaryTable &model = stored[0], &scored = stored[1];
};

Status ScoreRowsOf(RequestContext& ccx, const TreeQuery& query, const FlatForest& flatForest,
                   TreeResult& result) {
  Scoring scoring{query, result.forest, flatForest};
  RETURN_IF_FAILED(scoring.Prepare(ccx, result.design));
  const bool asTable = query.Has(query.kAsTable);
  RETURN_IF_FAILED(ScoreWithTree(ccx, scoring, !asTable && query.rowOutput != 0, result.score));
  result.isScored = true;
  result.read = ccx.visible.file->globalRows;
  RETURN_IF_FAILED(MaskRowCount(ccx, result.read));
  return asTable ? MakeTreeTable(ccx, scoring, result.scored) : Status();
}

// Codes the rows after finding the levels, grows the tree, and then optionally saves it and scores
// the table with it. Without a result table it ends after growth, and WriteResult sends the nodes
// themselves.
Status Grow(RequestContext& ccx, const TreeQuery& query, TreeResult& result) {
  TreeDesign& design = result.design;
  CodedRows rows;
  RETURN_IF_FAILED(FindLevels(ccx, design));
  RETURN_IF_FAILED(CodeRows(ccx, design, rows));
  RETURN_IF_FAILED(BuildDecisionTree(ccx, design, rows, query.Rules(ccx), result.grown));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // This has to come before the return below: every instance needs the tree for scoring, but
    // only one that talks to clients makes tables.
    result.forest.trees = {FinishTree(design, result.grown, nullptr)};
    if (!ccx.instance.TalksToClients()) return Status();
    if (query.Has(query.kTables)) {
      result.tables.push_back(DTreeVarStatInfo(ccx, design, result.grown));
      const Importance importance = ComputeVarImp(design, {&result.grown, 1});
      result.tables.push_back(VarImpInfo(ccx, U"DTreeVarImpInfo", design, importance));
    }
    if (query.Has(query.kScoreCode)) {
      const ProgramOptions options = ReadProgramOptions(ccx, query.scoreCode);
      result.tables.push_back(CodeGenForDTree(ccx, design, result.forest, options));
    }
    return Status();
  }));
  if (!query.Has(query.kAsTable)) return {};
  RETURN_IF_FAILED(SaveTrees(ccx, design, {&result.grown, 1}, TreeModelKind::Tree, result.model));
  if (query.Has(query.kDontScore)) return {};
  FlatForest flatForest;
  const auto assemble = [&]() -> Status {
    RETURN_IF_FAILED(AssembleTree(ccx.Threads(), result.forest.First(), flatForest));
    return CheckScoringTable(ccx, design, flatForest);
  };
  RETURN_IF_FAILED(Agreed(ccx, assemble));
  return ScoreRowsOf(ccx, query, flatForest, result);
}

// Discards rows that are sent with a tree: the rows of the table are scored instead.
Status SkipUploadedRows(RequestContext& ccx, const TreeQuery& query) {
  constexpr std::int64_t kChunk = 1 << 20;
  if (query.hasUploadedRows == 0) return {};
  const std::int64_t length = query.uploadedRowLength, count = query.nUploadedRows;
  // The product is checked by division, as it could overflow itself; `count > 0` avoids a division
  // by 0.
  if (length < 0 || count < 0 || (count > 0 && length > std::numeric_limits<std::int64_t>::max() / count)) {
    return ZOLT_E_INVALID_OPTION;
  }
  std::vector<std::byte> chunk;
  // Reads in pieces of at most 1 MiB, so that memory doesn't depend on the client's numbers. 2.5
  // MiB take three reads, the last of 0.5 MiB, and `left` ends at exactly 0.
  for (std::int64_t left = length * count; left > 0; left -= std::min(left, kChunk)) {
    RETURN_IF_FAILED(ccx.client.Read(chunk, std::min(left, kChunk)));
  }
  return {};
}

// If the client hasn't named the target, the logged parameters get its name from the tree.
Status FindTree(RequestContext& ccx, Parameters<TreeQuery>& query, TreeModel& tree, FlatForest& flatForest) {
  if (query.HasTreeFromClient()) {
    RETURN_IF_FAILED(ReadDTreeNodes(ccx, query.nNodes, tree));
    // The rows lie between the nodes and the options for score code. Unless they are read, the
    // options would be taken from their bytes.
    RETURN_IF_FAILED(SkipUploadedRows(ccx, query));
    if (query.Has(query.kScoreCode)) RETURN_IF_FAILED(ccx.client.Read(query.scoreCode));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return AssembleTree(ccx.Threads(), tree, flatForest); }));
  } else {
    RETURN_IF_FAILED(LoadTree(ccx, tree, flatForest));
  }
  if (FieldText(query.targetVarName).empty()) FillField(query.targetVarName, tree.target);
  return {};
}

// Takes one of three ways: it scores with a given tree, grows a new one, or stops after the design
// if neither is asked for.
Status Compute(RequestContext& ccx, Parameters<TreeQuery>& query, TreeResult& result) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  FlatForest known;
  if (query.IsScoring() || query.HasTreeFromClient()) {
    // The element added here is replaced by the new tree when Grow assigns the list of trees.
    const Status status = FindTree(ccx, query, result.forest.trees.emplace_back(), known);
    // If a new tree is grown, the status of the one from the client doesn't matter.
    if (query.IsScoring()) RETURN_IF_FAILED(status);
  }
  RETURN_IF_FAILED(DesignTrees(ccx, query, known, result.design));
  if (query.IsScoring()) return ScoreRowsOf(ccx, query, known, result);
  return query.Has(query.kGrow) ? Grow(ccx, query, result) : Status();
}

// Sends the results of the rows as lists, each preceded by its length.
void SendRows(RequestContext& ccx, const TreeResult& result) {
  const TreeModel& tree = result.forest.First();
  const std::vector<ScoredRow>& rows = result.score.rows;
  const auto nodeOf = [&](const ScoredRow& row) -> const TreeNode& { return tree.At(row.node); };
  const auto count = static_cast<std::int32_t>(rows.size());
  const auto send = [&](bool isWanted, std::int32_t width, const auto& write) {
    // An unwanted list still sends its length, 0, so that the following lists keep their places.
    // The width is a factor of the length: 10 texts of width 8 give 80.
    ccx.client.Write(isWanted ? count * width : 0);
    for (std::size_t i = 0; isWanted && i < rows.size(); ++i) write(rows[i]);
  };
  const bool hasClasses = result.forest.HasClasses();
  const auto width = static_cast<std::int32_t>(tree.textWidth);
  send(true, 1, [&](const ScoredRow& row) { ccx.client.Write(row.fit); });
  send(true, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).predicted); });
  send(!hasClasses, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).low); });
  send(!hasClasses, 1, [&](const ScoredRow& row) { ccx.client.Write(nodeOf(row).high); });
  send(hasClasses, 1, [&](const ScoredRow& row) {
    // The true length goes first, because the texts in the next list are padded with NULs: with a
    // width of 8, "yes" is sent as 3 here and as 8 bytes there.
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
    // Pads with zeros, so that each row sends as many numbers as the tree has levels: in a tree of
    // 4 levels, a path of 2 nodes is followed by 2 zeros.
    path.resize(levels);
    ccx.client.Write(std::as_bytes(std::span(path)));
  });
}

// Returns whether the length of a list would overflow.
bool AreTooLong(const TreeResult& result) {
  constexpr std::size_t kMost = std::numeric_limits<std::int32_t>::max();
  const TreeModel& tree = result.forest.First();
  // The widest entry of a row is its text or its path, and a node in a path takes 4 bytes. With a
  // width of 32 and 10 levels that is 40, so 53,687,091 rows are the most.
  const std::size_t widest = std::max(tree.textWidth, static_cast<std::size_t>(4 * tree.Levels()));
  return result.score.rows.size() > kMost / widest;
}

// `kind` is 0 or 1 for scoring, without or with a table, and 1 or 2 for a new tree, without or
// with scores. If nothing was scored, the summary stays zero except for `kind`, and the lists are
// empty.
void SendScore(RequestContext& ccx, const TreeResult& result, std::int32_t kind) {
  const TreeModel& tree = result.forest.First();
  QJPLIM_DTREE_SCORESUMMARY summary{};
  summary.resultKind = kind;
  if (result.isScored) {
    summary.nRowsRead = result.read;
    summary.nRowsScored = static_cast<std::int64_t>(result.score.scored);
    summary.scoreError = result.score.Error(result.forest.HasMeans());
    summary.depth = tree.Levels();
    summary.nTargetBins = tree.targetBins;
    summary.levelNameWidth = static_cast<std::int32_t>(tree.textWidth);
    if (result.scored.table)
      summary.tableNameLength = static_cast<std::int32_t>(result.scored.table->name.size());
  }
  ccx.client.Write(std::int32_t{1});
  ccx.client.Write(summary);
  SendRows(ccx, result);
}

void WriteResult(RequestContext& ccx, const TreeQuery& query, const TreeResult& result) {
  if (query.IsScoring()) {
    SendScore(ccx, result, query.Has(query.kAsTable));
    if (query.Has(query.kAsTable)) SendOneTempTable(ccx, result.scored);
    return;
  }
  ccx.client.Write(std::int32_t{1});
  if (query.Has(query.kAsTable)) {
    ccx.client.Write(std::int32_t{0});
    SendScore(ccx, result, result.isScored ? 2 : 1);
    SendOneTempTable(ccx, result.model);
    // Sent even if the new tree wasn't scored; `scored` is then still as it was initialized.
    SendOneTempTable(ccx, result.scored);
  } else {
    SendDTreeNodes(ccx, result.forest.First(), IsOurClient(ccx) && query.Has(query.kPackTexts));
    // Takes the place of the score, which would start with 1.
    ccx.client.Write(std::int32_t{0});
  }
  if (query.Has(query.kTables) || query.Has(query.kScoreCode)) SendQJTabs(ccx, result.tables);
}

}  // namespace

Status DecisionTree(RequestContext& ccx) {
  TreeQuery known;
  known.hasModelTable = !ccx.furtherTables.empty();
  Parameters<TreeQuery> query(ccx, std::move(known));
  TreeResult result;
  Status status = Compute(ccx, query, result);
  // Failures are left out, so that the client still gets an error.
  const bool hasNothingToDo = status.Ok() && !query.Has(query.kGrow) && !query.Has(query.kScore);
  if (hasNothingToDo) {
    ccx.answered = true;  // clients expect no reply
    return {};
  }
  // Runs before anything is written, because SendRows turns the number of rows and the lengths
  // into 32-bit numbers.
  if (status.Ok()) status = ReconcileStatus(ccx, AreTooLong(result) ? ZOLT_E_NO_MEMORY : Status());
  return SendTableReply(ccx, status, result.stored, AfterFailure::Zero,
                        [&] { WriteResult(ccx, query, result); });
}

}  // namespace zolt
