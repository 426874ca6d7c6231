#include "actions/stats/cross_tables.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "runtime/util/grow.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::int64_t kMostCells = std::numeric_limits<std::int32_t>::max();

// A nonempty cell.
struct Cell {
  GroupPlace group;
  double row = 0, column = 0;  // ranks of its levels
};

std::int64_t Count(const TableSide& side) {
  return std::max<std::int64_t>(static_cast<std::int64_t>(side.ranks.size()), 1);
}

std::size_t PositionOf(const TableSide& side, double place) {
  return static_cast<std::size_t>(std::ranges::lower_bound(side.ranks, place) - side.ranks.begin());
}

// Divides the cells of all groups into tables, one for each group.
class TableMaker {
 public:
  TableMaker(const GroupBy& itsGroupBy, const Groups<CrossTabCells>& itsCells,
             const CrossTabLayout& itsLayout)
      : groupBy(itsGroupBy), found(itsCells), layout(itsLayout) {
    std::vector<GroupPlace> order = OrderGroups(found, groupBy.orders);
    std::erase_if(order, [&](GroupPlace cell) { return found[cell].n == 0; });  // without a nonmissing weight
    cells.resize(order.size());
    for (std::size_t i = 0; i < order.size(); ++i) cells[i].group = order[i];
    std::size_t key = layout.groupColumns;
    if (layout.hasRows) Place(order, key++, &Cell::row);
    if (layout.hasColumns) Place(order, key, &Cell::column);
    for (std::size_t i = 0; i < layout.groupColumns; ++i) {
      groupRanks.push_back(RankGroups(found.AllKeys(), order, i, groupBy.orders[i]));
    }
  }

  Status Make(const MemoryLimit& limit, std::vector<CrossTable>& tables) const {
    for (std::size_t begin = 0, end; begin < cells.size(); begin = end) {
      end = begin + 1;
      while (end < cells.size() && IsSameGroup(begin, end)) ++end;
      RETURN_IF_FAILED(MakeTable(std::span(cells).subspan(begin, end - begin), limit, tables.emplace_back()));
    }
    if (tables.empty() && layout.groupColumns == 0) tables.emplace_back().isSparse = layout.isSparse;
    return {};
  }

 private:
  void Place(const std::vector<GroupPlace>& order, std::size_t key, double Cell::*place) {
    const std::vector<double> ranks = RankGroups(found.AllKeys(), order, key, groupBy.orders[key]);
    for (std::size_t i = 0; i < cells.size(); ++i) cells[i].*place = ranks[i];
  }

  bool IsSameGroup(std::size_t a, std::size_t b) const {
    return std::ranges::all_of(groupRanks, [=](const auto& ranks) { return ranks[a] == ranks[b]; });
  }

  TableSide MakeSide(std::span<const Cell> some, std::size_t key, double Cell::*place) const {
    std::vector<const Cell*> levels;
    CheckCapacity(levels, some.size());
    for (const Cell& cell : some) levels.push_back(&cell);
    const auto rankOf = [=](const Cell* cell) { return cell->*place; };
    std::ranges::sort(levels, {}, rankOf);
    const auto isSame = [=](const Cell* a, const Cell* b) { return rankOf(a) == rankOf(b); };
    levels.erase(std::unique(levels.begin(), levels.end(), isSame), levels.end());

    TableSide side;
    const std::optional<LabelledBins>& bins = groupBy.keys[key].bins;
    for (const Cell* const cell : levels) {
      const GroupKeys& keys = found.Keys(cell->group);
      const std::uint32_t level = keys.Level(cell->group.number, key);
      const std::string_view label = keys.Column(key).Text(level);
      side.ranks.push_back(rankOf(cell));
      if (groupBy.keys[key].KeepsLengths()) {
        side.values += label;
        side.lengths.push_back(static_cast<std::int32_t>(label.size()));
        continue;
      }
      side.labels += label;
      side.labelWidth = label.size();
      if (bins && !IsMissing(keys.Column(key).Number(level))) {
        const auto bin = static_cast<std::int64_t>(keys.Column(key).Number(level));
        const double middle = bins->Anchor(bin);
        side.values.append(reinterpret_cast<const char*>(&middle), sizeof middle);
      } else {
        side.values += keys.Column(key).Raw(level);
      }
    }
    return side;
  }

  Status MakeTable(std::span<const Cell> own, const MemoryLimit& limit, CrossTable& table) const {
    const std::span<const Cell> known = layout.levels == TableLevels::OfRequest ? std::span(cells) : own;
    if (layout.hasRows) table.rows = MakeSide(known, layout.groupColumns, &Cell::row);
    if (layout.hasColumns) {
      table.columns = MakeSide(known, layout.groupColumns + layout.hasRows, &Cell::column);
    }
    table.firstCell = own.front().group;
    for (std::size_t i = 0; i < layout.groupColumns; ++i) {
      (table.key += found.Text(table.firstCell, i)) += '\0';
    }

    table.isSparse = layout.isSparse;
    const std::int64_t count =
        table.isSparse ? static_cast<std::int64_t>(own.size()) : Count(table.rows) * Count(table.columns);
    if (count > kMostCells) {
      table.isTooLarge = true;
      table.rows = table.columns = {};
      return {};
    }
    RETURN_IF_FAILED(limit.CheckTemporaryMemory(static_cast<double>(count) * sizeof(SummaryStats)));
    GrowTo(table.cells, static_cast<std::size_t>(count));
    Effort effort;
    for (std::size_t i = 0; i < own.size(); ++i) {
      effort.Spend(50);
      const std::size_t row = PositionOf(table.rows, own[i].row);
      const std::size_t column = PositionOf(table.columns, own[i].column);
      const std::size_t cell =
          table.isSparse ? i : row * static_cast<std::size_t>(Count(table.columns)) + column;
      table.cells[cell] = found[own[i].group];
      if (!table.isSparse) continue;
      table.cellRows.push_back(static_cast<std::int32_t>(row));
      table.cellColumns.push_back(static_cast<std::int32_t>(column));
    }
    return {};
  }

  const GroupBy& groupBy;
  const Groups<CrossTabCells>& found;
  const CrossTabLayout& layout;
  std::vector<Cell> cells;                      // sorted by group, then by row
  std::vector<std::vector<double>> groupRanks;  // for each group-by column, the ranks of the cells' levels
};

}  // namespace

Status FindWeight(RequestContext& ccx, TextView name, const qjVar*& weight) {
  weight = nullptr;
  if (name.empty()) return {};
  RETURN_IF_FAILED(FindColumn(ccx, name, weight));
  if (weight->type == qjVar::kNumeric) return {};
  return ccx.journal->Report(ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, {name, TextView(ccx.visible.table->wideName)});
}

void CrossTabCells::Add(const SelectedRows& rows, const std::uint32_t* cells) {
  if (!weight) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (cells[i] != kNoGroup) ++counts[cells[i]];
    }
    return;
  }
  double values[SelectedRows::kMost];
  rows.Gather(*weight, values);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (cells[i] != kNoGroup && !IsMissing(values[i])) stats[cells[i]].Add(values[i]);
  }
}

Status CrossTabCells::Merge(std::uint32_t cell, std::span<const std::byte>& bytes) {
  if (weight) return states::Merge(bytes, stats[cell]);
  double rows;
  if (!TakeValue(bytes, rows)) return ZOLT_E_INVALID_OPTION;
  counts[cell] += rows;
  return {};
}

Status MakeCrossTables(const GroupBy& groupBy, const Groups<CrossTabCells>& found,
                       const CrossTabLayout& layout, const MemoryLimit& limit,
                       std::vector<CrossTable>& tables) {
  return TableMaker(groupBy, found, layout).Make(limit, tables);
}

CrossTable::Place CrossTable::PlaceOf(std::size_t cell) const {
  if (isSparse) {
    return {static_cast<std::size_t>(cellRows[cell]), static_cast<std::size_t>(cellColumns[cell])};
  }
  const std::size_t width = std::max(columns.ranks.size(), std::size_t{1});
  return {cell / width, cell % width};
}

SimpleStats FinishCell(const SummaryStats& cell) {
  SimpleStats finished = FinishSimpleStats(cell);
  if (cell.n == 0 || !IsMissing(finished.min) || !std::isfinite(cell.sum)) return finished;
  finished.min = cell.min;
  finished.max = cell.max;
  finished.sum = cell.sum;
  finished.mean = cell.sum / cell.n;
  return finished;
}

std::vector<SummaryStats> MarginStatistics(const CrossTable& table, Margin margin) {
  std::vector<SummaryStats> sums(margin == Margin::Rows      ? table.rows.ranks.size()
                                 : margin == Margin::Columns ? table.columns.ranks.size()
                                                             : 1);
  for (std::size_t i = 0; i < table.cells.size(); ++i) {
    const auto [row, column] = table.PlaceOf(i);
    const std::size_t place = margin == Margin::Rows ? row : margin == Margin::Columns ? column : 0;
    if (place < sums.size()) sums[place].Merge(table.cells[i]);
  }
  return sums;
}

CountTable CountsOf(const CrossTable& table) {
  const auto sizeOf = [](const TableSide& side) { return std::max<std::size_t>(side.ranks.size(), 1); };
  CountTable counts(sizeOf(table.rows), sizeOf(table.columns));  // tables of one column have one side
  Effort effort;
  for (std::size_t i = 0; i < table.cells.size(); ++i) {
    effort.Spend(1);
    const auto [row, column] = table.PlaceOf(i);
    counts.Add(row, column, table.cells[i].n);
  }
  return counts;
}

}  // namespace zolt
