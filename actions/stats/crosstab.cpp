// Cross tables of one or two columns, with statistics, margins, measures of association and tests of
// independence.
#include <algorithm>
#include <array>
#include <optional>

#include "actions/stats/association_records.h"
#include "actions/stats/client_stats.h"
#include "actions/stats/cross_tables.h"
#include "actions/stats/frequency_wire.h"
#include "actions/stats/wire.h"
#include "engines/values/min_max.h"
#include "groups/group_selection.h"
#include "numeric/statistics/binning.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "results/groups/smallest_values.h"

namespace zolt {
namespace {

struct CrossTabRequest : QJPLIM_CROSSTAB_PARMS {
  void Describe(ParameterList& list) {
    list.Record<QJPLIM_CROSSTAB_PARMS>(*this);
    list.Item("AggregatorFlags=", aggregatorFlags);
    list.Item("ColFormatName=", colFormatName);
    list.Item("ColMax=", colMax);
    list.Item("ColMin=", colMin);
    list.Item("ColNbins=", colBins);
    list.Item("ColVar=", colVar);
    list.Item("RowFormatName=", rowFormatName);
    list.Item("RowMax=", rowMax);
    list.Item("RowMin=", rowMin);
    list.Item("RownBins=", rowBins);
    list.Item("RowVar=", rowVar);
    list.Item("Weight=", weight);
  }
};

// A column whose levels form the rows or the columns of the tables.
struct Side {
  FormattedColumn column;
  std::int32_t bins;  // 0: none; negative: chosen from the values
  double lowest, highest;
};

// The checked parameters of a request.
struct Plan {
  std::optional<Side> rows, columns;
  const qjVar* weight = nullptr;
  std::vector<std::int32_t> statistics;  // codes in ascending order
  GroupBy groupBy;
  std::size_t groupColumns = 0;

  std::vector<Side*> Sides() {
    std::vector<Side*> sides;
    if (rows) sides.push_back(&*rows);
    if (columns) sides.push_back(&*columns);
    return sides;
  }
};

bool WantsAssociation(const RequestContext& ccx) { return Flags2(ccx) & (flag2::measures | flag2::tests); }

Status FindSide(RequestContext& ccx, TextView name, TextView format, std::int32_t bins, double lowest,
                double highest, std::optional<Side>& side) {
  if (name.empty()) return {};
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, name, column));
  if (column->type != qjVar::kNumeric) bins = 0;
  side = {FormatColumns({column}, format, true).front(), bins, lowest, highest};
  return {};
}

// Without a weight only the number of rows is available.
Status ChooseStatistics(RequestContext& ccx, std::int32_t wanted, Plan& plan) {
  auto codes =
      static_cast<std::uint32_t>(wanted == 0 ? statistic::mean : wanted) & QJPLIM_SUMMARY_PARMS::kAggregators;
  if (!plan.weight) codes = statistic::n;
  if (WantsAssociation(ccx)) codes |= statistic::n;
  if (codes == 0) return ccx.journal->Report(ZOLT_E_UNKNOWN_STATISTIC);
  for (std::uint32_t code = 1; code <= codes; code <<= 1) {
    if (codes & code) plan.statistics.push_back(static_cast<std::int32_t>(code));
  }
  return {};
}

Status MakePlan(RequestContext& ccx, const CrossTabRequest& query, Plan& plan) {
  RETURN_IF_FAILED(FindSide(ccx, FieldText(query.rowVar), FieldText(query.rowFormatName), query.rowBins,
                            query.rowMin, query.rowMax, plan.rows));
  RETURN_IF_FAILED(FindSide(ccx, FieldText(query.colVar), FieldText(query.colFormatName), query.colBins,
                            query.colMin, query.colMax, plan.columns));
  if (!plan.rows && !plan.columns) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
  RETURN_IF_FAILED(FindWeight(ccx, FieldText(query.weight), plan.weight));
  return ChooseStatistics(ccx, query.aggregatorFlags, plan);
}

// Adds the columns of the table as keys behind the group-by columns.
Status AddSides(RequestContext& ccx, std::int32_t margins, Plan& plan) {
  plan.groupColumns = plan.groupBy.columns.size();
  for (const Side* const side : plan.Sides())
    RETURN_IF_FAILED(plan.groupBy.Add(ccx, ccx.visible, side->column));
  const bool packsTexts = IsOurClient(ccx) && margins & QJPLIM_CROSSTAB_PARMS::kPackTexts;
  if (packsTexts && !WantsTable(ccx)) plan.groupBy.DropTrailingBlanks();
  return {};
}

// Defines the bins. Bounds that the client left out are computed from the values. Collective.
Status DivideSides(RequestContext& ccx, Plan& plan, bool& hasValues) {
  std::size_t key = plan.groupColumns;
  for (Side* const side : plan.Sides()) {
    KeyColumn& chosen = plan.groupBy.keys[key++];
    if (side->bins == 0) continue;
    RETURN_IF_FAILED(FindEnds(ccx, ccx.visible, *side->column.column, side->lowest, side->highest));
    hasValues = !IsMissing(side->lowest) && !IsMissing(side->highest);
    if (!hasValues) return {};
    Bins bins;
    RETURN_IF_FAILED(SetBinning({.minimum = side->lowest,
                                 .maximum = side->highest,
                                 .rows = ccx.visible.table->file->globalRows,
                                 .count = side->bins,
                                 .isExact = IsOurClient(ccx) && Flags2(ccx) & flag2::exactBins},
                                bins));
    chosen.bins = bins;
    chosen.format = nullptr;
    chosen.keepsMissing = false;
  }
  return {};
}

// The cross tables of a request.
struct CrossTables {
  Groups<CrossTabCells> cells;
  std::vector<CrossTable> tables;                            // made of the cells
  std::vector<std::vector<AssociationRecord>> associations;  // for each table
  TemporaryTable stored;                                     // if the client wants a server table
};

CrossTabLayout LayoutOf(const RequestContext& ccx, const Plan& plan) {
  const std::uint32_t flags = Flags(ccx);
  const bool isSparse = flags & flag::withoutEmpty && !WantsAssociation(ccx);
  return {.groupColumns = plan.groupColumns,
          .hasRows = plan.rows.has_value(),
          .hasColumns = plan.columns.has_value(),
          .isSparse = isSparse,
          .levels = flags & flag::allLevels && !isSparse ? TableLevels::OfRequest : TableLevels::OfGroup};
}

std::vector<AssociationRecord> Associate(const RequestContext& ccx, const CrossTable& table) {
  if (!WantsAssociation(ccx)) return {};
  return AssociationsOf(CountsOf(table), Flags2(ccx) & flag2::measures, Flags2(ccx) & flag2::tests);
}

// Supervised, because many levels need much time and memory.
Status MakeTables(RequestContext& ccx, const Plan& plan, std::int64_t mostTables, CrossTables& found) {
  return Supervise(ccx, [&]() -> Status {
    RETURN_IF_FAILED(
        MakeCrossTables(plan.groupBy, found.cells, LayoutOf(ccx, plan), TablesOf(ccx).Limit(), found.tables));
    const bool isTooMany = plan.groupColumns > 0 && std::cmp_greater_equal(found.tables.size(), mostTables);
    if (isTooMany) return ZOLT_W_GROUP_LIMIT;
    for (const CrossTable& table : found.tables) found.associations.push_back(Associate(ccx, table));
    return {};
  });
}

// The client's group limit applies to tables, not to cells.
Status CountTables(RequestContext& ccx, Plan& plan, CrossTables& found) {
  const std::int64_t limit = std::exchange(plan.groupBy.limit, std::numeric_limits<std::int64_t>::max());
  RETURN_IF_FAILED(ScanGroups(ccx, plan.groupBy, CrossTabCells(plan.weight), found.cells));
  RETURN_IF_FAILED(ShareSmallestValues(ccx, plan.groupBy, GroupsAt::General, found.cells));
  return Agreed(
      ccx, [&] { return ccx.instance.TalksToClients() ? MakeTables(ccx, plan, limit, found) : Status(); });
}

Status Compute(RequestContext& ccx, Parameters<CrossTabRequest>& query, Plan& plan, CrossTables& found) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakePlan(ccx, query, plan); }));
  RETURN_IF_FAILED(SetupGroupBy(ccx, plan.groupBy));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddSides(ccx, query.marginFlags, plan); }));
  bool hasValues = true;
  RETURN_IF_FAILED(DivideSides(ccx, plan, hasValues));
  if (!hasValues) return {};
  RETURN_IF_FAILED(CountTables(ccx, plan, found));
  if (!WantsTable(ccx)) return {};
  return StoreCrossTables(ccx, plan.groupBy, LayoutOf(ccx, plan), {plan.weight, plan.statistics}, found.cells,
                          found.tables, found.stored);
}

// Writes all cells for each statistic in turn.
void WriteStatistics(ClientLink& client, const std::vector<SummaryStats>& cells,
                     const std::vector<std::int32_t>& codes) {
  for (const std::int32_t code : codes) {
    for (const SummaryStats& cell : cells) {
      if (client.IsBroken()) return;
      client.Write(StatisticOf(FinishCell(cell), code));
    }
  }
}

// The fields of a reply that describe the rows or the columns of a table.
struct SideFields {
  QJChar (&name)[36];
  std::int32_t &nameLength, &type, &valueWidth, &labelWidth, &count;
};

void Describe(const std::optional<Side>& side, const CrossTable& table, const TableSide& levels,
              SideFields fields) {
  if (!side) return;
  const auto& [column, format] = side->column;
  fields.nameLength = FillField(fields.name, column->name);
  fields.type = column->type == qjVar::kNumeric ? 1 : 2;
  fields.valueWidth = table.isTooLarge ? 0 : static_cast<std::int32_t>(column->length);
  fields.labelWidth = levels.ranks.empty() ? format.width : static_cast<std::int32_t>(levels.labelWidth);
  fields.count = static_cast<std::int32_t>(levels.ranks.size());
}

void WriteTable(RequestContext& ccx, const Plan& plan, std::int32_t margins, const CrossTable& table,
                const std::vector<AssociationRecord>& measures) {
  QJPLIM_CROSSTAB record{};
  Describe(plan.rows, table, table.rows,
           {record.rowName, record.rowNameLength, record.rowType, record.rowRawWidth, record.rowLabelWidth,
            record.rowCount});
  Describe(plan.columns, table, table.columns,
           {record.colName, record.colNameLength, record.colType, record.colRawWidth, record.colLabelWidth,
            record.colCount});
  record.groupKeyLength = static_cast<std::int32_t>(table.key.size());
  record.sparse = table.isSparse;
  record.cellCount = static_cast<std::int32_t>(table.cells.size());
  record.statCount = static_cast<std::int32_t>(plan.statistics.size());
  record.measureCount = static_cast<std::int32_t>(measures.size());

  ClientLink& client = ccx.client;
  client.Write(record);
  client.Write(std::as_bytes(std::span(plan.statistics)));
  WriteStatistics(client, table.cells, plan.statistics);
  client.Write(std::as_bytes(std::span(table.cellRows)));
  client.Write(std::as_bytes(std::span(table.cellColumns)));
  for (const TableSide* const side : {&table.rows, &table.columns}) {
    client.Write(std::as_bytes(std::span(side->lengths)));
    client.WriteBytes(side->values);
    client.WriteBytes(side->labels);
  }
  client.WriteBytes(table.key);
  if (margins & QJPLIM_CROSSTAB_PARMS::kOfRows) {
    WriteStatistics(client, MarginStatistics(table, Margin::Rows), plan.statistics);
  }
  if (margins & QJPLIM_CROSSTAB_PARMS::kOfColumns) {
    WriteStatistics(client, MarginStatistics(table, Margin::Columns), plan.statistics);
  }
  if (margins & QJPLIM_CROSSTAB_PARMS::kOfAll) {
    WriteStatistics(client, MarginStatistics(table, Margin::All), plan.statistics);
  }
  client.Write(std::as_bytes(std::span(measures)));
}

}  // namespace

Status CrossTab(RequestContext& ccx) {
  Parameters<CrossTabRequest> query(ccx);
  Plan plan;
  CrossTables found;
  Status status = Compute(ccx, query, plan, found);
  if (WantsTable(ccx)) {
    status = SendTempTableResult(ccx, status, found.stored);
    if (ccx.answered) return status;
  }
  status = SendStatus(ccx, status, found.tables);
  for (std::size_t i = 0; i < found.tables.size(); ++i) {
    WriteTable(ccx, plan, query.marginFlags, found.tables[i], found.associations[i]);
  }
  return status;
}

}  // namespace zolt
