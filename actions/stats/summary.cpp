// Statistics of numeric columns over the selected rows.
#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "actions/stats/client_stats.h"
#include "actions/stats/group_summary.h"
#include "groups/group_selection.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "results/groups/group_replies.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct SummaryQuery : QJPLIM_SUMMARY_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> from, to;  // bounds of the bins for the first columns

  bool WantsBins() const { return summaryFlags & kTwelveBins; }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SUMMARY_PARMS>(*this);
    list.Item("SummaryFlags=", summaryFlags);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Elements("Min12bin=", from, min12binCount);
    list.Elements("Max12bin=", to, max12binCount);
  }
};

struct Results {
  std::vector<SummaryStats> stats;  // for each column
  std::vector<TwelveBins> bins;
  std::optional<GroupSummary> groups;  // replaces the other results
  TemporaryTable table;                // if the client wants a server table
};

// Rejects bins for groups.
Status CheckGroups(const RequestContext& ccx, bool wantsBins) {
  if (!wantsBins) return {};
  return WantsTable(ccx) ? ZOLT_E_NO_RESULT_TO_TABLE : ZOLT_E_TWELVE_BINS_BY_GROUP;
}

// The order is used only for groups, but it is always checked.
Status CheckOrder(RequestContext& ccx, const SummaryQuery& query, const Results& results) {
  for (const std::int32_t aggregator : ccx.body.orderBy.aggregators) {
    const auto bits = static_cast<std::uint32_t>(aggregator);  // 0: number of values
    if (std::popcount(bits) > 1 || bits & ~query.kAggregators) return ZOLT_E_UNKNOWN_STATISTIC;
  }
  const std::vector<FormattedColumn> none;
  return CheckOrderBySpec(ccx, query.columns, results.groups ? results.groups->groupBy.columns : none);
}

// Returns bins over the range of the values, or between the client's bounds.
TwelveBins ChooseBins(const SummaryQuery& query, std::size_t column, const SummaryStats& stats) {
  if (stats.n == 0) return {};
  const auto end = [column](const std::vector<double>& chosen, double found) {
    return column < chosen.size() && !IsMissing(chosen[column]) ? chosen[column] : found;
  };
  const double from = end(query.from, stats.min), to = end(query.to, stats.max);
  return TwelveBins::Between(std::min(from, to), std::max(from, to));
}

Status Compute(RequestContext& ccx, Parameters<SummaryQuery>& query, Results& results) {
  RETURN_IF_FAILED(query.Read());
  const bool namesEnds = !query.from.empty() || !query.to.empty();
  if (namesEnds && ccx.header.groupLength == 0) query.summaryFlags |= query.kTwelveBins;
  if (IsByGroup(ccx)) {
    RETURN_IF_FAILED(CheckGroups(ccx, query.WantsBins()));
    RETURN_IF_FAILED(SetupGroupBy(ccx, results.groups.emplace().groupBy));
  }
  RETURN_IF_FAILED(CheckOrder(ccx, query, results));
  if (WantsTable(ccx)) return TabulateGroups(ccx, query.columns, *results.groups, results.table);
  if (results.groups) {
    const bool byText = query.summaryFlags & query.kOrderByText;
    return SummarizeGroups(ccx, query.columns, byText, *results.groups);
  }
  const std::vector<ValueLocation> places = PlacesOf(query.columns);
  ColumnWise<SummaryStats> stats{places, std::vector<SummaryStats>(places.size())};
  RETURN_IF_FAILED(ScanRows(ccx, stats));

  if (query.WantsBins()) {
    ColumnWise<TwelveBins> bins{places, {}};
    for (std::size_t i = 0; i < places.size(); ++i) {
      bins.results.push_back(ChooseBins(query, i, stats.results[i]));
    }
    RETURN_IF_FAILED(ScanRows(ccx, bins));
    results.bins = std::move(bins.results);
  }
  results.stats = std::move(stats.results);
  return {};
}

}  // namespace

Status Summary(RequestContext& ccx) {
  Parameters<SummaryQuery> query(ccx);
  Results results;
  Status status = Compute(ccx, query, results);
  if (ReplyWithTable(ccx, status, results.table)) return status;
  if (status.Ok() && results.groups) return SendGroups(ccx, query.columns, *results.groups), status;
  // Clients that expect groups but name no columns for them get none, instead of statistics of all rows.
  if (status.Ok() && AnnounceKeys(ccx, {})) results.stats.clear();
  ccx.client.Write(static_cast<std::int32_t>(results.stats.size()));
  for (std::size_t i = 0; i < results.stats.size(); ++i) {
    const qjVar& column = *query.columns[i];
    if (query.WantsBins()) {
      ccx.client.Write(BinsForClient(column, results.stats[i], results.bins[i]));
    } else {
      ccx.client.Write(StatsForClient(column, results.stats[i]));
    }
    if (ccx.header.flags2 & flag2::firstRecordOnly) break;
  }
  return status;
}

}  // namespace zolt
