#include "actions/rows/orders.h"

#include <algorithm>

#include "request/access.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/formulas.h"
#include "request/tables.h"
#include "runtime/text/strings.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

Text FormulasOf(const std::shared_ptr<const ComputedColumns>& columns) {
  Text formulas;
  if (!columns) return formulas;
  for (const Formula& formula : columns->formulas) {
    for (const Text& name : formula.names) (formulas += name) += U'\0';
    (formulas += formula.program) += U'\0';
  }
  return formulas;
}

// Canonical text of a grant, for comparisons; empty for full access.
Text RightsOf(const VisibleTable& visible) {
  if (!visible.grant) return {};
  std::vector<Text> columns(visible.grant->columns.begin(), visible.grant->columns.end());
  std::ranges::sort(columns);
  Text rights = visible.grant->rowFilter;
  if (!columns.empty()) rights += U'\0';
  for (const Text& column : columns) (rights += column) += U'\0';
  return rights;
}

std::string PartitionOf(const RequestContext& ccx) {
  return ccx.header.flags2 & flag2::partitionKey ? ccx.body.partitionKey : std::string();
}

}  // namespace

bool MayUse(const VisibleTable& visible, const SortOrder& order) {
  const Text rights = RightsOf(visible);
  return rights.empty() || rights == order.rights;
}

Status MakeSortKey(RequestContext& ccx, const OrderRequest& order, std::shared_ptr<const SortKey>& key) {
  const bool byText = ccx.header.flags & flag::sortByText || !order.formats.empty();
  std::vector<FormattedColumn> formatted = FormatColumns(order.columns, order.formats, true);
  std::vector<SortKey::Criterion> columns;
  for (std::size_t i = 0; i < formatted.size(); ++i) {
    SortKey::Criterion& column = columns.emplace_back();
    column.value = PlaceOf(*order.columns[i]);
    column.isDescending = order.directions[i] != 0;
    const FormatRecord& format = formatted[i].format;
    if (!byText || format.name.starts_with(U'#')) continue;  // unformatted
    RETURN_IF_FAILED(LoadFormat(ccx, ccx.visible, formatted[i], column.format));
    column.width = static_cast<std::size_t>(std::max(format.width, 1));
  }
  key = std::make_shared<const SortKey>(std::move(columns), TextOrder(ccx));
  return {};
}

Status SortRows(RequestContext& ccx, const SortKey& key, std::int64_t most, RowSource& source,
                RowNumbers& rows, CopiedRows* copies) {
  RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
  return SortRows(ccx.Threads(), source, key, most, TablesOf(ccx).Limit(), rows, copies);
}

SortOrder DescribeOrder(const RequestContext& ccx, const OrderRequest& order) {
  const VisibleTable& visible = ccx.visible;
  SortOrder made;
  for (const qjVar* const column : order.columns) (made.names += column->name) += U'\0';
  made.directions = order.directions;
  if (ccx.header.resultLimit > 0) made.most = ccx.header.resultLimit;
  auto table = std::make_shared<ServerTable>(*visible.table);
  table->identity = std::make_shared<TableIdentity>();
  made.table = std::move(table);
  made.partition = PartitionOf(ccx);
  made.formulas = FormulasOf(visible.table->computed);
  made.rights = RightsOf(visible);
  made.where = visible.where;
  made.isOurs = IsOurClient(ccx) && (!visible.where.empty() || visible.computed);
  made.computed = visible.computed;
  made.conditions = {Text(order.formats), ccx.body.formatCatalog,
                     ccx.header.flags & flag::sortByText ? U"by text" : U"", FormulasOf(visible.computed)};
  if (ccx.header.flags2 & flag2::textsByLocale) {
    made.conditions.push_back(ccx.body.locale ? ccx.body.locale->Name() : U"usual locale");
  }
  return made;
}

namespace {

Status FindUsable(RequestContext& ccx, std::int32_t number, std::shared_ptr<const SortOrder>& order) {
  const VisibleTable& visible = ccx.visible;
  for (const auto& stored : visible.table->identity->orders.All()) {
    if (stored->number == number) order = stored;
  }
  const bool isUsable =
      order && order->partition == PartitionOf(ccx) && order->table->purges == visible.table->purges &&
      MayUse(visible, *order) &&
      (visible.where.empty() || (visible.where == order->where && IsOurClient(ccx) == order->isOurs));
  return isUsable ? Status() : ZOLT_E_SORT_ORDER_NOT_FOUND;
}

// Columns may only have been appended, unless the order has temporary columns, which follow those of the
// table.
bool HasChanged(const ServerTable& table, const SortOrder& order) {
  const Text formulas = FormulasOf(table.computed);
  const bool isSame = order.computed ? formulas == order.formulas : formulas.starts_with(order.formulas);
  return table.file != order.table->file || !isSame;
}

}  // namespace

Status FindStoredOrder(RequestContext& ccx, std::int32_t number, std::shared_ptr<const SortOrder>& order) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindUsable(ccx, number, order); }));
  if (HasChanged(*ccx.visible.table, *order)) RETURN_IF_FAILED(UseTableState(ccx, order->table));
  // Temporary columns depend on the permissions of the request that created them.
  const bool areForRequest =
      order->computed && !ccx.visible.computed && RightsOf(ccx.visible) == order->rights;
  if (areForRequest) UseTemporaryColumns(ccx, order->computed);
  return {};
}

}  // namespace zolt
