// Records of these actions in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Columns whose distinct values are counted. Followed by their names and formats.
struct QJPLIM_DISTINCT_COUNT_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all columns
  Slot formatNames;
  std::int32_t reserved;
  std::int32_t formatNameChars;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT_PARMS) == 32);

// The numbers of distinct and of missing values of a column.
struct QJPLIM_DISTINCT_COUNT {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved;
  std::int64_t distinct;  // negative: the limit was reached
  std::int64_t missing;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT) == 168);
static_assert(offsetof(QJPLIM_DISTINCT_COUNT, distinct) == 152);

// Columns whose distinct values are counted separately in each partition; the counts are then added. Followed
// by their names.
struct QJPLIM_PART_DISTINCT_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: only count partitions
  Slot reserved;
  std::int64_t maxGroups;    // 0 or less: use the header
  std::int64_t maxDistinct;  // 0 or less: use the header
};
static_assert(sizeof(QJPLIM_PART_DISTINCT_PARMS) == 40);

// Followed by the names, the formats and a block for each column, which the lists don't need.
struct QJPLIM_TOPK_PARMS {
  static constexpr std::int32_t kAutomatic = 1000;  // value of `order`: depends on the specified columns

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
  std::int32_t k2;  // length of the bottom list
  std::int32_t tieSlots;
  double tieTolerance;
  std::int32_t aggregatorFlags;
  std::int32_t order;
  std::int32_t combined;  // one list for all columns together
  std::int32_t reserved1;
  std::int32_t blockCount;
  std::int32_t reserved2;
  Slot blocks;
  double reserved3[2];
};
static_assert(sizeof(QJPLIM_TOPK_PARMS) == 392);
static_assert(offsetof(QJPLIM_TOPK_PARMS, tieTolerance) == 336);

// Options for a single column, which are only skipped.
struct TopKColumnBlock {
  std::byte reserved1[168];
  std::int32_t firstLength;  // number of bytes that follow, like the second one
  std::byte reserved2[12];
  std::int32_t secondLength;
  std::int32_t reserved3;
};
static_assert(sizeof(TopKColumnBlock) == 192);
static_assert(offsetof(TopKColumnBlock, secondLength) == 184);

// Followed by the names of the keys and of both columns, and by the bounds of the keys.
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
  std::int32_t order;  // 0: no scores, 1: number of rows, 2: statistic of the score column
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
  std::int64_t groups;  // number before the best ones were selected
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

// Followed by the items, each with its lists, and by the texts whose lengths are given here.
struct AggregateParms {
  static constexpr std::uint32_t kNoFilling = 0x1;      // don't fill gaps
  static constexpr std::uint32_t kOfTime = 0x4;         // steps of time, not of numbers; set by the server
  static constexpr std::uint32_t kWindowToDate = 0x8;   // windows begin with calendar periods
  static constexpr std::uint32_t kAnyMode = 0x10;       // return a mode even if all values are different
  static constexpr std::uint32_t kEachRow = 0x20;       // running totals for each row of a step
  static constexpr std::uint32_t kOwnPlace = 0x40;      // use the time of each row in its step
  static constexpr std::uint32_t kWithoutRow = 0x80;    // exclude the row itself from its window
  static constexpr std::uint32_t kInOrder = 0x100;      // use the order of the table's partitions
  static constexpr std::uint32_t kPartWindows = 0x200;  // include incomplete windows at the beginning

  Slot itemRecords;
  std::int32_t itemCount;  // 0 or less: all columns
  QJChar idVarName[36];
  QJChar idFormatName[36];
  QJChar intervalName[36];  // empty: numeric bins
  QJChar subIntervalName[36];
  std::int32_t reserved1;
  double binStart, binEnd;
  double subBinOffset, subBinWidth;
  std::int32_t alignType;  // middle, beginning, end
  std::int32_t reserved2;
  double idStart, idEnd;
  std::int32_t idStartUnits, idEndUnits;  // a character each
  QJChar windowBeforeName[36];
  QJChar windowAfterName[36];
  double windowBeforeBin, windowAfterBin;
  QJChar windowIntervalName[36];
  QJChar windowSubIntervalName[36];
  double windowBinStart, windowBinEnd;
  double windowSubBinOffset, windowSubBinWidth;
  std::int32_t idOffset;
  QJChar idOffsetIntervalName[36];
  std::int32_t reserved3;
  double idOffsetBinStart, idOffsetBinEnd;
  QJChar partialToDateName[36];
  std::uint32_t aggregateFlags;
  std::int32_t reserved4[8];
  std::int32_t intervalShift, windowShift;
  std::int32_t reserved5[7];
  double dateReference, dateReference2;
  std::int32_t reserved6[12];
  std::int32_t textLengths[8];  // characters
  std::int32_t edgeIdLength;
  std::int32_t reserved7;
  Slot edgeIdVarName;
  Slot texts[8];
};
static_assert(sizeof(AggregateParms) == 1840);
static_assert(offsetof(AggregateParms, binStart) == 592);
static_assert(offsetof(AggregateParms, windowIntervalName) == 960);
static_assert(offsetof(AggregateParms, partialToDateName) == 1448);
static_assert(offsetof(AggregateParms, intervalShift) == 1628);
static_assert(offsetof(AggregateParms, dateReference) == 1664);
static_assert(offsetof(AggregateParms, textLengths) == 1728);

// Followed by its percentiles, the value for missing statistics and eight texts.
struct AggItemParms {
  static constexpr std::int32_t kGivenMissing = 9;  // a missingType: the values below replace missing results

  QJChar varName[36];
  QJChar formatName[36];
  std::uint32_t aggregator;
  std::int32_t percentileCount;
  Slot percentiles;
  std::uint32_t compAggregator;
  std::int32_t compPercentileCount;
  Slot compPercentiles;
  std::int32_t missingType;
  std::int32_t reserved1;
  double doubleMissingValue;
  std::int32_t stringMissingLength;  // in characters, like those below
  std::int32_t reserved2;
  Slot stringMissingValue;
  std::int32_t aggregateFlags;
  std::int32_t reserved3[17];
  double rangeLow, rangeHigh;
  double threshold;
  std::int32_t reserved4[10];
  std::int32_t textLengths[8];
  std::int32_t reserved5[4];
  Slot texts[8];
};
static_assert(sizeof(AggItemParms) == 600);
static_assert(offsetof(AggItemParms, missingType) == 320);
static_assert(offsetof(AggItemParms, rangeLow) == 424);
static_assert(offsetof(AggItemParms, textLengths) == 488);
static_assert(offsetof(AggItemParms, texts) == 536);

}  // namespace zolt
#pragma GCC diagnostic pop
