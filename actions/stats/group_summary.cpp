#include "actions/stats/group_summary.h"

#include <algorithm>

#include "actions/stats/client_stats.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// What the client orders by: a statistic of a column, or a key.
std::vector<double> RankBy(TextView name, std::int32_t aggregator, bool byText,
                           const std::vector<const qjVar*>& columns, const GroupSummary& summary) {
  const auto column =
      std::ranges::find_if(columns, [&](const qjVar* var) { return IsSameName(var->name, name); });
  std::vector<double> values;
  if (column != columns.end()) {
    const auto place = static_cast<std::size_t>(column - columns.begin());
    for (const GroupPlace group : summary.order) {
      values.push_back(StatisticOf(FinishSimpleStats(summary.groups[group][place]), aggregator));
    }
    return values;
  }
  const auto& keys = summary.groupBy.columns;
  const auto key = std::ranges::find_if(
      keys, [&](const FormattedColumn& var) { return IsSameName(var.column->name, name); });
  const LevelOrder order{.byValue = !byText, .collator = summary.groupBy.collator.get()};
  const auto place = static_cast<std::size_t>(key - keys.begin());
  return RankGroups(summary.groups.AllKeys(), summary.order, place, order);
}

void OrderGroups(const RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                 GroupSummary& summary) {
  const OrderBy& wanted = ccx.body.orderBy;
  summary.order = OrderGroups(summary.groups, summary.groupBy.orders);
  std::vector<GroupRanking> rankings;
  for (std::size_t i = 0; i < wanted.names.size(); ++i) {
    rankings.push_back({RankBy(wanted.names[i], wanted.aggregators[i], byText, columns, summary),
                        wanted.directions[i] != 0});
  }
  const std::int32_t limit = ccx.header.resultLimit;
  const std::size_t most = limit > 0 ? static_cast<std::size_t>(limit) : summary.order.size();
  if (!rankings.empty()) return SortGroups(summary.order, rankings, most);
  summary.order.resize(std::min(most, summary.order.size()));
}

void SendGroupByVarNames(RequestContext& ccx, const GroupBy& groupBy) {
  Text names;
  for (const FormattedColumn& column : groupBy.columns) (names += column.column->name) += U'\0';
  ccx.client.Write(static_cast<std::int32_t>(groupBy.columns.size()));
  if (groupBy.columns.empty()) return;
  ccx.client.Write(static_cast<std::int32_t>(names.size()));
  ccx.client.WriteText(names);
}

constexpr struct {
  TextView name;
  double QJPLIM_VARINFO::*value;
} kTableColumns[] = {
    {U"_Min_", &QJPLIM_VARINFO::min},   {U"_Max_", &QJPLIM_VARINFO::max},
    {U"_N_", &QJPLIM_VARINFO::n},       {U"_NMiss_", &QJPLIM_VARINFO::nMiss},
    {U"_Mean_", &QJPLIM_VARINFO::mean}, {U"_Sum_", &QJPLIM_VARINFO::sum},
    {U"_Std_", &QJPLIM_VARINFO::std},   {U"_StdErr_", &QJPLIM_VARINFO::stdErr},
    {U"_Var_", &QJPLIM_VARINFO::var},   {U"_USS_", &QJPLIM_VARINFO::uss},
    {U"_CSS_", &QJPLIM_VARINFO::css},   {U"_CV_", &QJPLIM_VARINFO::cv},
    {U"_T_", &QJPLIM_VARINFO::t},       {U"_PRT_", &QJPLIM_VARINFO::prT},
};

void WriteStatistics(const qjVar& column, const SummaryStats& stats, RowWriter& row) {
  const QJPLIM_VARINFO record = StatsForClient(column, stats);
  for (const auto& [name, value] : kTableColumns) row.Add(record.*value);
}

}  // namespace

Status SummarizeGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                       GroupSummary& summary) {
  summary.places = PlacesOf(columns);
  RETURN_IF_FAILED(
      ScanGroups(ccx, summary.groupBy, ColumnsPerGroup<SummaryStats>(summary.places), summary.groups));
  return Agreed(ccx, [&] { return OrderGroups(ccx, columns, byText, summary), Status(); });
}

Status TabulateGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, GroupSummary& summary,
                      TemporaryTable& made) {
  summary.places = PlacesOf(columns);
  auto& groups = summary.groups;
  RETURN_IF_FAILED(ScanGroups(ccx, summary.groupBy, ColumnsPerGroup<SummaryStats>(summary.places), groups,
                              GroupsAt::TheirOwner));
  const bool isWide = ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kWideResult;
  RowLayout layout;
  AddKeyColumns(summary.groupBy, layout);
  const std::vector<std::string> names =
      isWide ? std::vector<std::string>() : AddNameColumn(ccx, columns, layout);
  for (std::size_t i = 0; i < (isWide ? columns.size() : 1); ++i) {
    const Text suffix = isWide ? columns[i]->name : Text();
    for (const auto& [name, value] : kTableColumns) layout.AddNumVar(Text(name) + suffix);
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    RowWriter* row = isWide ? &rows.Add() : nullptr;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (!isWide) row = &rows.Add().Add(names[i]);
      WriteStatistics(*columns[i], groups[group][i], *row);
    }
  };
  return MakeGroupTable(ccx, summary.groupBy, groups.AllKeys(), layout, write, made);
}

void SendGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, const GroupSummary& summary) {
  if (ccx.header.flags2 & flag2::groupBySpecification && ccx.header.Level() >= 2) {
    SendGroupByVarNames(ccx, summary.groupBy);
  }
  ccx.client.Write(static_cast<std::int32_t>(summary.order.size() * columns.size()));
  std::string key;
  for (const GroupPlace group : summary.order) {
    key.clear();
    for (std::size_t i = 0; i < summary.groupBy.keys.size(); ++i)
      (key += summary.groups.Text(group, i)) += '\0';
    for (std::size_t i = 0; i < columns.size(); ++i) {
      QJPLIM_VARINFO record = StatsForClient(*columns[i], summary.groups[group][i]);
      record.keyLength = static_cast<std::int32_t>(key.size());
      ccx.client.Write(record);
      ccx.client.WriteBytes(key);
      if (ccx.header.flags2 & flag2::firstRecordOnly) return;
    }
  }
}

}  // namespace zolt
