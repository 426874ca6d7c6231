// How the values of columns are distributed. Failures are thrown, as by a connection.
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

struct PercentileInGroup {
  std::vector<std::string> keys;  // none when rows aren't grouped
  Text column;
  double percentage;
  double value;
};
// Of all numeric columns when none is named; the quartiles when no percentage is.
std::vector<PercentileInGroup> AskPercentiles(const ServerAddress& server, const Selection& rows,
                                              std::span<const Text> columns = {},
                                              std::span<const double> percentages = {});
// One after the other, for those who can't keep millions.
using TakePercentile = std::function<void(const PercentileInGroup& percentile)>;
void AskPercentiles(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                    std::span<const double> percentages, const TakePercentile& take);
// The same as a temporary table. Returns its name.
std::string AskPercentileTable(const ServerAddress& server, const Selection& rows,
                               std::span<const Text> columns = {}, std::span<const double> percentages = {});

struct Box {
  std::vector<std::string> keys;
  QJPLIM_BOXPLOT record;
  std::vector<double> low, high;  // outliers, or their numbers in bins
};
// Outliers are listed as long as there are no more than `listed` on a side, otherwise counted in bins.
std::vector<Box> AskBoxPlot(const ServerAddress& server, const Selection& rows,
                            std::span<const Text> columns = {}, std::int32_t listed = 0,
                            std::int32_t bins = 0);

struct HistogramWanted {
  Text column;
  std::int32_t bins = 0;  // 0: the server chooses
  double width = 0;
  double lowest = kMissing, highest = kMissing;
  std::vector<double> edges{};  // the lower ones of all bins
  bool haveEqualCounts = false;
  BinAlignment alignment = BinAlignment::Middle;
  bool isRightClosed = false;
  HistogramOptions options{0, 0, kMissing};
  std::int32_t rounding = 0;  // QJPLIM_HISTOGRAM_PARMS::kRoundDown or kRoundToNearest
};
std::vector<QJPLIM_HISTOGRAM_DENSE> AskHistogram(const ServerAddress& server, const Selection& rows,
                                                 const HistogramWanted& question);

struct Density {
  QJPLIM_KDE record;
  std::vector<double> x, y;
};
Density AskDensity(const ServerAddress& server, const Selection& rows, const QJPLIM_KDE_PARMS& question);

}  // namespace zolt
