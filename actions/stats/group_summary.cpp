#include "actions/stats/group_summary.h"

#include <algorithm>

#include "actions/stats/client_stats.h"
#include "request/body.h"
#include "request/flags.h"
#include "results/groups/collect_groups.h"
#include "results/groups/group_replies.h"
#include "tables/columns/derived_format.h"

namespace zolt {
namespace {

constexpr struct {
  TextView name;
  double QJPLIM_VARINFO::*value;
  ValueRelation valueRelation = ValueRelation::None;
} kTableColumns[] = {
    {U"_Min_", &QJPLIM_VARINFO::min, ValueRelation::Value},
    {U"_Max_", &QJPLIM_VARINFO::max, ValueRelation::Value},
    {U"_N_", &QJPLIM_VARINFO::n},
    {U"_NMiss_", &QJPLIM_VARINFO::nMiss},
    {U"_Mean_", &QJPLIM_VARINFO::mean, ValueRelation::Between},
    {U"_Sum_", &QJPLIM_VARINFO::sum},
    {U"_Std_", &QJPLIM_VARINFO::std},
    {U"_StdErr_", &QJPLIM_VARINFO::stdErr},
    {U"_Var_", &QJPLIM_VARINFO::var},
    {U"_USS_", &QJPLIM_VARINFO::uss},
    {U"_CSS_", &QJPLIM_VARINFO::css},
    {U"_CV_", &QJPLIM_VARINFO::cv},
    {U"_T_", &QJPLIM_VARINFO::t},
    {U"_PRT_", &QJPLIM_VARINFO::prT},
};

}  // namespace

void AddStatistics(std::span<const qjVar* const> columns, RowLayout& layout, TextView column) {
  for (const auto& [name, value, valueRelation] : kTableColumns) {
    layout.AddVar(DerivedNumberColumn(columns, valueRelation),
                  column.empty() ? ColumnName(name) : ColumnName(Text(name), column, {}));
  }
}

void WriteStatistics(const qjVar& column, const SummaryStats& stats, RowWriter& row) {
  const QJPLIM_VARINFO record = StatsForClient(column, stats);
  for (const auto& [name, value, valueRelation] : kTableColumns) row.Add(record.*value);
}

// Returns a record for each group and column, each followed by the group's key.
std::vector<std::byte> RecordsOf(const std::vector<const qjVar*>& columns, const GroupSummary& summary,
                                 std::span<const GroupPlace> groups) {
  // Prefetches statistics and keys of several groups at once, because address translation would delay each
  // one separately.
  constexpr std::size_t kTogether = 64;
  std::vector<std::byte> bytes;
  bytes.reserve(groups.size() * columns.size() * (sizeof(QJPLIM_VARINFO) + 32));
  for (std::size_t i = 0; i < groups.size(); ++i) {
    for (std::size_t k = i; i % kTogether == 0 && k < std::min(i + kTogether, groups.size()); ++k) {
      __builtin_prefetch(summary.groups[groups[k]].data());
      summary.groups.Keys(groups[k]).Prefetch(groups[k].number);
    }
    const std::string key = KeyForClient(summary.groups.Keys(groups[i]), groups[i].number);
    for (std::size_t column = 0; column < columns.size(); ++column) {
      QJPLIM_VARINFO record = StatsForClient(*columns[column], summary.groups[groups[i]][column]);
      record.keyLength = static_cast<std::int32_t>(key.size());
      Append(bytes, record);
      Append(bytes, std::string_view(key));
    }
  }
  return bytes;
}

Status SummarizeGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, bool byText,
                       GroupSummary& summary) {
  summary.places = PlacesOf(columns);
  summary.groupBy.maySort = true;
  summary.groupBy.DropTrailingBlanks();
  const GroupsAt place = ccx.header.resultLimit > 0 ? GroupsAt::Owners : GroupsAt::General;
  RETURN_IF_FAILED(
      ScanGroups(ccx, summary.groupBy, ColumnsPerGroup<SummaryStats>(summary.places), summary.groups, place));
  const auto statistic = [&](GroupPlace group, std::size_t column, std::int32_t aggregator) {
    return StatisticOf(FinishSimpleStats(summary.groups[group][column]), aggregator);
  };
  const auto choose = [&] {
    return ChooseGroups(ccx, summary.groups.AllKeys(), summary.groupBy, columns, {byText}, statistic);
  };
  if (place == GroupsAt::General) return AtGeneral(ccx, [&] { return summary.order = choose(), Status(); });
  return CollectSelectedGroups(ccx, summary.groupBy, summary.groups, choose, summary.order);
}

Status TabulateGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, GroupSummary& summary,
                      TemporaryTable& newTable) {
  summary.places = PlacesOf(columns);
  summary.groupBy.maySort = true;
  summary.groupBy.DropTrailingBlanks();
  auto& groups = summary.groups;
  RETURN_IF_FAILED(ScanGroups(ccx, summary.groupBy, ColumnsPerGroup<SummaryStats>(summary.places), groups,
                              GroupsAt::Owners));
  const bool isWide = ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kWideResult;
  RowLayout layout;
  AddKeyColumns(summary.groupBy, layout);
  const std::vector<std::string> names =
      isWide ? std::vector<std::string>() : AddNameColumn(ccx, columns, layout);
  if (!isWide) AddStatistics(columns, layout);
  for (std::size_t i = 0; isWide && i < columns.size(); ++i) {
    AddStatistics({&columns[i], 1}, layout, columns[i]->name);
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    __builtin_prefetch(groups[rows.soon].data());
    RowWriter* row = isWide ? &rows.Add() : nullptr;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (!isWide) row = &rows.Add().Add(names[i]);
      WriteStatistics(*columns[i], groups[group][i], *row);
    }
  };
  const KeyValues values = KnowAllValues(summary.groupBy) ? KeyValues::KnownOfText : KeyValues::OfText;
  return MakeGroupTable(ccx, summary.groupBy, groups.KeysForTable(), layout, write, newTable, values);
}

void SendGroups(RequestContext& ccx, const std::vector<const qjVar*>& columns, const GroupSummary& summary) {
  AnnounceKeys(ccx, summary.groupBy);
  SendGroupRecords(ccx, columns, summary);
}

void SendGroupRecords(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                      const GroupSummary& summary) {
  ccx.client.Write(static_cast<std::int32_t>(summary.order.size() * columns.size()));
  if (ccx.header.flags2 & flag2::firstRecordOnly) {
    const auto first = std::span(summary.order).first(std::min<std::size_t>(summary.order.size(), 1));
    const std::vector<std::byte> records = RecordsOf(columns, summary, first);
    return ccx.client.Write(std::span(records).first(records.size() / columns.size()));
  }
  SendRecords(ccx, summary.groupBy, summary.order.size(), columns.size(),
              [&](std::size_t begin, std::size_t end) {
                return RecordsOf(columns, summary, std::span(summary.order).subspan(begin, end - begin));
              });
}

}  // namespace zolt
