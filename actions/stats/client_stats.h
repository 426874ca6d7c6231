// Statistics as clients get them.
#pragma once

#include "actions/stats/wire.h"
#include "engines/values/class_levels.h"
#include "numeric/statistics/polynomial_fit.h"
#include "numeric/statistics/summary_stats.h"
#include "numeric/statistics/twelve_bins.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// One of them, by the bit under which clients know it.
double StatisticOf(const SimpleStats& stats, std::int32_t aggregator);

QJPLIM_VARINFO StatsForClient(const qjVar& column, const SummaryStats& stats);
QJPLIM_VARINFO_12BIN BinsForClient(const qjVar& column, const SummaryStats& stats, const TwelveBins& bins);

QJPLIM_REGRESSION LineForClient(const PolynomialFit& fit);

// As the action names the column and its format.
void WriteLevels(ClientLink& client, const FormattedColumn& column, const CountedLevels& levels);

}  // namespace zolt
