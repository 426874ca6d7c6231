// Statistics in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Codes of the statistics.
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

// Requests summary statistics of columns. Followed by their names.
struct QJPLIM_SUMMARY_PARMS {
  static constexpr std::int32_t kOrderByText = 1;  // sort groups by the formatted texts of their keys
  static constexpr std::int32_t kTwelveBins = 4;
  // Statistics by which groups can be sorted: all in QJPLIM_VARINFO except the number of missing values.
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

// Summary statistics of a column, in a group if rows are grouped.
struct QJPLIM_VARINFO {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved1;
  double min, max, n, nMiss, mean, sum, std, stdErr, var, uss, css, cv, t, prT;
  std::int32_t keyLength;  // bytes of the group's key, which follows the record
  std::int32_t reserved2;
  Slot key;
};
static_assert(sizeof(QJPLIM_VARINFO) == 280);
static_assert(offsetof(QJPLIM_VARINFO, prT) == 256);

// Requests summary statistics for several groupings of the same rows.
struct QJPLIM_MDSUMMARY_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t setCount;      // 0: a single set without groups
  std::int32_t reserved;
  Slot sets;
};
static_assert(sizeof(QJPLIM_MDSUMMARY_PARMS) == 32);

// The group-by columns and the clause of one grouping. Followed by three texts: names, formats and the
// clause.
struct QJPLIM_GROUPBY_SET {
  Slot varNames;
  std::int32_t varNameCount;  // 0: counted by the server
  std::int32_t varNameChars;
  Slot formatNames;
  std::int32_t formatNameChars;
  std::int32_t whereChars;
  Slot where;
};
static_assert(sizeof(QJPLIM_GROUPBY_SET) == 40);

// Summary statistics of a column with a histogram of 12 bins.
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

// Requests a correlation matrix of columns. Followed by their names.
struct QJPLIM_CORR_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
};
static_assert(sizeof(QJPLIM_CORR_PARMS) == 16);

// Followed by the lower triangle of the correlation matrix, row by row.
struct QJPLIM_CORR {
  std::int32_t columns;
  std::int32_t reserved;
  Slot correlations;
};
static_assert(sizeof(QJPLIM_CORR) == 16);

// A simple linear regression of y on x.
struct QJPLIM_REGRESSION {
  double intercept;
  double slope;
  double residual;  // sum of squares
  double total;     // sum of squares of y about its mean
  double rSquare;
  std::int32_t reserved1;
  std::int32_t reserved2;
};
static_assert(sizeof(QJPLIM_REGRESSION) == 48);

// Requests polynomial regressions for pairs of columns. Followed by their names.
struct QJPLIM_REG_CORR_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  std::int32_t best;          // number of pairs with the largest R-square; 0: all pairs in their order
  std::int32_t order;         // negative: the highest order to try
};
static_assert(sizeof(QJPLIM_REG_CORR_PARMS) == 24);

// A polynomial regression of one column on another.
struct QJPLIM_REG_CORR {
  QJChar yName[36];
  QJChar xName[36];
  std::int32_t reserved1;
  std::int32_t reserved2;
  double meanX, meanY, n, stdX, stdY;
  double coefficients[4];  // for ascending powers of x
  double residual, total, rSquare, correlation;
};
static_assert(sizeof(QJPLIM_REG_CORR) == 400);
static_assert(offsetof(QJPLIM_REG_CORR, coefficients) == 336);

}  // namespace zolt
#pragma GCC diagnostic pop
