// Statistics of numeric columns over the rows that a request sees.
#include <algorithm>
#include <bit>
#include <utility>

#include "actions/stats/actions.h"
#include "actions/stats/client_stats.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct Question : QJPLIM_SUMMARY_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> from, to;  // where the bins of the first columns are to begin and end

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
  std::vector<SummaryStats> stats;  // one a column; a tree of groups will stand beside them
  std::vector<TwelveBins> bins;
};

// No group has bins; other statistics of groups are still to come.
Status RefuseGroups(const RequestContext& ccx, bool wantsBins) {
  if (!IsByGroup(ccx)) return {};
  if (!wantsBins) return ZOLT_E_INVALID_OPTION;
  return ccx.header.flags2 & flag2::resultAsTable ? ZOLT_E_SUMMARY_865 : ZOLT_E_SUMMARY_840;
}

// Only groups are put in order, but what names no order is refused in any case.
Status CheckOrder(RequestContext& ccx, const Question& question) {
  for (const std::int32_t aggregator : ccx.body.orderBy.aggregators) {
    const auto bits = static_cast<std::uint32_t>(aggregator);  // none stands for the number of values
    if (std::popcount(bits) > 1 || bits & ~question.kAggregators) return ZOLT_E_UNKNOWN_KEYWORD_825;
  }
  const std::vector<Text>& names = ccx.body.orderBy.names;
  if (names.empty()) return {};
  NameSet known;
  for (const qjVar* column : question.columns) known.insert(column->name);
  const auto unknown =
      std::ranges::find_if_not(names, [&](const Text& name) { return known.contains(name); });
  return unknown == names.end() ? Status() : ccx.journal->Report(ZOLT_E_GROUPBY_909, {TextView(*unknown)});
}

// Over the range of the values, unless the client has chosen its ends.
TwelveBins ChooseBins(const Question& question, std::size_t column, const SummaryStats& stats) {
  if (stats.n == 0) return {};
  const auto end = [column](const std::vector<double>& chosen, double found) {
    return column < chosen.size() && !IsMissing(chosen[column]) ? chosen[column] : found;
  };
  const double from = end(question.from, stats.min), to = end(question.to, stats.max);
  return TwelveBins::Between(std::min(from, to), std::max(from, to));
}

Status Compute(RequestContext& ccx, Parameters<Question>& question, Results& results) {
  RETURN_IF_FAILED(question.Read());
  const bool namesEnds = !question.from.empty() || !question.to.empty();
  if (namesEnds && ccx.header.groupLength == 0) question.summaryFlags |= question.kTwelveBins;
  RETURN_IF_FAILED(RefuseGroups(ccx, question.WantsBins()));
  RETURN_IF_FAILED(CheckOrder(ccx, question));
  const std::vector<WhereColumn> places = PlacesOf(question.columns);
  ColumnWise<SummaryStats> stats{places, std::vector<SummaryStats>(places.size())};
  RETURN_IF_FAILED(ScanColumns(ccx, stats));

  if (question.WantsBins()) {
    ColumnWise<TwelveBins> bins{places, {}};
    for (std::size_t i = 0; i < places.size(); ++i) {
      bins.results.push_back(ChooseBins(question, i, stats.results[i]));
    }
    RETURN_IF_FAILED(ScanColumns(ccx, bins));
    results.bins = std::move(bins.results);
  }
  results.stats = std::move(stats.results);
  return {};
}

}  // namespace

Status Summary(RequestContext& ccx) {
  Parameters<Question> question(ccx);
  Results results;
  const Status status = Answer(ccx, Compute(ccx, question, results));
  const bool expectsGroupNames = ccx.header.flags2 & flag2::groupBySpecification && ccx.header.Level() >= 2;
  if (status.Ok() && expectsGroupNames) ccx.client.Write(std::int32_t{0});
  ccx.client.Write(static_cast<std::int32_t>(results.stats.size()));
  for (std::size_t i = 0; i < results.stats.size(); ++i) {
    const qjVar& column = *question.columns[i];
    if (question.WantsBins()) {
      ccx.client.Write(BinsForClient(column, results.stats[i], results.bins[i]));
    } else {
      ccx.client.Write(StatsForClient(column, results.stats[i]));
    }
    if (ccx.header.flags2 & flag2::firstRecordOnly) break;
  }
  return status;
}

}  // namespace zolt
