#include "actions/stats/client_stats.h"

#include <algorithm>

#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {

namespace {

// What both records of a column begin with.
template <typename Record>
Record Describe(const qjVar& column, const SimpleStats& simple) {
  Record info{};
  info.nameLength = FillField(info.name, column.name);
  info.min = simple.min;
  info.max = simple.max;
  info.n = simple.n;
  info.nMiss = simple.nMiss;
  info.mean = simple.mean;
  info.std = simple.std;
  return info;
}

}  // namespace

QJPLIM_VARINFO StatsForClient(const qjVar& column, const SummaryStats& stats) {
  const SimpleStats simple = FinishSimpleStats(stats);
  auto info = Describe<QJPLIM_VARINFO>(column, simple);
  info.sum = simple.sum;
  info.stdErr = simple.stdErr;
  info.var = simple.var;
  info.uss = simple.uss;
  info.css = simple.css;
  info.cv = simple.cv;
  info.t = simple.t;
  // The square of t has an F distribution.
  info.prT = IsMissing(simple.t) ? kMissing : zprbf(simple.t * simple.t, 1, simple.n - 1);
  return info;
}

QJPLIM_VARINFO_12BIN BinsForClient(const qjVar& column, const SummaryStats& stats, const TwelveBins& bins) {
  auto info = Describe<QJPLIM_VARINFO_12BIN>(column, FinishSimpleStats(stats));
  info.binStart = bins.start;
  info.binWidth = bins.width;
  std::ranges::copy(bins.counts, info.binCounts);
  return info;
}

}  // namespace zolt
