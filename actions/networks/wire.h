// Request record of the network action in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

struct ANNParms {
  enum Flag : std::int32_t {
    kTrain = 0x1,
    kScore = 0x2,
    kKeepTarget = 0x4,     // return the target instead of the prediction where rows have one
    kProbabilities = 0x8,  // return probabilities of all levels, each in a separate row
    kScoreCode = 0x10,
    kHistory = 0x20,
    kNoBiases = 0x40,
    kGoOn = 0x80,  // continue the training of a saved network
  };

  QJChar targetVarName[36];
  Slot inputVarNames;
  std::int32_t inputVarCount;
  std::int32_t inputVarNamesLength;  // in characters, like the other lengths of names
  Slot formatNames;
  std::int32_t formatNamesLength;
  std::int32_t reserved1;
  Slot nominalVarNames;
  std::int32_t nominalVarNamesLength;
  QJChar weightVarName[36];
  std::int32_t tempTableVarNamesLength;
  std::int32_t tempTableVarCount;
  std::int32_t reserved2;
  Slot tempTableVarNames;
  std::int32_t neuralFlags;
  std::int32_t missing;
  std::int32_t architecture;
  std::int32_t hiddenLayerCount;
  Slot hiddenUnits, hiddenActivationFunctions, hiddenCombineFunctions;
  std::int32_t targetActivationFunction;
  std::int32_t targetCombineFunction;
  std::int32_t errorFunction;
  std::int32_t retryCount;
  std::int32_t ANNCount;
  std::int32_t reserved3;
  double lowerBound;  // for this and the other numbers, missing means the default
  double upperBound;
  double step;
  double t;
  double delta;
  std::int32_t randomDistType;
  std::int32_t std;
  std::int32_t listNode;
  std::int32_t reserved4;
  double weightDecay;
  double biasValue;
  std::int32_t optFlags;
  std::int32_t tech;
  std::int32_t tlin;
  std::int32_t maxIter;
  std::int32_t maxFuncEval;
  std::int32_t reserved5;
  double seed;
  double fConv;
  double gConv;
  std::int32_t time;
  std::int32_t customNodeCount;
  Slot activationCustomUnits, combineCustomUnits;
  std::int32_t connFromCount;
  std::int32_t reserved6;
  Slot connFrom;
  std::int32_t connToCount;
  std::int32_t reserved7;
  Slot connTo;
  Slot scoreCodeOptions;
  std::byte rest[440];
};
static_assert(sizeof(ANNParms) == 1040);
static_assert(offsetof(ANNParms, weightVarName) == 188);
static_assert(offsetof(ANNParms, neuralFlags) == 352);
static_assert(offsetof(ANNParms, lowerBound) == 416);
static_assert(offsetof(ANNParms, seed) == 512);
static_assert(offsetof(ANNParms, scoreCodeOptions) == 592);

}  // namespace zolt
#pragma GCC diagnostic pop
