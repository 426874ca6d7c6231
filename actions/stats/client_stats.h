// Statistics in the wire format.
#pragma once

#include "actions/stats/wire.h"
#include "engines/values/class_levels.h"
#include "numeric/statistics/polynomial_fit.h"
#include "numeric/statistics/summary_stats.h"
#include "numeric/statistics/twelve_bins.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Returns the statistic with this code (`statistic::mean`).
double StatisticOf(const SimpleStats& stats, std::int32_t aggregator);

QJPLIM_VARINFO StatsForClient(const qjVar& column, const SummaryStats& stats);
QJPLIM_VARINFO_12BIN BinsForClient(const qjVar& column, const SummaryStats& stats, const TwelveBins& bins);

QJPLIM_REGRESSION LineForClient(const PolynomialFit& fit);

// Writes the levels of a class column, with the names of the column and its format.
void WriteLevels(ClientLink& client, const FormattedColumn& column, const CountedLevels& levels);

}  // namespace zolt
