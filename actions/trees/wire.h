// Records of the tree actions in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests to grow a tree or a forest, or to score rows.
struct QJPLIM_DTREE_PARMS {
  enum Flag : std::uint32_t {
    kGrow = 0x1,
    kScore = 0x2,
    kSkipMissing = 0x4,  // exclude rows with missing values
    kAsTable = 0x10,     // return the tree, the scored rows, or both as tables
    kDontScore = 0x20,   // don't score the training rows
    kForest = 0x40,
    kTryAll = 0x80,       // try all groupings of levels; each branch must have the minimum number of rows
    kKeepTarget = 0x100,  // only score rows with a missing target
    kByGain = 0x200,
    kTables = 0x400,  // return statistics
    kScoreCode = 0x800,
    kProbabilities = 0x1000,  // return probabilities of all levels, each in a separate row
    kRegression = 0x2000,
    kKeepSmall = 0x4000,  // keep small branches after pruning; no split creates them
    // For our client:
    kPackTexts = 0x8000,         // return the texts of branches without padding
    kSeparateMissing = 0x10000,  // missing numbers get an interval of their own, below all others
  };

  Slot varNames;
  std::int32_t nVarNames;
  std::int32_t varNamesLength;  // in characters, like the other lengths of names
  QJChar targetVarName[36];
  Slot formatNames;
  std::int32_t formatNamesLength;
  std::int32_t reserved1;
  Slot nominalVarNames;
  std::int32_t nominalVarNamesLength;
  std::int32_t bins;
  std::int32_t maxLevel;
  std::int32_t maxBranches;
  std::int32_t perNodeBins;
  std::int32_t multiVar;
  std::int32_t leafSize;
  std::int32_t pruneTree;  // 0 no, 1 after growing, 2 while growing, 3 by information gain (our client)
  double confidence;
  double pruneThreshold;
  std::uint32_t treeFlag;
  std::int32_t reserved2;
  Slot unused1;
  std::int32_t nNodes;
  std::int32_t reserved3;
  Slot nodes;
  std::int32_t hasUploadedRows;
  std::int32_t reserved4;
  Slot unused2;
  std::int64_t uploadedRowLength;
  std::int32_t nUploadedRows;
  std::int32_t reserved5;
  Slot uploadedRows;
  std::int32_t rowOutput;
  std::int32_t reserved6;
  Slot scoreSummary;
  std::int32_t tempTableVarNamesLength;
  std::int32_t nTempTableVarNames;
  Slot tempTableVarNames;
  std::int32_t targetVarBins;
  std::int32_t treeTableNameLength;
  char treeTableName[256];
};
static_assert(sizeof(QJPLIM_DTREE_PARMS) == 600);
static_assert(offsetof(QJPLIM_DTREE_PARMS, confidence) == 216);
static_assert(offsetof(QJPLIM_DTREE_PARMS, uploadedRowLength) == 280);
static_assert(offsetof(QJPLIM_DTREE_PARMS, targetVarBins) == 336);

struct RandomForestOptions {
  enum Flag : std::uint32_t {
    kScore = 0x1,
    kTreeColumns = 0x2,  // return the prediction of each tree
    kTreeInfo = 0x4,
    kScoreCode = 0x8,
    kProbabilities = 0x10,  // return the vote shares of all levels, each in a separate row
    kNoErrors = 0x20,
    kAllRows = 0x40,  // use all rows for each tree
    kKeepTarget = 0x100,
  };

  std::uint32_t flags;
  std::int32_t nTree;
  std::int32_t m;
  std::int32_t reserved1;
  double bootstrap;
  double seed;
  std::int32_t nEvents;
  std::int32_t eventLength;  // bytes
  Slot event, eventWeights;
  std::int32_t reserved2[10];
};
static_assert(sizeof(RandomForestOptions) == 96);

// A node. Followed by its lists, whose lengths are in the record.
struct QJPLIM_DTREE_SUMMARY {
  std::int32_t nodeCount;
  std::int32_t treeDepth;
  std::int32_t level;
  std::int32_t nodeID;
  std::int32_t splitVariable;
  std::int32_t splitKind;  // 1 nominal, 2 interval
  std::int32_t splitColumnType;
  std::int32_t splitNameLength;
  QJChar splitName[36];
  std::int32_t nodeTypeLength;
  QJChar nodeType[36];
  std::int32_t children;
  Slot childIDs;
  std::int32_t rows;
  std::int32_t reserved1;
  double gain;
  std::int32_t targetLevels;
  std::int32_t reserved2;
  Slot probabilities;
  std::int32_t targetNameLength;
  QJChar targetName[36];
  std::int32_t predictedLevel;
  std::int32_t predictedTextLength;
  std::int32_t reserved3;
  Slot predictedText;
  std::int32_t parentID;
  std::int32_t parentNameLength;
  QJChar parentName[36];
  std::int32_t branchValues;
  std::int32_t reserved4;
  Slot branchLevels, branchTextLengths, branchTexts, branchLower, branchUpper;
  double mean;
  double deviation;
  double predictedLow;
  double predictedHigh;
  std::int32_t textWidth;  // of the texts of the branch; 0: they aren't padded
  std::int32_t targetTextWidth;
  std::int32_t targetTextsLength;
  std::int32_t reserved5;
  Slot targetTexts;
  std::int32_t targetBins;
  std::int32_t reserved6;
  Slot targetLower, targetUpper;
  std::int32_t missingTargets;
  std::int32_t reserved7;
  double worth;
};
static_assert(sizeof(QJPLIM_DTREE_SUMMARY) == 832);
static_assert(offsetof(QJPLIM_DTREE_SUMMARY, targetName) == 372);
static_assert(offsetof(QJPLIM_DTREE_SUMMARY, parentName) == 544);
static_assert(offsetof(QJPLIM_DTREE_SUMMARY, textWidth) == 768);
static_assert(offsetof(QJPLIM_DTREE_SUMMARY, missingTargets) == 816);

// Accuracy of a tree, and the lengths of the lists with the results of each row.
struct QJPLIM_DTREE_SCORESUMMARY {
  std::int64_t nRowsRead;
  std::int64_t nRowsScored;
  double scoreError;
  std::int32_t depth;
  std::int32_t reserved1;
  Slot lists1[6];
  std::int32_t nTargetBins;
  std::int32_t reserved2;
  Slot lists2[2];
  std::int32_t resultKind;
  std::int32_t reserved3;
  Slot tableName;
  std::int32_t tableNameLength;
  std::int32_t reserved4;
  Slot unused;
  std::int32_t reserved5;
  std::int32_t levelNameWidth;
};
static_assert(sizeof(QJPLIM_DTREE_SCORESUMMARY) == 144);
static_assert(offsetof(QJPLIM_DTREE_SCORESUMMARY, resultKind) == 104);

}  // namespace zolt
#pragma GCC diagnostic pop
