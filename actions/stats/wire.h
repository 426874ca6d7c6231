// Records of the statistics actions as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/wire.h"

namespace zolt {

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

}  // namespace zolt
