#include "engines/transform/transformed_table.h"

#include <algorithm>

#include "engines/new_tables/scored_table.h"
#include "request/columns.h"
#include "tables/table.h"

namespace zolt {
namespace {

// Computes the results of each row.
class Transformer {
 public:
  Transformer(const TransformPlan& itsPlan, double valueWithoutBin)
      : plan(itsPlan), withoutBin(valueWithoutBin), results(plan.columns.size() * SelectedRows::kMost) {
    for (const TransformVariable& variable : plan.variables) places.push_back(PlaceOf(*variable.column));
  }

  void Read(const SelectedRows& rows) {
    std::uint32_t bins[SelectedRows::kMost];
    for (std::size_t i = 0; i < plan.columns.size(); ++i) {
      const TransformedColumn& column = plan.columns[i];
      double* const mine = &results[i * SelectedRows::kMost];
      const std::span values(mine, rows.Size());
      rows.Gather(places[column.variable], mine);
      if (!IsMissing(column.imputed)) ValueStep{ValueStep::Impute, column.imputed}.Apply(values);
      ApplySteps(column.steps, values);
      if (!column.transformation->HasBins()) continue;
      column.bins.Find(values, bins);
      for (std::size_t row = 0; row < values.size(); ++row) {
        values[row] = bins[row] == ValueBins::kNone ? withoutBin : bins[row] + 1.0;
      }
    }
  }
  void Write(std::size_t row, ScoredRows& to) const {
    to.Begin(row);
    for (std::size_t i = row; i < results.size(); i += SelectedRows::kMost) to.Add(results[i]);
  }

 private:
  const TransformPlan& plan;
  const double withoutBin;
  std::vector<ValueLocation> places;  // of the variables
  std::vector<double> results;        // by column
};

}  // namespace

Status MakeTransformedTable(RequestContext& ccx, const TransformPlan& plan,
                            const std::vector<const qjVar*>& carried, bool binsMissing,
                            TemporaryTable& newTable) {
  ScoredTable table(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // For our own client, exclude columns that exist only in this request.
    const bool skipsComputed = IsOurClient(ccx);
    const auto carry = [&](const qjVar& column) {
      if (!skipsComputed || ccx.visible.table->columns->FindName(column.name)) table.Carry(column);
    };
    if (plan.weight) carry(*plan.weight);
    for (const qjVar* const column : carried) carry(*column);
    for (const TransformVariable& variable : plan.variables) carry(*variable.column);
    for (const TransformedColumn& column : plan.columns) {
      const qjVar& source = *plan.VariableOf(column).column;
      qjVar result = DerivedNumberColumn(&source, column.transformation->RelationOfResult());
      result.name = column.result;
      result.label = source.name;
      table.layout.AddVar(std::move(result));
    }
    return Status();
  }));
  const auto newTransformer = [&](PoolThread&) { return Transformer(plan, binsMissing ? 0 : kMissing); };
  return table.Make(newTransformer, newTable, RowYield::AtLeastOne);
}

}  // namespace zolt
