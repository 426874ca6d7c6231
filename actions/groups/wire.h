// Records of these actions as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/wire.h"

namespace zolt {

struct QJPLIM_DISTINCT_COUNT_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all columns
  Slot formatNames;
  std::int32_t reserved;
  std::int32_t formatNameChars;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT_PARMS) == 32);

struct QJPLIM_DISTINCT_COUNT {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved;
  std::int64_t distinct;  // negative: counting ended there
  std::int64_t missing;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT) == 168);
static_assert(offsetof(QJPLIM_DISTINCT_COUNT, distinct) == 152);

// Followed by the names.
struct QJPLIM_PART_DISTINCT_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: only partitions are counted
  Slot reserved;
  std::int64_t maxGroups;    // 0 or less: what the header says
  std::int64_t maxDistinct;  // the same
};
static_assert(sizeof(QJPLIM_PART_DISTINCT_PARMS) == 40);

// Followed by the names, the formats and a block for each column, which tells nothing that the lists need.
struct QJPLIM_TOPK_PARMS {
  static constexpr std::int32_t kAutomatic = 1000;  // in order: by the column that is named

  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all columns
  Slot formatNames;
  std::int32_t formatNameChars;
  QJChar freqVar[36];
  QJChar weightVar[36];
  std::int32_t freqVarLength;
  std::int32_t weightVarLength;
  std::int32_t k1;  // length of the top list
  std::int32_t k2;  // and of the bottom list
  std::int32_t tieSlots;
  double tieTolerance;
  std::int32_t aggregatorFlags;
  std::int32_t order;
  std::int32_t combined;  // the columns together have one list
  std::int32_t reserved1;
  std::int32_t blockCount;
  std::int32_t reserved2;
  Slot blocks;
  double reserved3[2];
};
static_assert(sizeof(QJPLIM_TOPK_PARMS) == 392);
static_assert(offsetof(QJPLIM_TOPK_PARMS, tieTolerance) == 336);

struct TopKColumnBlock {
  std::byte reserved1[168];
  std::int32_t firstLength;  // bytes that follow, like the second
  std::byte reserved2[12];
  std::int32_t secondLength;
  std::int32_t reserved3;
};
static_assert(sizeof(TopKColumnBlock) == 192);
static_assert(offsetof(TopKColumnBlock, secondLength) == 184);

// Followed by the names of the keys and of the two columns and by the bounds of the keys.
struct QJPLIM_GROUPBY_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  Slot weightVar;
  std::int32_t weightVarChars;
  std::int32_t reserved1;
  Slot scoreVar;
  std::int32_t scoreVarChars;
  std::int32_t aggregator;
  std::int32_t order;  // 0: groups have no scores, 1: their rows, 2: a statistic of the score column
  std::int32_t reserved2;
  double lowerScore;
  double upperScore;
  Slot lowerKey;
  Slot upperKey;
  std::int32_t lowerKeyLength;  // bytes
  std::int32_t upperKeyLength;
  Slot reserved3;
  std::uint32_t flags;  // as in GroupBySpec
  std::int32_t limit;   // 0: all
};
static_assert(sizeof(QJPLIM_GROUPBY_PARMS) == 112);
static_assert(offsetof(QJPLIM_GROUPBY_PARMS, flags) == 104);

// Followed by the names of the keys.
struct QJPLIM_GROUPBY {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  std::int32_t hasScores;
  std::int32_t reserved1;
  std::int64_t groups;  // found, before the best were chosen
  std::int32_t listed;
  std::int32_t reserved2;
  Slot scores;
  Slot keys;
  std::int32_t keyLength;  // bytes
  std::int32_t hasLargest;
  std::byte reserved3[48];
};
static_assert(sizeof(QJPLIM_GROUPBY) == 112);
static_assert(offsetof(QJPLIM_GROUPBY, keyLength) == 56);

}  // namespace zolt
