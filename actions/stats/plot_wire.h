// Plots in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests a scatter plot of two columns.
struct QJPLIM_SCATTERPLOT_PARMS {
  static constexpr std::int32_t kLine = 2;  // for smootherType

  QJChar yName[36];
  QJChar xName[36];
  std::int32_t yId;  // only for the log, like `xId`
  std::int32_t xId;
  QJChar category[36];
  QJChar weight[36];
  QJChar xFormatName[36];
  QJChar yFormatName[36];
  std::int32_t xPixels;  // number of bins
  std::int32_t yPixels;
  double xMin, xMax, yMin, yMax;  // missing: computed from the values
  std::int32_t smootherType;
  std::int32_t aggregator;  // of the weight
};
static_assert(sizeof(QJPLIM_SCATTERPLOT_PARMS) == 920);
static_assert(offsetof(QJPLIM_SCATTERPLOT_PARMS, xPixels) == 872);

// Followed by the points, the line and the texts of the levels, each ending with a NUL.
struct QJPLIM_SCATTERPLOT {
  QJChar yName[36];
  QJChar xName[36];
  std::int32_t reserved1[2];
  std::int32_t points;
  std::int32_t reserved2;
  Slot pointRecords;
  Slot line;
  double xAnchor;  // of the first bin or level
  double xWidth;
  double yAnchor;
  double yWidth;
  Slot yLevels;
  Slot xLevels;
  std::int32_t yLevelBytes;
  std::int32_t xLevelBytes;
  std::int32_t yBins;
  std::int32_t xBins;
};
static_assert(sizeof(QJPLIM_SCATTERPLOT) == 384);
static_assert(offsetof(QJPLIM_SCATTERPLOT, xAnchor) == 320);

// A point of a scatter plot, which may represent several rows.
struct QJPLIM_POINT {
  double x;
  double y;
  double value;
  std::int32_t category;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_POINT) == 32);

// Followed by the names, and the minima and maxima of the columns, each list preceded by its length.
struct QJPLIM_SCATTERMATRIX_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  QJChar category[36];
  QJChar weight[36];
  std::int32_t xPixels;
  std::int32_t yPixels;
  Slot minima;
  Slot maxima;
  std::int32_t smootherType;
  std::int32_t aggregator;
};
static_assert(sizeof(QJPLIM_SCATTERMATRIX_PARMS) == 336);

// Requests the values of all rows for a scatter plot.
struct QJPLIM_SCATTERPLOTREAL_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  QJChar category[36];
};
static_assert(sizeof(QJPLIM_SCATTERPLOTREAL_PARMS) == 160);

// Followed by the names of the columns, each ending with a NUL, and the rows: a double for each column, then
// the value of the category, if there is one.
struct QJPLIM_SCATTERPLOTREAL {
  static constexpr std::int32_t kNumeric = 1;  // for categoryKind
  static constexpr std::int32_t kText = 2;

  Slot names;
  std::int32_t columns;  // without the category
  std::int32_t nameChars;
  std::int32_t rowLength;            // bytes
  std::int32_t categoryOffset = -1;  // without a category, like the next two
  std::int32_t categoryKind = -1;
  std::int32_t categoryWidth = -1;
  std::int32_t rows;
  std::int32_t reserved;
  Slot data;
};
static_assert(sizeof(QJPLIM_SCATTERPLOTREAL) == 48);

// Requests a plot with parallel coordinates.
struct QJPLIM_PARALLELCOORDINATES_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  std::int32_t bins;  // for columns with more values; 0: chosen by the server
  std::int32_t reserved1;
  std::int64_t leastRows;  // bounds for the rows of a line; 0: none
  std::int64_t mostRows;
  std::int32_t wantsLineRows;
  std::int32_t wantsLevelRows;
  std::int32_t mostLines;
  std::byte reserved2[100];
};
static_assert(sizeof(QJPLIM_PARALLELCOORDINATES_PARMS) == 152);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES_PARMS, mostLines) == 48);

// Followed by the lines, the ranges of the columns, the requested numbers of rows, and the widths, types,
// numbers and values of the levels. Columns with bins have no levels.
struct QJPLIM_PARALLELCOORDINATES {
  std::int32_t columns;
  std::int32_t bins;
  std::int64_t lines;
  Slot places;
  Slot minima;
  Slot maxima;
  std::int32_t hasLineRows;
  std::int32_t reserved1;
  Slot lineRows;
  std::int64_t reserved2[2];
  std::int64_t leastRows;  // or the total number of levels and bins, if their rows were requested
  std::int64_t mostRows;
  std::int32_t hasLevelRows;
  std::int32_t reserved3;
  Slot levelRows[3];  // rows, and the minimum and maximum for each column
  std::int32_t mostLines;
  std::int32_t reserved4;
  Slot levels[4];
};
static_assert(sizeof(QJPLIM_PARALLELCOORDINATES) == 160);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES, mostLines) == 120);

}  // namespace zolt
#pragma GCC diagnostic pop
