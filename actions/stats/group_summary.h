// Statistics of numeric columns by group.
#pragma once

#include <vector>

#include "groups/scan_groups.h"
#include "numeric/statistics/summary_stats.h"
#include "results/groups/result_table.h"

namespace zolt {

struct GroupSummary {
  std::vector<ValueLocation> places;  // of the columns
  GroupBy groupBy;
  Groups<ColumnsPerGroup<SummaryStats>> groups;
  std::vector<GroupPlace> order;  // groups to be sent to the client
};

// `byText` sorts groups by formatted texts if the client names a key in its order.
Status SummarizeGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                       GroupSummary& summary);

// Makes a server table of the statistics. Each process stores the groups that it owns.
Status TabulateGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, GroupSummary& summary,
                      TemporaryTable& newTable);

// Adds the columns for statistics to a table. Without `column` they have general names, and the statistics of
// several columns are in separate rows. With it they belong to that column only.
void AddStatistics(std::span<const qjVar* const> columns, RowLayout& layout, TextView column = {});
void WriteStatistics(const qjVar& column, const SummaryStats& stats, RowWriter& row);

// SendGroupRecords writes the number of records and the records. SendGroups writes the names of the keys
// before them, if the client expects these.
void SendGroupRecords(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                      const GroupSummary& summary);
void SendGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, const GroupSummary& summary);

}  // namespace zolt
