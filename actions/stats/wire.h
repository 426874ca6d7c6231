// Records of the statistics actions as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Statistics of a column, by the bits under which clients know them.
namespace statistic {
inline constexpr std::int32_t n = 0x1;
inline constexpr std::int32_t sum = 0x8;
inline constexpr std::int32_t mean = 0x10;
inline constexpr std::int32_t stdDev = 0x20;
inline constexpr std::int32_t stdErr = 0x40;
inline constexpr std::int32_t var = 0x80;
inline constexpr std::int32_t uss = 0x100;
inline constexpr std::int32_t css = 0x200;
inline constexpr std::int32_t t = 0x2000;
inline constexpr std::int32_t prT = 0x4000;
inline constexpr std::int32_t min = 0x8000;
inline constexpr std::int32_t max = 0x10000;
inline constexpr std::int32_t cv = 0x20000;
}  // namespace statistic

struct QJPLIM_SUMMARY_PARMS {
  static constexpr std::int32_t kOrderByText = 1;  // groups by the formatted texts of their keys
  static constexpr std::int32_t kTwelveBins = 4;
  // Groups can be ordered by any statistic of QJPLIM_VARINFO but the number of missing values.
  static constexpr std::uint32_t kAggregators = 0x3E3F9;

  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t summaryFlags;
  std::int32_t min12binCount;
  std::int32_t max12binCount;
  std::int32_t reserved;
  Slot min12bin;
  Slot max12bin;
};
static_assert(sizeof(QJPLIM_SUMMARY_PARMS) == 48);
static_assert(offsetof(QJPLIM_SUMMARY_PARMS, min12bin) == 32);

struct QJPLIM_VARINFO {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved1;
  double min, max, n, nMiss, mean, sum, std, stdErr, var, uss, css, cv, t, prT;
  std::int32_t keyLength;  // bytes of the group's key, which follow the record
  std::int32_t reserved2;
  Slot key;
};
static_assert(sizeof(QJPLIM_VARINFO) == 280);
static_assert(offsetof(QJPLIM_VARINFO, prT) == 256);

struct QJPLIM_MDSUMMARY_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t setCount;      // 0: one without groups
  std::int32_t reserved;
  Slot sets;
};
static_assert(sizeof(QJPLIM_MDSUMMARY_PARMS) == 32);

// Columns by which rows are grouped, and which rows. Three texts follow: names, formats and the clause.
struct QJPLIM_GROUPBY_SET {
  Slot varNames;
  std::int32_t varNameCount;  // 0: to be counted
  std::int32_t varNameChars;
  Slot formatNames;
  std::int32_t formatNameChars;
  std::int32_t whereChars;
  Slot where;
};
static_assert(sizeof(QJPLIM_GROUPBY_SET) == 40);

struct QJPLIM_VARINFO_12BIN {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved1;
  double min, max, n, nMiss, mean, std, binStart, binWidth;
  double binCounts[12];
  std::int32_t reserved2;
  std::int32_t reserved3;
  Slot slot;
};
static_assert(sizeof(QJPLIM_VARINFO_12BIN) == 328);
static_assert(offsetof(QJPLIM_VARINFO_12BIN, binCounts) == 216);

// The label follows the record.
struct QJPLIM_COLINFO {
  static constexpr std::int32_t kNumeric = 1;
  static constexpr std::int32_t kCharacter = 2;

  std::int32_t type;
  std::int32_t attributeA;
  std::int32_t isClass;
  std::int32_t length;          // bytes
  std::int32_t formattedWidth;  // characters
  std::int32_t offset;          // in the row; negative for a computed column
  std::int32_t number;
  std::int32_t reserved1;
  std::int64_t reserved2;
  std::int32_t nameLength;
  std::int32_t formatNameLength;
  std::int32_t formatWidth;
  std::int32_t formatDecimals;
  QJChar name[36];
  QJChar formatName[36];
  std::int32_t labelLength;  // characters
  std::int32_t reserved3;
  Slot label;
  std::int32_t attributeC;
  std::int32_t reserved4;
};
static_assert(sizeof(QJPLIM_COLINFO) == 368);
static_assert(offsetof(QJPLIM_COLINFO, label) == 352);

struct QJPLIM_FREQ_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  Slot formatNames;
  std::int32_t formatNameChars;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_FREQ_PARMS) == 32);

// The levels of a column. Behind the record stand their numbers of rows, their values and their texts.
struct QJPLIM_CLASSINFO {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t type;        // 1: numeric
  std::int32_t valueWidth;  // bytes, like the next
  std::int32_t textWidth;
  std::int32_t levels;
  std::int32_t reserved;
  Slot counts;
  Slot values;
  Slot texts;
};
static_assert(sizeof(QJPLIM_CLASSINFO) == 192);
static_assert(offsetof(QJPLIM_CLASSINFO, levels) == 160);

struct QJPLIM_CROSSTAB_PARMS {
  static constexpr std::int32_t kOfRows = 1;  // in marginFlags: statistics of each row of the table
  static constexpr std::int32_t kOfColumns = 2;
  static constexpr std::int32_t kOfAll = 4;

  QJChar rowVar[36];
  QJChar colVar[36];
  QJChar weight[36];
  QJChar rowFormatName[36];
  QJChar colFormatName[36];
  std::int32_t rowBins;  // 0: each value is a row
  std::int32_t colBins;
  double rowMin, rowMax;  // of the bins; missing: of the values
  double colMin, colMax;
  std::int32_t aggregatorFlags;
  std::int32_t marginFlags;
};
static_assert(sizeof(QJPLIM_CROSSTAB_PARMS) == 768);
static_assert(offsetof(QJPLIM_CROSSTAB_PARMS, rowMin) == 728);

// The table of one group. Behind the record stand the codes of the statistics, the cells, their places when
// the table is sparse, the values and labels of rows and columns, the group's key, the margins and the
// measures.
struct QJPLIM_CROSSTAB {
  Slot reserved0;
  QJChar rowName[36];
  QJChar colName[36];
  std::int32_t groupKeyLength;
  std::int32_t rowNameLength;
  std::int32_t colNameLength;
  std::int32_t rowType;  // 1 numeric, 2 character, 0 in a table without rows
  std::int32_t colType;
  std::int32_t rowRawWidth;  // bytes
  std::int32_t rowLabelWidth;
  std::int32_t colRawWidth;
  std::int32_t colLabelWidth;
  std::int32_t sparse;
  std::int32_t rowCount;
  std::int32_t colCount;
  std::int32_t cellCount;
  std::int32_t statCount;
  Slot arrays[11];
  std::int32_t measureCount;
  std::int32_t reserved1;
  Slot reserved2;
};
static_assert(sizeof(QJPLIM_CROSSTAB) == 456);
static_assert(offsetof(QJPLIM_CROSSTAB, statCount) == 348);
static_assert(offsetof(QJPLIM_CROSSTAB, measureCount) == 440);

struct AssociationRecord {
  QJChar name[36];
  double value;
  double reserved2;
  double errorOrFreedom;  // of a measure, or a test
  double lower, upper;
  double reserved3, reserved4;
  double probability;
};
static_assert(sizeof(AssociationRecord) == 208);

struct QJPLIM_CORR_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
};
static_assert(sizeof(QJPLIM_CORR_PARMS) == 16);

// Followed by the correlations: row by row, each up to the diagonal.
struct QJPLIM_CORR {
  std::int32_t columns;
  std::int32_t reserved;
  Slot correlations;
};
static_assert(sizeof(QJPLIM_CORR) == 16);

struct QJPLIM_REGRESSION {
  double intercept;
  double slope;
  double residual;  // sum of squares
  double total;     // that of y about its mean
  double rSquare;
  std::int32_t reserved1;
  std::int32_t reserved2;
};
static_assert(sizeof(QJPLIM_REGRESSION) == 48);

struct QJPLIM_REG_CORR_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t best;          // so many pairs by their R-square; 0: all in their order
  std::int32_t order;         // a negative one is the highest that is tried
};
static_assert(sizeof(QJPLIM_REG_CORR_PARMS) == 24);

struct QJPLIM_REG_CORR {
  QJChar yName[36];
  QJChar xName[36];
  std::int32_t reserved1;
  std::int32_t reserved2;
  double meanX, meanY, n, stdX, stdY;
  double coefficients[4];  // of the powers of x
  double residual, total, rSquare, correlation;
};
static_assert(sizeof(QJPLIM_REG_CORR) == 400);
static_assert(offsetof(QJPLIM_REG_CORR, coefficients) == 336);

struct QJPLIM_SCATTERPLOT_PARMS {
  static constexpr std::int32_t kLine = 2;  // in smootherType

  QJChar yName[36];
  QJChar xName[36];
  std::int32_t yId;  // for the log alone, like the next
  std::int32_t xId;
  QJChar category[36];
  QJChar weight[36];
  QJChar xFormatName[36];
  QJChar yFormatName[36];
  std::int32_t xPixels;  // bins
  std::int32_t yPixels;
  double xMin, xMax, yMin, yMax;  // missing: of the values
  std::int32_t smootherType;
  std::int32_t aggregator;  // of the weight
};
static_assert(sizeof(QJPLIM_SCATTERPLOT_PARMS) == 920);
static_assert(offsetof(QJPLIM_SCATTERPLOT_PARMS, xPixels) == 872);

// Followed by the points, the line and the texts of levels, each ended by a NUL.
struct QJPLIM_SCATTERPLOT {
  QJChar yName[36];
  QJChar xName[36];
  std::int32_t reserved1[2];
  std::int32_t points;
  std::int32_t reserved2;
  Slot pointRecords;
  Slot line;
  double xAnchor;  // of the first bin, or level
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

struct QJPLIM_POINT {
  double x;
  double y;
  double value;
  std::int32_t category;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_POINT) == 32);

// Followed by the names, and the ends of the columns' ranges: a number of them and the numbers, twice.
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

struct QJPLIM_SCATTERPLOTREAL_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  QJChar category[36];
};
static_assert(sizeof(QJPLIM_SCATTERPLOTREAL_PARMS) == 160);

// Followed by the names of the columns, each ended by a NUL, and the rows: a double for each column and
// perhaps the value of a category.
struct QJPLIM_SCATTERPLOTREAL {
  static constexpr std::int32_t kNumeric = 1;  // in categoryKind
  static constexpr std::int32_t kText = 2;

  Slot names;
  std::int32_t columns;  // without the category
  std::int32_t nameChars;
  std::int32_t rowLength;            // bytes
  std::int32_t categoryOffset = -1;  // without a category, as the next two
  std::int32_t categoryKind = -1;
  std::int32_t categoryWidth = -1;
  std::int32_t rows;
  std::int32_t reserved;
  Slot data;
};
static_assert(sizeof(QJPLIM_SCATTERPLOTREAL) == 48);

struct QJPLIM_PARALLELCOORDINATES_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  std::int32_t bins;  // of a column with more values; 0: the server chooses
  std::int32_t reserved1;
  std::int64_t leastRows;  // of a line; 0: none, as for the next
  std::int64_t mostRows;
  std::int32_t wantsLineRows;
  std::int32_t wantsLevelRows;
  std::int32_t mostLines;
  std::byte reserved2[100];
};
static_assert(sizeof(QJPLIM_PARALLELCOORDINATES_PARMS) == 152);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES_PARMS, mostLines) == 48);

// Followed by the lines, the ends of the columns' ranges, the numbers of rows that were asked for, and the
// widths, types, numbers and values of levels. Bins have none of these.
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
  std::int64_t leastRows;  // or how many levels and bins all columns have, when their rows were asked for
  std::int64_t mostRows;
  std::int32_t hasLevelRows;
  std::int32_t reserved3;
  Slot levelRows[3];  // with the smallest and the largest of each column
  std::int32_t mostLines;
  std::int32_t reserved4;
  Slot levels[4];
};
static_assert(sizeof(QJPLIM_PARALLELCOORDINATES) == 160);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES, mostLines) == 120);

}  // namespace zolt
#pragma GCC diagnostic pop
