#include "actions/stats/group_summary.h"

#include <algorithm>

#include "actions/stats/client_stats.h"
#include "groups/answer.h"

namespace zolt {
namespace {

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

}  // namespace

void AddStatistics(RowLayout& layout, TextView suffix) {
  for (const auto& [name, value] : kTableColumns) layout.AddNumVar(Text(name).append(suffix));
}

void WriteStatistics(const qjVar& column, const SummaryStats& stats, RowWriter& row) {
  const QJPLIM_VARINFO record = StatsForClient(column, stats);
  for (const auto& [name, value] : kTableColumns) row.Add(record.*value);
}

void FinishGroups(WorkerPool& pool, const std::vector<const qjVar*>& columns, const GroupSummary& summary,
                  std::span<const GroupPlace> groups, std::vector<QJPLIM_VARINFO>& records) {
  constexpr std::size_t kGroupsOfAJob = 512;
  records.resize(groups.size() * columns.size());
  const auto finish = [&](std::size_t job) {
    const std::size_t begin = job * kGroupsOfAJob, end = std::min(begin + kGroupsOfAJob, groups.size());
    for (std::size_t i = begin * columns.size(); i < end * columns.size(); ++i) {
      const std::size_t column = i % columns.size();
      records[i] = StatsForClient(*columns[column], summary.groups[groups[i / columns.size()]][column]);
    }
    return Status();
  };
  const std::size_t jobs = (groups.size() + kGroupsOfAJob - 1) / kGroupsOfAJob;
  if (RunJobs(pool, jobs, jobs, finish).Ok()) return;
  // An answer that has begun is finished whatever happens.
  for (std::size_t job = 0; job < jobs; ++job) (void)finish(job);
}

Status SummarizeGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                       GroupSummary& summary) {
  summary.places = PlacesOf(columns);
  RETURN_IF_FAILED(
      ScanGroups(ccx, summary.groupBy, ColumnsPerGroup<SummaryStats>(summary.places), summary.groups));
  const auto statistic = [&](GroupPlace group, std::size_t column, std::int32_t aggregator) {
    return StatisticOf(FinishSimpleStats(summary.groups[group][column]), aggregator);
  };
  return Agreed(ccx, [&] {
    summary.order = ChooseGroups(ccx, summary.groups.AllKeys(), summary.groupBy, columns, byText, statistic);
    return Status();
  });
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
    AddStatistics(layout, isWide ? TextView(columns[i]->name) : TextView());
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
  SendGroupRecords(ccx, columns, summary);
}

void SendGroupRecords(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                      const GroupSummary& summary) {
  ccx.client.Write(static_cast<std::int32_t>(summary.order.size() * columns.size()));
  // Some at a time, worked out by all workers.
  constexpr std::size_t kMostRecords = 1 << 14;
  const std::size_t step = std::max(kMostRecords / columns.size(), std::size_t{1});
  std::vector<QJPLIM_VARINFO> records;
  for (std::size_t first = 0; first < summary.order.size(); first += step) {
    const auto groups = std::span(summary.order).subspan(first, std::min(step, summary.order.size() - first));
    FinishGroups(ccx.Workers(), columns, summary, groups, records);
    for (std::size_t i = 0; i < records.size(); ++i) {
      const GroupPlace group = groups[i / columns.size()];
      const std::string key = KeyForClient(summary.groups.Keys(group), group.number);
      records[i].keyLength = static_cast<std::int32_t>(key.size());
      ccx.client.Write(records[i]);
      ccx.client.WriteBytes(key);
      if (ccx.header.flags2 & flag2::firstRecordOnly) return;
    }
  }
}

}  // namespace zolt
