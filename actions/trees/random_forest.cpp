// Grows a random forest, or scores the rows of a table with one.
#include <array>

#include "actions/trees/model_table.h"
#include "actions/trees/scored_rows.h"
#include "engines/new_tables/model_rows.h"
#include "engines/trees/growth.h"
#include "request/flags_of.h"
#include "results/layout.h"
#include "results/send.h"
#include "results/table_reply.h"
#include "results/tree_tables.h"
#include "runtime/process/memory_cache.h"
#include "score_code/tree_program.h"

namespace zolt {
namespace {

// Grows a single tree first if the forest might be too large to be saved, so that this is known at once.
Status TryTree(RequestContext& ccx, const TreeDesign& design, CodedRows& rows, const TreeOptions& rules,
               ForestOptions forest) {
  std::size_t levels = 0;
  for (const TreeColumn& column : design.columns) {
    if (column.isNominal) levels = std::max(levels, column.Levels());
  }
  const auto all = static_cast<double>(ccx.Grid().Sum(static_cast<std::int64_t>(rows.Size())));
  const double mostNodes = 2 * all / rules.split.leastRows * forest.trees;
  if (CheckModelSize(mostNodes, kBytesOfLevel * levels, Rows::Compressed).Ok()) return {};
  const std::int32_t trees = std::exchange(forest.trees, 1);
  std::vector<GrownTree> grown;
  std::vector<SampledRows> drawn;
  RETURN_IF_FAILED(BuildRandomForest(ccx, design, rows, rules, forest, grown, drawn));
  return AtGeneral(ccx, [&] { return CheckForestSize(ccx, design, grown.front(), trees); });
}

Status GrowForest(RequestContext& ccx, const TreeQuery& query, TreeDesign& design, TableReply& result) {
  CodedRows rows;
  RETURN_IF_FAILED(FindLevels(ccx, design));
  RETURN_IF_FAILED(CodeRows(ccx, design, rows));
  const bool isStored = WantsTable(ccx), hasProgram = query.Has(query.forest.kScoreCode);
  TreeOptions rules = query.Rules(ccx);
  rules.keepsLastGains = isStored && !design.isRegression;
  rules.split.sortsTexts = IsOurClient(ccx);
  const ForestOptions forestRules = query.RulesOfForest(ccx, design);
  std::vector<GrownTree> trees;
  std::vector<SampledRows> drawn;
  std::vector<double> errors;
  if (isStored && IsOurClient(ccx)) RETURN_IF_FAILED(TryTree(ccx, design, rows, rules, forestRules));
  RETURN_IF_FAILED(BuildRandomForest(ccx, design, rows, rules, forestRules, trees, drawn));
  if (!query.Has(query.forest.kNoErrors)) {
    RETURN_IF_FAILED(FindOutOfBagErrors(ccx, design, rows, trees, drawn, errors));
  }
  rows = {};
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const double percent = 100 * query.forest.bootstrap;
    const double seed = query.forest.seed > 0 ? query.forest.seed : 0;
    const ForestReport report{design, rules, forestRules, seed, trees, percent, std::move(errors)};
    result.tables.push_back(ForestInfo(ccx, report));
    result.tables.push_back(VarImpInfo(ccx, U"ForestVarImpInfo", design, ComputeVarImp(design, trees)));
    if (query.Has(query.forest.kTreeInfo)) result.tables.push_back(TreeInfo(ccx, report));
    if (hasProgram) {
      Forest forest;
      const std::shared_ptr<const TargetLevels> levels = LevelsOfTarget(design);
      for (const GrownTree& tree : trees) forest.trees.push_back(FinishTree(design, tree, levels));
      const ProgramOptions options = ReadProgramOptions(ccx, query.scoreCode);
      result.tables.push_back(CodeGenForRandomForest(ccx, design, forest, options));
    }
    return Status();
  }));
  if (isStored) {
    RETURN_IF_FAILED(SaveTrees(ccx, design, trees, TreeModelKind::Forest, result.stored.front()));
  }
  std::size_t nodes = 0;
  for (const GrownTree& tree : trees) nodes += tree.nodes.size();
  (void)RunJobs(ccx.Threads(), trees.size(), trees.size(),
                [&](std::size_t i) { return trees[i] = {}, Status(); });
  ReleaseIfManyFreed(nodes);  // a request that applies the forest often follows
  return {};
}

QJTable ForestScoreInfo(const RequestContext& ccx, bool fillsMissing, bool hasMeans,
                        const ForestScore& score) {
  QJTable table = MakeQJTab(ccx, U"ForestScoreInfo", RowOrigin());
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value"}});
  table.AddRow(ZOLT_T_ANNTAB_8D8, score.read);
  if (fillsMissing) {
    table.AddRow(ZOLT_T_ANNTAB_8D7, score.predicted);
    table.AddRow(ZOLT_T_FORESTTAB_97C, score.filled);
    return table;
  }
  table.AddRow(ZOLT_T_FORESTTAB_97B, score.known);
  table.AddRow(ZOLT_T_FORESTTAB_97D, score.wrong);
  table.AddRow(ZOLT_T_FORESTTAB_97E, hasMeans || score.known < 1 ? kMissing : score.wrong / score.known);
  return table;
}

Status ScoreRowsOf(RequestContext& ccx, const TreeQuery& query, const TreeDesign& design,
                   const Forest& forest, const FlatForest& flatForest, TableReply& result) {
  Scoring scoring{query, forest, flatForest};
  RETURN_IF_FAILED(scoring.Prepare(ccx, design));
  if (WantsTable(ccx)) return MakeForestTable(ccx, scoring, result.stored.front());
  ForestScore score;
  RETURN_IF_FAILED(ScoreWithForest(ccx, scoring, score));
  return Agreed(ccx, [&] {
    const bool fillsMissing = query.Has(query.forest.kKeepTarget);
    result.tables.push_back(ForestScoreInfo(ccx, fillsMissing, forest.HasMeans(), score));
    return Status();
  });
}

Status Compute(RequestContext& ccx, Parameters<TreeQuery>& query, TableReply& result) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  Forest forest;
  FlatForest flatForest;
  const bool isScoring = query.IsScoring();
  if (isScoring) {
    if (!query.hasModelTable) return ZOLT_E_INVALID_OPTION;
    RETURN_IF_FAILED(LoadForest(ccx, forest, flatForest));
    if (FieldText(query.targetVarName).empty()) FillField(query.targetVarName, forest.First().target);
  }
  TreeDesign design;
  RETURN_IF_FAILED(DesignTrees(ccx, query, flatForest, design));
  return isScoring ? ScoreRowsOf(ccx, query, design, forest, flatForest, result)
                   : GrowForest(ccx, query, design, result);
}

}  // namespace

Status RandomForest(RequestContext& ccx) {
  TreeQuery initial;
  initial.isForest = true;
  initial.hasModelTable = !ccx.furtherTables.empty();
  Parameters<TreeQuery> query(ccx, std::move(initial));
  TableReply result;
  result.stored.resize(1);  // the forest or the scored rows; clients always expect a name
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, result.stored, AfterFailure::Zero, [&] {
    if (query.IsScoring() && result.tables.empty()) {
      // Clients expect one result table for scored rows, even if they are returned as a temporary table.
      ccx.client.Write(std::array<std::int32_t, 5>{1, 1});
      SendQJTabTable(ccx, nullptr);
    } else {
      SendTables(ccx, result.tables);
    }
    SendTemporaryTables(ccx, result.stored);
    // The further tables that clients ask for exist only for single trees, but clients expect their number.
    const bool expectsTables = query.Has(query.kTables) || query.Has(query.kScoreCode);
    if (query.Has(query.kGrow) && expectsTables) SendQJTabs(ccx, {});
  });
}

}  // namespace zolt
