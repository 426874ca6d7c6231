// Request record of the rules action.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Supports are numbers of transactions, or shares of the number of rows of the most frequent item. Upper
// bounds are exclusive. A missing number or a size of 0 means no bound.
struct ARMParms {
  enum Flag : std::uint32_t {
    kFractions = 0x1,
    kItemsetTable = 0x2,
    kRuleTable = 0x4,
    kSequenceTable = 0x8,
    kSkipMissing = 0x10,
    kRules = 0x20,
    kSequences = 0x40,
    kFirstTimes = 0x80,  // use only the first occurrence of an item
    kSkipMissingTimes = 0x100,
    kScoreItemsets = 0x200,
    kScoreRules = 0x400,
    kScoreSequences = 0x800,
    kWithoutGaps = 0x1000,  // no other items between those of a sequence
    kWholeSequences = 0x2000,
    kPaddedNumbers = 0x8000,    // in column names
    kFittingSupport = 0x20000,  // chosen from the data
    kShortestRules = 0x10000,   // without rules for which a shorter one has the same confidence
    kRaisesSupport = 0x40000,   // if there are too many results
    kLimitsSize = 0x80000,      // with kRaisesSupport, if a higher support leaves nothing of interest
  };

  QJChar itemName[36];
  QJChar itemFmtName[36];
  QJChar tranName[36];
  QJChar tranFmtName[36];
  std::int32_t minNumItems;
  std::int32_t maxNumItems;
  double minSupport;
  double maxSupport;
  std::int32_t nBatchNodes;
  QJChar freqName[36];
  QJChar weightName[36];
  std::int32_t weightItemAgg;
  std::int32_t weightAgg;
  std::int32_t reserved1;
  double minScore;
  double maxScore;
  char itemsetTblName[256];
  QJChar ruleFreqName[36];
  QJChar ruleWeightName[36];
  std::int32_t ruleWeightItemAgg;
  std::int32_t ruleWeightAgg;
  double ruleMinScore;
  double ruleMaxScore;
  double ruleMinConf;
  double ruleMaxConf;
  std::int32_t ruleMinNumLHS;
  std::int32_t ruleMaxNumLHS;
  std::int32_t ruleMinNumRHS;
  std::int32_t ruleMaxNumRHS;
  std::int32_t sequMinNumItems;
  std::int32_t sequMaxNumItems;
  QJChar sequFreqName[36];
  QJChar sequWeightName[36];
  std::int32_t sequWeightItemAgg;
  std::int32_t sequWeightAgg;
  QJChar timeName[36];
  std::int32_t sequWindowAgg;
  std::int32_t reserved2;
  double sequMinScore;
  double sequMaxScore;
  double sequMinDuration;
  double sequMaxDuration;
  double sequMinWindow;  // largest gap between items of the same set
  double sequMaxWindow;  // largest gap between successive items
  double sequMinSupport;
  double sequMaxSupport;
  std::int32_t sequItemsetFilter;
  std::uint32_t flags;
  Slot itemKey;
  std::byte reserved3[88];
  std::int32_t itemKeyLen;  // bytes after the record, from clients of level 4 on
  std::byte reserved4[156];
  std::int32_t sequTimeAgg;
  std::int32_t smallSetSupport;  // minimum support if kLimitsSize has an effect; minSupport can be higher
  std::byte reserved5[216];
};
static_assert(sizeof(ARMParms) == 2528);
static_assert(offsetof(ARMParms, minSupport) == 584);
static_assert(offsetof(ARMParms, weightItemAgg) == 892);
static_assert(offsetof(ARMParms, ruleFreqName) == 1176);
static_assert(offsetof(ARMParms, ruleMinNumLHS) == 1504);
static_assert(offsetof(ARMParms, timeName) == 1824);
static_assert(offsetof(ARMParms, sequMinScore) == 1976);
static_assert(offsetof(ARMParms, flags) == 2044);
static_assert(offsetof(ARMParms, itemKeyLen) == 2144);
static_assert(offsetof(ARMParms, sequTimeAgg) == 2304);

// Labels of the support and the number of items that were chosen, in the summary for clients that let the
// support rise.
inline constexpr TextView kMinimumSupport = U"Minimum support", kMaximumSize = U"Maximum size";

}  // namespace zolt
#pragma GCC diagnostic pop
