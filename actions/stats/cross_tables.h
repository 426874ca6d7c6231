// Cross tables of one or two columns: the number of rows for each combination of levels, and statistics of a
// weight column.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/scan_groups.h"
#include "numeric/statistics/association.h"
#include "numeric/statistics/summary_stats.h"
#include "request/temporary.h"

namespace zolt {

// Finds the numeric column whose statistics the cells contain, or null for an empty name. Fails with a
// message in the journal.
Status FindWeight(RequestContext& ccx, TextView name, const qjVar*& weight);

// Aggregate states of the cells: statistics of the weight column over its nonmissing values, or just the
// number of rows.
class CrossTabCells {
 public:
  explicit CrossTabCells(const qjVar* weightColumn) {
    if (weightColumn) weight = PlaceOf(*weightColumn);
  }

  std::size_t BytesPerGroup() const { return weight ? sizeof(SummaryStats) : sizeof(double); }
  CrossTabCells Fresh() const {
    CrossTabCells fresh(nullptr);
    fresh.weight = weight;
    return fresh;
  }
  void Grow(std::size_t cells) {
    weight ? CheckCapacity(stats, cells) : CheckCapacity(counts, cells);
    weight ? stats.resize(cells) : counts.resize(cells);
  }
  void Add(const SelectedRows& rows, const std::uint32_t* cells);
  bool CountsRows() const { return !weight; }
  void AddRows(std::uint32_t cell, double count) { counts[cell] += count; }
  void Merge(std::uint32_t mine, const CrossTabCells& other, std::uint32_t theirs) {
    weight ? stats[mine].Merge(other.stats[theirs]) : static_cast<void>(counts[mine] += other.counts[theirs]);
  }
  void Save(std::uint32_t cell, std::vector<std::byte>& bytes) const {
    weight ? states::Save(stats[cell], bytes) : Append(bytes, counts[cell]);
  }
  Status Merge(std::uint32_t cell, std::span<const std::byte>& bytes);
  SummaryStats operator[](std::uint32_t cell) const {
    if (weight) return stats[cell];
    SummaryStats rows;
    rows.n = counts[cell];
    return rows;
  }

 private:
  std::optional<ValueLocation> weight;
  std::vector<SummaryStats> stats;
  std::vector<double> counts;  // of rows, if there is no weight
};

// The levels of the rows or the columns of a table, in their order.
struct TableSide {
  std::vector<double> ranks;  // ranks among all levels, ascending
  std::string values;         // concatenated, like the labels
  std::string labels;
  std::size_t labelWidth = 0;
  std::vector<std::int32_t> lengths{};  // of the values if they aren't padded; then there are no labels
};

// The cross table of one group.
struct CrossTable {
  struct Place {
    std::size_t row, column;
  };
  Place PlaceOf(std::size_t cell) const;

  GroupPlace firstCell{};   // one of those that have rows
  TableSide rows, columns;  // one of them is empty in tables of a single column
  bool isSparse = false;
  bool isTooLarge = false;                          // more cells than clients can count, so none are returned
  std::vector<SummaryStats> cells;                  // row by row
  std::vector<std::int32_t> cellRows, cellColumns;  // only in sparse tables, which omit empty cells
  std::string key;                                  // texts of the group, each followed by a NUL
};

// Which levels the rows and columns of a cross table have.
enum class TableLevels {
  OfGroup,    // each table has only the levels of its group
  OfRequest,  // each table has the levels of all groups
};

// Makes a cross table for each group. The keys of a cell are those of its group, followed by one or two
// levels. Without group-by columns there is always one table, even if it is empty.
struct CrossTabLayout {
  std::size_t groupColumns;
  bool hasRows, hasColumns;
  bool isSparse;
  TableLevels levels;
};
Status MakeCrossTables(const GroupBy& groupBy, const Groups<CrossTabCells>& found,
                       const CrossTabLayout& layout, const MemoryLimit& limit,
                       std::vector<CrossTable>& tables);

// Statistics that are requested for each cell.
struct CellStatistics {
  const qjVar* weight;  // null: only the number of rows
  std::span<const std::int32_t> codes;
};

// Makes a server table with a row for each cell. Collective; only the process that talks to the client needs
// `tables`.
Status StoreCrossTables(RequestContext& ccx, const GroupBy& groupBy, const CrossTabLayout& layout,
                        const CellStatistics& statistics, const Groups<CrossTabCells>& found,
                        const std::vector<CrossTable>& tables, TemporaryTable& newTable);

// Returns the statistics of a cell. If its squares overflow, those that don't need them are still valid.
SimpleStats FinishCell(const SummaryStats& cell);

// Returns the statistics of each row, of each column, or of the whole table.
enum class Margin { Rows, Columns, All };
std::vector<SummaryStats> MarginStatistics(const CrossTable& table, Margin margin);

CountTable CountsOf(const CrossTable& table);

}  // namespace zolt
