#include "actions/models/score_table.h"

#include "engines/models/row_scores.h"
#include "engines/new_tables/scored_table.h"
#include "request/columns.h"
#include "runtime/text/strings.h"
#include "tables/columns/derived_format.h"

namespace zolt {
namespace {

bool IsOfSystem(TextView name) { return name.starts_with(U'_') && name.ends_with(U'_'); }

void CopyColumns(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                 ScoredTable& scored) {
  scored.CopyPartitionColumns();
  for (const FormattedColumn& group : design.groups.columns) scored.Carry(*group.column);
  if (query.Has(query.kCopyAllColumns)) {
    for (const qjVar* const column : AllColumns(ccx)) {
      if (!query.Has(query.kCopyNoSystemColumns) || !IsOfSystem(column->name)) scored.Carry(*column);
    }
  } else if (query.idVarCount != 0) {
    for (const Text& name : query.idVariables) {
      const qjVar* const column = ColumnsOf(ccx.visible).FindName(name);
      if (column) scored.Carry(*column);
    }
  }
  for (const qjVar& var : design.effects.vars) scored.Carry(var);
}

// Writes the selected score statistics of each row.
struct ModelScorer {
  const std::vector<std::size_t>& wanted;  // statistics
  RowScores scores;

  void Read(const SelectedRows& rows) { scores.Read(rows); }
  void Write(std::size_t row, ScoredRows& to) {
    const RowScores::Values values = scores.Of(row);
    to.Begin(row);
    for (const std::size_t statistic : wanted) to.Add(values[statistic]);
  }
};

}  // namespace

Status ScoreRows(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                 const FittedModels& fitted, TemporaryTable& newTable) {
  ScoredTable scored(ccx);
  CopyColumns(ccx, query, design, scored);
  std::vector<std::size_t> wanted;
  constexpr TextView kOfResponse[] = {U"_PRED_", U"_LCLM_", U"_UCLM_", U"_LCL_", U"_UCL_"};
  for (std::size_t i = 0; i < kScoreStatistics.size(); ++i) {
    const auto& [name, flag] = kScoreStatistics[i];
    if (!(query.scoreVarFlags & flag)) continue;
    wanted.push_back(i);
    const bool isValue = design.IsLinear() && std::ranges::count(kOfResponse, name) > 0;
    scored.layout.AddVar(
        DerivedNumberColumn(design.response, isValue ? ValueRelation::Between : ValueRelation::None), name);
  }
  const auto newScorer = [&](PoolThread&) {
    return ModelScorer{wanted, RowScores(design, fitted, query.scoreVarFlags, query.alpha, IsOurClient(ccx))};
  };
  return scored.Make(newScorer, newTable, RowYield::AtLeastOne);
}

}  // namespace zolt
