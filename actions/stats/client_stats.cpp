#include "actions/stats/client_stats.h"

#include <algorithm>

#include "actions/stats/frequency_wire.h"
#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {

namespace {

// Fills in the fields that QJPLIM_VARINFO and QJPLIM_VARINFO_12BIN have in common.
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

// Returns the two-sided p-value of t, from the F distribution of t².
double ProbabilityOf(const SimpleStats& stats) {
  return IsMissing(stats.t) ? kMissing : zprbf(stats.t * stats.t, 1, stats.n - 1);
}

}  // namespace

double StatisticOf(const SimpleStats& stats, std::int32_t aggregator) {
  switch (aggregator) {
    case statistic::sum: return stats.sum;
    case statistic::mean: return stats.mean;
    case statistic::stdDev: return stats.std;
    case statistic::stdErr: return stats.stdErr;
    case statistic::var: return stats.var;
    case statistic::uss: return stats.uss;
    case statistic::css: return stats.css;
    case statistic::t: return stats.t;
    case statistic::prT: return ProbabilityOf(stats);
    case statistic::min: return stats.min;
    case statistic::max: return stats.max;
    case statistic::cv: return stats.cv;
    default: return stats.n;
  }
}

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
  info.prT = ProbabilityOf(simple);
  return info;
}

QJPLIM_VARINFO_12BIN BinsForClient(const qjVar& column, const SummaryStats& stats, const TwelveBins& bins) {
  auto info = Describe<QJPLIM_VARINFO_12BIN>(column, FinishSimpleStats(stats));
  info.binStart = bins.start;
  info.binWidth = bins.width;
  std::ranges::copy(bins.counts, info.binCounts);
  return info;
}

QJPLIM_REGRESSION LineForClient(const PolynomialFit& fit) {
  const bool isKnown = fit.total > 0;
  return {.intercept = isKnown ? fit.coefficients[0] : kMissing,
          .slope = isKnown ? fit.coefficients[1] : kMissing,
          .residual = fit.residual,
          .total = fit.total,
          .rSquare = fit.rSquare,
          .reserved1 = 0,
          .reserved2 = 0};
}

void WriteLevels(ClientLink& client, const FormattedColumn& column, const CountedLevels& levels) {
  const std::size_t count = levels.rows.size();
  const auto& [variable, format] = column;
  QJPLIM_CLASSINFO info{};
  info.nameLength = FillField(info.name, variable->name);
  info.type = variable->type == qjVar::kNumeric;
  info.valueWidth = static_cast<std::int32_t>(variable->length);
  const bool areLong = !levels.ends.empty();  // and unformatted
  info.textWidth = areLong     ? info.valueWidth
                   : count > 0 ? static_cast<std::int32_t>(levels.Texts().size() / count)
                               : format.width;
  info.levels = static_cast<std::int32_t>(count);
  client.Write(info);
  client.Write(std::as_bytes(std::span(levels.rows)));
  if (!areLong) {
    client.WriteBytes(levels.values);
    return client.WriteBytes(levels.Texts());
  }
  for (std::size_t i = 0; i < 2 * count && !client.IsBroken(); ++i) {  // values, then texts
    client.WriteBytes(levels.Value(i % count, static_cast<std::size_t>(variable->length)));
  }
}

}  // namespace zolt
