#include "actions/stats/client_stats.h"

#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {

QJPLIM_VARINFO StatsForClient(const qjVar& column, const SummaryStats& stats) {
  const SimpleStats simple = FinishSimpleStats(stats);
  QJPLIM_VARINFO info{};
  info.nameLength = FillField(info.name, column.name);
  info.min = simple.min;
  info.max = simple.max;
  info.n = simple.n;
  info.nMiss = simple.nMiss;
  info.mean = simple.mean;
  info.sum = simple.sum;
  info.std = simple.std;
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

}  // namespace zolt
