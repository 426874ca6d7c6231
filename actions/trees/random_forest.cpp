// Grows a random forest, or scores the rows of a table with one.
#include <array>

#include "actions/trees/model_table.h"
#include "actions/trees/scored_rows.h"
#include "request/flags_of.h"
#include "results/answer.h"
#include "results/layout.h"
#include "results/send.h"
#include "results/tree_program.h"
#include "results/tree_tables.h"

namespace zolt {
namespace {

Status GrowForest(RequestContext& ccx, const TreeQuestion& question, TreeDesign& design,
                  TableAnswer& answer) {
  CodedRows rows;
  RETURN_IF_FAILED(FindLevels(ccx, design));
  RETURN_IF_FAILED(CodeRows(ccx, design, rows));
  const bool isKept = WantsTable(ccx), hasProgram = question.Has(question.forest.kScoreCode);
  TreeRules rules = question.Rules();
  rules.keepsLastGains = isKept && !design.isRegression;
  const ForestRules forestRules = question.RulesOfForest(ccx, design);
  std::vector<GrownTree> trees;
  std::vector<DrawnRows> drawn;
  std::vector<double> errors;
  RETURN_IF_FAILED(BuildRandomForest(ccx, design, rows, rules, forestRules, trees, drawn));
  if (!question.Has(question.forest.kNoErrors)) {
    RETURN_IF_FAILED(FindOutOfBagErrors(ccx, design, rows, trees, drawn, errors));
  }
  rows = {};
  Forest forest;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (isKept || hasProgram) {
      const std::shared_ptr<const TargetLevels> levels = LevelsOfTarget(design);
      for (const GrownTree& tree : trees) forest.trees.push_back(FinishTree(design, tree, levels));
    }
    if (!ccx.instance.TalksToClients()) return Status();
    const double percent = 100 * question.forest.bootstrap;
    const double seed = question.forest.seed > 0 ? question.forest.seed : 0;
    const ForestReport report{design, rules, forestRules, seed, trees, percent, std::move(errors)};
    answer.tables.push_back(ForestInfo(ccx, report));
    answer.tables.push_back(VarImpInfo(ccx, U"ForestVarImpInfo", design, ComputeVarImp(design, trees)));
    if (question.Has(question.forest.kTreeInfo)) answer.tables.push_back(TreeInfo(ccx, report));
    if (hasProgram) {
      const ProgramOptions options = ReadProgramOptions(ccx, question.scoreCode);
      answer.tables.push_back(CodeGenForRandomForest(ccx, design, forest, options));
    }
    return Status();
  }));
  return isKept ? SaveTrees(ccx, forest, Kept::Forest, answer.kept.front()) : Status();
}

QJTable ForestScoreInfo(const RequestContext& ccx, bool fillsMissing, bool hasMeans,
                        const ForestScore& score) {
  QJTable table = MakeQJTab(ccx, U"ForestScoreInfo", RowOrigin());
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value"}});
  table.AddRow(ZOLT_T_ANNTAB_8D8, score.read);
  if (fillsMissing) {
    table.AddRow(ZOLT_T_ANNTAB_8D7, score.answered);
    table.AddRow(ZOLT_T_FORESTTAB_97C, score.filled);
    return table;
  }
  table.AddRow(ZOLT_T_FORESTTAB_97B, score.known);
  table.AddRow(ZOLT_T_FORESTTAB_97D, score.wrong);
  table.AddRow(ZOLT_T_FORESTTAB_97E, hasMeans || score.known < 1 ? kMissing : score.wrong / score.known);
  return table;
}

Status AskForest(RequestContext& ccx, const TreeQuestion& question, const TreeDesign& design,
                 const Forest& forest, TableAnswer& answer) {
  Scoring scoring{question, forest};
  RETURN_IF_FAILED(scoring.Prepare(ccx, design));
  if (WantsTable(ccx)) return MakeForestTable(ccx, scoring, answer.kept.front());
  ForestScore score;
  RETURN_IF_FAILED(ScoreWithForest(ccx, scoring, score));
  return Agreed(ccx, [&] {
    const bool fillsMissing = question.Has(question.forest.kKeepTarget);
    answer.tables.push_back(ForestScoreInfo(ccx, fillsMissing, forest.HasMeans(), score));
    return Status();
  });
}

Status Compute(RequestContext& ccx, Parameters<TreeQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  Forest forest;
  const bool isScoring = question.IsScoring();
  if (isScoring) {
    if (!question.hasModelTable) return ZOLT_E_INVALID_OPTION;
    RETURN_IF_FAILED(LoadTrees(ccx, Kept::Forest, forest));
    if (FieldText(question.targetVarName).empty()) FillField(question.targetVarName, forest.First().target);
  }
  TreeDesign design;
  RETURN_IF_FAILED(DesignTrees(ccx, question, forest, design));
  return isScoring ? AskForest(ccx, question, design, forest, answer)
                   : GrowForest(ccx, question, design, answer);
}

}  // namespace

Status RandomForest(RequestContext& ccx) {
  TreeQuestion known;
  known.isForest = true;
  known.hasModelTable = !ccx.furtherTables.empty();
  Parameters<TreeQuestion> question(ccx, std::move(known));
  TableAnswer answer;
  answer.kept.resize(1);  // the forest or the scored rows; clients always expect a name
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer.kept, AfterFailure::Zero, [&] {
    if (question.IsScoring() && answer.tables.empty()) {
      // Clients expect one result table for scored rows, even if they are returned as a temporary table.
      ccx.client.Write(std::array<std::int32_t, 5>{1, 1});
      SendQJTabTable(ccx, nullptr);
    } else {
      SendTables(ccx, answer.tables);
    }
    SendKept(ccx, answer.kept);
  });
}

}  // namespace zolt
