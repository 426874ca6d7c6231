#include "actions/models/score_table.h"

#include <cstring>
#include <memory>

#include "engines/models/row_scores.h"
#include "engines/new_tables/copy.h"
#include "request/columns.h"
#include "runtime/text/strings.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct CopiedColumn {
  ValuePlace from;
  std::int32_t to;
};
struct ScoreColumn {
  std::size_t statistic;
  std::int32_t to;
};

class ScoreLayout {
 public:
  ScoreLayout(const RequestContext& request, const FitQuestion& itsQuestion, const ModelDesign& design)
      : ccx(request), question(itsQuestion) {
    isPartitioned = AddPartitionColumns();
    for (const FormattedColumn& group : design.groups.columns) (void)Copy(group.column);
    if (question.Has(question.kCopyAllColumns)) {
      for (const qjVar* const column : AllColumns(ccx)) {
        if (!question.Has(question.kCopyNoSystemColumns) || !IsOfSystem(column->name)) (void)Copy(column);
      }
    } else if (question.idVarCount != 0) {
      for (const Text& name : question.idVariables) (void)Copy(ColumnsOf(ccx.work).FindName(name));
    }
    for (const qjVar& var : design.effects.vars) (void)Copy(&var);
    for (std::size_t i = 0; i < kScoreStatistics.size(); ++i) {
      const auto& [name, flag] = kScoreStatistics[i];
      if (question.scoreVarFlags & flag) scores.push_back({i, layout.AddNumVar(FreeName(name)).offset});
    }
  }

  RowLayout layout;
  std::vector<CopiedColumn> copies;
  std::vector<ScoreColumn> scores;
  bool isPartitioned = false;  // as the scored table is

 private:
  // Nothing happens to a name that the table has already. False for a column that the request may not see.
  bool Copy(const qjVar* column) {
    if (!column || !IsGranted(ccx.work, *column)) return false;
    if (layout.Columns()->FindName(column->name)) return true;
    qjVar copy = *column;
    copy.measure = copy.role = 0;
    copies.push_back({PlaceOf(*column), layout.AddVar(std::move(copy)).offset});
    return true;
  }

  bool AddPartitionColumns() {
    const ServerTable& table = *ccx.work.table;
    if (!table.partitions) return false;
    bool hasAll = true;
    for (const qjVar* const column : PartitionColumns(table)) hasAll &= Copy(column);
    for (TextView names = table.orderBy; !names.empty();) {
      hasAll &= Copy(table.columns->FindName(TakeOrderedName(names).name));
    }
    return hasAll;
  }

  static bool IsOfSystem(TextView name) { return name.starts_with(U'_') && name.ends_with(U'_'); }

  // _PRED1_ where the table has a column _PRED_ already.
  Text FreeName(TextView name) const {
    Text free(name);
    for (int i = 1; layout.Columns()->FindName(free); ++i) {
      free = Text(name.substr(0, name.size() - 1)) + FromAscii(std::to_string(i)) + U'_';
    }
    return free;
  }

  const RequestContext& ccx;
  const FitQuestion& question;
};

class RowScorer final : public RowMaker {
 public:
  RowScorer(const ScoreLayout& itsLayout, RowScores itsScores)
      : layout(itsLayout), scores(std::move(itsScores)) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    std::byte* target;
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    scores.Read(rows);
    const std::size_t length = layout.layout.RowLength();
    for (std::size_t i = 0; i < rows.Size(); ++i, target += length) {
      std::memset(target, 0, length);
      for (const auto& [from, to] : layout.copies) {
        const char* const source = (from.isComputed ? rows.Computed(i) : rows.Row(i)) + from.offset;
        std::memcpy(target + to, source, static_cast<std::size_t>(from.length));
      }
      const RowScores::Values values = scores.Of(i);
      for (const auto& [statistic, to] : layout.scores) {
        std::memcpy(target + to, &values[statistic], sizeof(double));
      }
    }
    return {};
  }

 private:
  const ScoreLayout& layout;
  RowScores scores;
};

}  // namespace

Status ScoreRows(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                 const FittedModels& fitted, TemporaryTable& made) {
  const ScoreLayout layout(ccx, question, design);
  RETURN_IF_FAILED(AddTempTable(ccx, layout.layout, made));
  if (layout.isPartitioned) {
    made.table->partitionBy = ccx.work.table->partitionBy;
    made.table->orderBy = ccx.work.table->orderBy;
  }
  const int process = ccx.Grid().Rank();
  return MakeRows(ccx, *made.table, [&](Worker&) {
    return std::make_unique<RowScorer>(
        layout, RowScores(design, fitted, process, question.scoreVarFlags, question.alpha));
  });
}

}  // namespace zolt
