// Records of the actions for distributions, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests percentiles of columns. Followed by their names and the percentages.
struct QJPLIM_PERCENTILE_PARMS {
  Slot reserved;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  double tolerance;           // this and maxIterations are for servers that approximate percentiles
  std::int32_t maxIterations;
  std::int32_t percentileCount;  // 0: the quartiles
  Slot percentiles;
};
static_assert(sizeof(QJPLIM_PERCENTILE_PARMS) == 40);
static_assert(offsetof(QJPLIM_PERCENTILE_PARMS, percentileCount) == 28);

// A percentile of a column, in a group if rows are grouped.
struct QJPLIM_PERCENTILE {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved1;
  double percentage;
  double value;
  std::int32_t isSettled;
  std::int32_t keyLength;  // in bytes; the group's key follows the record
  Slot key;
};
static_assert(sizeof(QJPLIM_PERCENTILE) == 184);
static_assert(offsetof(QJPLIM_PERCENTILE, isSettled) == 168);

// Requests box plots of columns. Followed by their names.
struct QJPLIM_BOXPLOT_PARMS {
  Slot reserved;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t outlierBins;   // on each side
  std::int32_t outlierLimit;  // maximum number that is listed; more are counted in bins
};
static_assert(sizeof(QJPLIM_BOXPLOT_PARMS) == 24);

// Followed by the low and the high outliers or their counts in bins, and the group's key.
struct QJPLIM_BOXPLOT {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t keyLength;
  Slot key;
  double quartiles[3];
  double mean;
  double lowWhisker, highWhisker;
  double lowEdge, highEdge;    // the nearest outliers to the box, if there are bins
  double lowWidth, highWidth;  // of the bins
  double n, std, min, max;
  std::int32_t lowCount, highCount;
  Slot low, high;
};
static_assert(sizeof(QJPLIM_BOXPLOT) == 296);
static_assert(offsetof(QJPLIM_BOXPLOT, lowCount) == 272);

// Requests a histogram of a column.
struct QJPLIM_HISTOGRAM_PARMS {
  static constexpr std::int32_t kEqualCounts = 0x1;  // of rows in the bins
  static constexpr std::int32_t kEdgesFollow = 0x2;
  static constexpr std::int32_t kOptionsFollow = 0x4;
  static constexpr std::int32_t kRoundDown = 0x10;
  static constexpr std::int32_t kRoundToNearest = 0x20;

  QJChar var[36];
  std::int32_t varId;
  std::int32_t reserved1;
  double xMin, xMax;  // missing: range of the values
  double binWidth;
  std::int64_t rows;
  std::int32_t histogramFlags;
  std::int32_t binCount;
  std::int32_t scaleType;
  std::int32_t boundType;  // not 0: bins include their upper edge
  std::int32_t midType;    // a BinAlignment
  std::int32_t reserved2;
  Slot edges;
};
static_assert(sizeof(QJPLIM_HISTOGRAM_PARMS) == 216);
static_assert(offsetof(QJPLIM_HISTOGRAM_PARMS, histogramFlags) == 184);

// Further options for a histogram, see kOptionsFollow.
struct HistogramOptions {
  std::int32_t outlierBins;  // not 0: outliers have separate bins
  std::int32_t dropEmptyBins;
  double roundingUnit;  // of edges
};
static_assert(sizeof(HistogramOptions) == 16);

// A bin of a histogram, with its limits and rows.
struct QJPLIM_HISTOGRAM_DENSE {
  QJChar name[36];
  std::int32_t reserved1;
  std::int32_t reserved2;
  double lower, midpoint, upper;
  double percent;
  double count;
};
static_assert(sizeof(QJPLIM_HISTOGRAM_DENSE) == 192);

// Requests a kernel density estimate of a column.
struct QJPLIM_KDE_PARMS {
  static constexpr std::int32_t kPercent = 0;  // values of `scale`; any other: density
  static constexpr std::int32_t kCounts = 1;

  QJChar var[36];
  std::int32_t varId;
  std::int32_t kernelType;  // 0 normal, 1 triangular, 2 quadratic
  std::int32_t scale;
  std::int32_t reserved1;
  double bandWidth;  // relative to the interquartile range; 0: optimal for normal data
  double reserved2;
  double lowerBound, upperBound;  // missing: range of the values
  double countWidth;              // bin width to which counts and percentages refer
  std::int32_t points;
  std::int32_t reserved3;
};
static_assert(sizeof(QJPLIM_KDE_PARMS) == 208);
static_assert(offsetof(QJPLIM_KDE_PARMS, points) == 200);

// Followed by the coordinates of the points and the densities there.
struct QJPLIM_KDE {
  QJChar name[36];
  std::int32_t columnId;
  std::int32_t reserved1;
  std::int64_t n;
  std::int32_t points;
  std::int32_t reserved2;
  Slot x, y;
  double error;  // mean integrated squared error, asymptotically
  double scale;  // interquartile range
  std::int32_t minIndex, maxIndex;
};
static_assert(sizeof(QJPLIM_KDE) == 208);
static_assert(offsetof(QJPLIM_KDE, error) == 184);

}  // namespace zolt
#pragma GCC diagnostic pop
