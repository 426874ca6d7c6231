// Server tables of cross tables, with a row for each cell.
#include "actions/stats/client_stats.h"
#include "actions/stats/cross_tables.h"
#include "engines/aggregates/aggregators.h"
#include "engines/new_tables/written_table.h"
#include "request/flags_of.h"
#include "results/groups/result_table.h"

namespace zolt {
namespace {

constexpr struct {
  std::int32_t code;
  TextView name;
} kStatistics[] = {
    {statistic::n, U"_N_"},        {statistic::sum, U"_Sum_"},       {statistic::mean, U"_Mean_"},
    {statistic::stdDev, U"_Std_"}, {statistic::stdErr, U"_StdErr_"}, {statistic::var, U"_Var_"},
    {statistic::uss, U"_USS_"},    {statistic::css, U"_CSS_"},       {statistic::t, U"_T_"},
    {statistic::prT, U"_PRT_"},    {statistic::min, U"_Min_"},       {statistic::max, U"_Max_"},
    {statistic::cv, U"_CV_"},
};

// Returns the first `count` keys, which distinguish the tables.
GroupBy KeysOfTables(const GroupBy& groupBy, std::size_t count) {
  const auto end = static_cast<std::ptrdiff_t>(count);
  GroupBy keys;
  keys.columns.assign(groupBy.columns.begin(), groupBy.columns.begin() + end);
  keys.keys.assign(groupBy.keys.begin(), groupBy.keys.begin() + end);
  return keys;
}

RowLayout LayOutCells(const GroupBy& groupBy, const GroupBy& keys, const CrossTabLayout& tables,
                      const CellStatistics& statistics) {
  RowLayout layout;
  AddKeyColumns(keys, layout);
  if (tables.hasRows) layout.AddNumVar(U"_RowId_");
  if (tables.hasColumns) layout.AddNumVar(U"_ColId_");
  NameSet names;
  for (const FormattedColumn& column : groupBy.columns) names.insert(column.column->name);
  for (std::size_t side = keys.keys.size(); side < groupBy.keys.size(); ++side) {
    AddKeyColumn(groupBy.columns[side], Levels(groupBy.keys[side]).Width(), names, layout);
  }
  for (const auto& [code, name] : kStatistics) {
    if (std::ranges::count(statistics.codes, code) == 0) continue;
    layout.AddVar(DerivedNumberColumn(statistics.weight, ValueRelationOf(code)), name);
  }
  return layout;
}

void AddLevel(const TableSide& side, std::size_t place, bool isText, RowWriter& row) {
  const std::size_t width = side.values.size() / side.ranks.size();
  const std::string_view value = std::string_view(side.values).substr(place * width, width);
  if (isText) {
    row.Add(value);
  } else {
    double number;
    std::memcpy(&number, value.data(), sizeof number);
    row.Add(number);
  }
  row.Add(std::string_view(side.labels).substr(place * side.labelWidth, side.labelWidth));
}

void AddCell(const GroupBy& groupBy, const CrossTabLayout& layout, const CrossTable& table, std::size_t cell,
             RowWriter& row) {
  const auto [atRow, atColumn] = table.PlaceOf(cell);
  if (layout.hasRows) row.Add(static_cast<double>(atRow + 1));
  if (layout.hasColumns) row.Add(static_cast<double>(atColumn + 1));
  const KeyColumn* side = &groupBy.keys[layout.groupColumns];
  if (layout.hasRows) AddLevel(table.rows, atRow, (side++)->place.isText, row);
  if (layout.hasColumns) AddLevel(table.columns, atColumn, side->place.isText, row);
}

}  // namespace

Status StoreCrossTables(RequestContext& ccx, const GroupBy& groupBy, const CrossTabLayout& layout,
                        const CellStatistics& statistics, const Groups<CrossTabCells>& found,
                        const std::vector<CrossTable>& tables, TemporaryTable& newTable) {
  constexpr std::size_t kCellsAtOnce = 4096;
  const GroupBy keys = KeysOfTables(groupBy, layout.groupColumns);
  const RowLayout columns = LayOutCells(groupBy, keys, layout, statistics);
  const auto write = [&](RowDistributor& distributor) -> Status {
    RowWriter rows(columns);
    for (const CrossTable& table : tables) {
      for (std::size_t cell = 0; cell < table.cells.size(); ++cell) {
        for (std::size_t i = 0; i < keys.keys.size(); ++i) {
          AddKey(keys, found.Keys(table.firstCell), table.firstCell.number, i, rows);
        }
        AddCell(groupBy, layout, table, cell, rows);
        const SimpleStats stats = FinishCell(table.cells[cell]);
        for (const std::int32_t code : statistics.codes) rows.Add(StatisticOf(stats, code));
        const std::size_t written = cell + 1;
        if (written % kCellsAtOnce == 0 || written == table.cells.size()) {
          RETURN_IF_FAILED(distributor.Add(rows.Take()));
        }
      }
    }
    return {};
  };
  Text partitionBy;
  if (!(Flags2(ccx) & flag2::withoutPartitions)) {
    for (std::size_t i = 0; i < keys.keys.size(); ++i) {
      (partitionBy += (*columns.Columns())[2 * i].name) += U'\0';
    }
  }
  return MakeDistributedTable(ccx, columns, partitionBy, write, newTable);
}

}  // namespace zolt
