#include "actions/rows/orders.h"

#include <algorithm>
#include <string>

#include "request/tables.h"
#include "runtime/text/strings.h"
#include "scan/computed.h"

namespace zolt {
namespace {

Text FormulasOf(const ServerTable& table) {
  Text formulas;
  if (!table.computed) return formulas;
  for (const Formula& formula : table.computed->formulas) {
    for (const Text& name : formula.names) (formulas += name) += U'\0';
    (formulas += formula.program) += U'\0';
  }
  return formulas;
}

// The same for grants that allow the same; empty when all is allowed.
Text RightsOf(const Work& work) {
  if (!work.grant) return {};
  std::vector<Text> columns(work.grant->columns.begin(), work.grant->columns.end());
  std::ranges::sort(columns);
  Text rights = work.grant->rowFilter;
  for (const Text& column : columns) (rights += U'\0') += column;
  return rights;
}

}  // namespace

Status MakeSortKey(RequestContext& ccx, const OrderRequest& order, std::shared_ptr<const SortKey>& key) {
  const bool byText = ccx.header.flags & flag::sortByText || !order.formats.empty();
  const std::vector<FormattedColumn> formatted = FormatColumns(order.columns, order.formats, true);
  std::vector<SortKey::Column> columns;
  for (std::size_t i = 0; i < formatted.size(); ++i) {
    SortKey::Column& column = columns.emplace_back();
    column.value = PlaceOf(*order.columns[i]);
    column.isDescending = order.directions[i] != 0;
    const FormatRecord& format = formatted[i].format;
    if (!byText || format.name.starts_with(U'#')) continue;  // as it is
    RETURN_IF_FAILED(LoadFormat(ccx, formatted[i], column.format));
    column.width = static_cast<std::size_t>(std::max(format.width, 1));
  }
  key = std::make_shared<const SortKey>(std::move(columns), TextOrder(ccx));
  return {};
}

Status SortRows(RequestContext& ccx, const SortKey& key, std::int64_t most, RowSource& source,
                RowNumbers& rows) {
  RETURN_IF_FAILED(FindRows(ccx, source));
  return SortRows(ccx.Workers(), source, key, most, TablesOf(ccx).Limit(), rows);
}

KeptOrder DescribeOrder(const RequestContext& ccx, const OrderRequest& order) {
  const Work& work = ccx.work;
  KeptOrder made;
  for (const qjVar* const column : order.columns) (made.names += column->name) += U'\0';
  made.directions = order.directions;
  made.file = work.file;
  made.formulas = FormulasOf(*work.table);
  made.rights = RightsOf(work);
  made.where = work.where;
  made.computed = work.computed;
  made.conditions = {Text(order.formats), ccx.body.formatCatalog,
                     FromAscii(std::to_string(ccx.header.resultLimit)),
                     ccx.header.flags & flag::sortByText ? U"by text" : U""};
  if (ccx.header.flags2 & flag2::textsByLocale) {
    made.conditions.push_back(ccx.body.locale ? ccx.body.locale->Name() : U"usual locale");
  }
  if (work.computed) {
    for (const Formula& formula : work.computed->formulas) made.conditions.push_back(formula.program);
  }
  return made;
}

Status FindKeptOrder(RequestContext& ccx, std::int32_t number, std::shared_ptr<const KeptOrder>& order) {
  const Work& work = ccx.work;
  const auto tables = LockTables(ccx);
  for (const auto& kept : work.table->life->orders) {
    if (kept->number == number) order = kept;
  }
  const Text rights = RightsOf(work);
  const bool isUsable =
      order && order->file.lock() == work.file && FormulasOf(*work.table).starts_with(order->formulas) &&
      (rights.empty() || rights == order->rights) && (work.where.empty() || work.where == order->where);
  return isUsable ? Status() : ZOLT_E_MISC_831;
}

}  // namespace zolt
