#include "actions/tables/computed_column.h"

#include <algorithm>
#include <utility>

#include "request/body.h"
#include "request/columns.h"
#include "request/formulas.h"
#include "request/parameters.h"
#include "request/replace.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

struct NewColumn : QJPLIM_COMPUTEDCOL_PARMS {
  Text program;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_COMPUTEDCOL_PARMS>(*this);
    list.Elements("ExpressionScript=", program, expressionLength);
    list.Item("VarNames=", name);
  }
};

Status ReportUse(RequestContext& ccx, TextView name, Status status) {
  ccx.journal->Message(StatusLevel::Error,
                       U"Column \"" + Text(name) +
                           U"\" can't be changed or dropped, because another computed column uses it.");
  return status;
}

// If another formula doesn't compile without the column, it uses it. Values of the others are computed on
// demand, so that a column whose formula has begun to fail can still be removed.
Status RemoveColumn(RequestContext& ccx, const qjVar& column, ServerTable& next) {
  std::vector<Formula> formulas = next.computed->formulas;
  std::erase_if(formulas, [&](const Formula& formula) { return formula.names.front() == column.name; });
  const Status compiled = compileFormulas(ccx, next, std::move(formulas));
  if (compiled.Ok()) return {};
  ccx.journal->Clear();
  return ReportUse(ccx, column.name, compiled);
}

Status CheckNewColumn(RequestContext& ccx, const Formula& formula) {
  const ServerTable& table = *ccx.visible.table;
  const TextView name = formula.names.front();
  if (name.empty()) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(CheckName(ccx, ccx.visible, name));
  if (table.columns->FindName(name)) {
    return ccx.journal->Report(ZOLT_E_VAR_EXISTS, {name, TextView(table.wideName)});
  }
  // Compiling the formula alone checks its permissions and whether it changes other columns.
  return AddTemporaryColumns(ccx, formula);
}

// Computes the values before the table is published, so that failing formulas are rejected. In rows that are
// added later, a failure yields missing values. Our own client can replace a computed column in this one
// step.
Status AddColumn(RequestContext& ccx, const Formula& formula, const std::shared_ptr<ServerTable>& table) {
  ServerTable& next = *table;
  const qjVar* const old = MayReplace(ccx) ? next.columns->FindName(formula.names.front()) : nullptr;
  if (old && old->offset < 0) {
    RETURN_IF_FAILED(RemoveColumn(ccx, *old, next));
    VisibleTable others = WholeTable(table);
    RETURN_IF_FAILED(AddTemporaryColumns(ccx, others, formula));
    RowSource all;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, others, all));
  } else {
    RETURN_IF_FAILED(CheckNewColumn(ccx, formula));
    RowSource all;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, all));
  }
  const Text& catalog = ccx.body.formatCatalog;  // needed whenever the formula is compiled
  const bool isNew = !catalog.empty() && std::ranges::count(next.formatCatalogs, catalog) == 0;
  if (isNew) next.formatCatalogs.push_back(catalog);
  std::vector<Formula> formulas;
  if (next.computed) formulas = next.computed->formulas;
  formulas.push_back(formula);
  RETURN_IF_FAILED(compileFormulas(ccx, next, std::move(formulas)));
  return ComputeColumns(ccx, next);
}

}  // namespace

Status ComputedColumn(RequestContext& ccx) {
  Parameters<NewColumn> column(ccx);
  RETURN_IF_FAILED(column.Read());
  if (column.program.empty()) {
    return ccx.journal->Report(ZOLT_E_EXPRESSION_MISSING, {TextView(ccx.visible.table->wideName)});
  }
  const Formula formula{.names = {Text(FieldText(column.name))}, .program = column.program};

  auto next = std::make_shared<ServerTable>(*ccx.visible.table);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddColumn(ccx, formula, next); }));
  next->modified = qjzdttme();
  return ReplaceTable(ccx, next);
}

Status RemoveComputedColumn(RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  const TextView name = FieldText(ccx.header.firstColumn);
  RETURN_IF_FAILED(CheckName(ccx, ccx.visible, name));
  const qjVar* const column = table.columns->FindName(name);
  if (!column) return ccx.journal->Report(ZOLT_E_TABLE_VAR_NOT_FOUND, {name, TextView(table.wideName)});
  if (column->offset >= 0)
    return ccx.journal->Report(ZOLT_E_VAR_NOT_COMPUTED, {name, TextView(table.wideName)});

  auto next = std::make_shared<ServerTable>(table);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return RemoveColumn(ccx, *column, *next); }));
  next->modified = qjzdttme();
  return ReplaceTable(ccx, next);
}

}  // namespace zolt
