// Statistics of numeric columns for each group of the rows.
#pragma once

#include <vector>

#include "groups/result_table.h"
#include "groups/scan_groups.h"
#include "numeric/statistics/summary_stats.h"

namespace zolt {

struct GroupSummary {
  std::vector<ValuePlace> places;  // of the columns
  GroupBy groupBy;
  Groups<ColumnsPerGroup<SummaryStats>> groups;
  std::vector<GroupPlace> order;  // of those that the client gets
};

// `byText` orders groups by the formatted texts of their keys where the client names a key.
Status SummarizeGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                       GroupSummary& summary);

// The same as a table. Each process keeps the groups that it owns.
Status TabulateGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, GroupSummary& summary,
                      TemporaryTable& made);

// The columns of such a table, for statistics of some columns one below the other, and what stands there.
// With the name of a column they are its own.
void AddStatistics(std::span<const qjVar* const> columns, RowLayout& layout, TextView column = {});
void WriteStatistics(const qjVar& column, const SummaryStats& stats, RowWriter& row);

// The records of the groups behind their number; SendGroups tells the names of the keys before if the client
// expects them.
void SendGroupRecords(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                      const GroupSummary& summary);
void SendGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, const GroupSummary& summary);

}  // namespace zolt
