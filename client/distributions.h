// Percentiles, box plots, histograms and densities. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "actions/distributions/wire.h"
#include "client/selection.h"
#include "host/api/missing.h"
#include "numeric/statistics/binning.h"

namespace zolt {

// A percentile of a column, in a group if rows are grouped.
struct PercentileInGroup {
  std::vector<std::string> keys;  // empty if rows aren't grouped
  Text column;
  double percentage;
  double value;
};
// Computes percentiles of the given columns, or of all numeric ones; by default the quartiles.
std::vector<PercentileInGroup> AskPercentiles(const ServerAddress& server, const Selection& rows,
                                              std::span<const Text> columns = {},
                                              std::span<const double> percentages = {});
// Calls `take` for each result, which saves memory for millions of groups.
using TakePercentile = std::function<void(const PercentileInGroup& percentile)>;
void AskPercentiles(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                    std::span<const double> percentages, const TakePercentile& take);
// Saves the results as a temporary table and returns its name.
std::string AskPercentileTable(const ServerAddress& server, const Selection& rows,
                               std::span<const Text> columns = {}, std::span<const double> percentages = {});

// The box plot of a column, in a group if rows are grouped.
struct Box {
  std::vector<std::string> keys;
  QJPLIM_BOXPLOT record;
  std::vector<double> low, high;  // outliers, or their counts in bins
};
// Returns outliers if there are at most `listed` on a side, and otherwise their counts in bins.
std::vector<Box> AskBoxPlot(const ServerAddress& server, const Selection& rows,
                            std::span<const Text> columns = {}, std::int32_t listed = 0,
                            std::int32_t bins = 0);

struct HistogramRequest {
  Text column;
  std::int32_t bins = 0;  // 0: chosen by the server
  double width = 0;
  double lowest = kMissing, highest = kMissing;
  std::vector<double> edges{};  // lower limits of all bins
  bool haveEqualCounts = false;
  BinAlignment alignment = BinAlignment::Middle;
  bool isRightClosed = false;
  HistogramOptions options{0, 0, kMissing};
  std::int32_t rounding = 0;  // QJPLIM_HISTOGRAM_PARMS::kRoundDown or kRoundToNearest
};
std::vector<QJPLIM_HISTOGRAM_DENSE> AskHistogram(const ServerAddress& server, const Selection& rows,
                                                 const HistogramRequest& query);

// A kernel density estimate: the points of its curve.
struct Density {
  QJPLIM_KDE record;
  std::vector<double> x, y;
};
Density AskDensity(const ServerAddress& server, const Selection& rows, const QJPLIM_KDE_PARMS& query);

}  // namespace zolt
