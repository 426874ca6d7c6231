// Tables of two columns, or of one: how many rows have each pair of their levels, and statistics of a third
// column over these rows.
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

// The numeric column of that name, whose statistics cells are to have; none for an empty name. Failures are
// journaled.
Status FindWeight(RequestContext& ccx, TextView name, const qjVar*& weight);

// What each cell has: statistics of a column over the rows that have a value there, or just their number.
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
    weight ? AskForRoom(stats, cells) : AskForRoom(counts, cells);
    weight ? stats.resize(cells) : counts.resize(cells);
  }
  void Add(const SelectedRows& rows, const std::uint32_t* cells);
  bool CountsRows() const { return !weight; }
  void AddRows(std::uint32_t cell, double count) { counts[cell] += count; }
  void Merge(std::uint32_t mine, const CrossTabCells& other, std::uint32_t theirs) {
    weight ? stats[mine].Merge(other.stats[theirs]) : static_cast<void>(counts[mine] += other.counts[theirs]);
  }
  void Save(std::uint32_t cell, std::vector<std::byte>& bytes) const {
    weight ? parts::Save(stats[cell], bytes) : Append(bytes, counts[cell]);
  }
  Status Merge(std::uint32_t cell, std::span<const std::byte>& bytes);
  SummaryStats operator[](std::uint32_t cell) const {
    if (weight) return stats[cell];
    SummaryStats rows;
    rows.n = counts[cell];
    return rows;
  }

 private:
  std::optional<ValuePlace> weight;
  std::vector<SummaryStats> stats;
  std::vector<double> counts;  // of rows, instead of the statistics
};

// The rows or the columns of a table, in their order.
struct TableSide {
  std::vector<double> places;  // of their levels among all, ascending
  std::string values;          // one after the other, like the labels
  std::string labels;
  std::size_t labelWidth = 0;
};

struct CrossTable {
  struct Place {
    std::size_t row, column;
  };
  Place PlaceOf(std::size_t cell) const;

  GroupPlace firstCell{};   // one of those that have rows
  TableSide rows, columns;  // one of them is empty where there is one column only
  bool isSparse = false;
  bool isTooLarge = false;                          // clients can't count its cells, so it has none
  std::vector<SummaryStats> cells;                  // row by row
  std::vector<std::int32_t> cellRows, cellColumns;  // of a sparse table, which has no empty cells
  std::string key;                                  // texts of the group, each ended by a NUL
};

enum class TableLevels {
  OfGroup,    // a table has the levels that its group has
  OfRequest,  // every table has those of all groups
};

// Divides the cells, whose keys are those of their group and then one or two sides, into a table for each
// group. Without group-by columns there is one table, whatever is in it.
struct CrossTabLayout {
  std::size_t groupColumns;
  bool hasRows, hasColumns;
  bool isSparse;
  TableLevels levels;
};
Status MakeCrossTables(const GroupBy& groupBy, const Groups<CrossTabCells>& found,
                       const CrossTabLayout& layout, const MemoryLimit& limit,
                       std::vector<CrossTable>& tables);

struct CellStatistics {
  const qjVar* weight;  // of which column; null: the number of rows alone
  std::span<const std::int32_t> codes;
};

// Makes a table of the server with a row for each cell. Collective; only the process that talks to the client
// needs to know the tables.
Status KeepCrossTables(RequestContext& ccx, const GroupBy& groupBy, const CrossTabLayout& layout,
                       const CellStatistics& statistics, const Groups<CrossTabCells>& found,
                       const std::vector<CrossTable>& tables, TemporaryTable& made);

// Of values whose squares pass the range of numbers a cell still has what takes no squares.
SimpleStats FinishCell(const SummaryStats& cell);

enum class Margin { Rows, Columns, All };
std::vector<SummaryStats> AddUp(const CrossTable& table, Margin margin);

CountTable CountsOf(const CrossTable& table);

}  // namespace zolt
