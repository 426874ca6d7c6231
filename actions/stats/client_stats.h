// Statistics as clients get them.
#pragma once

#include "actions/stats/wire.h"
#include "numeric/statistics/summary_stats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

QJPLIM_VARINFO StatsForClient(const qjVar& column, const SummaryStats& stats);

}  // namespace zolt
