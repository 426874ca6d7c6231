// Records of transformation requests in the wire format. They are followed by all texts whose lengths they
// contain, in one block, and by unused data.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Options for all transformations of a request.
struct TransRequestParms {
  std::int32_t nTrans;
  std::int32_t reserved1;
  std::int32_t pctlIterLimit;
  std::int32_t defaultNBins;  // number of small bins for supervised methods
  std::int32_t defaultBinningInit;
  std::int32_t reserved2;
  double pctlTolerance;  // ignored, because percentiles are exact
  double defaultSigLevel;
  std::uint8_t reserved3;
  std::uint8_t allVars;  // copy all columns into the new table
  std::uint8_t scoreTable;
  std::uint8_t wantBinDetails;
  std::uint8_t reserved4;
  std::uint8_t binMissing;  // bin 0 for values without a bin
  std::uint8_t keepEmptyBins;
  std::uint8_t reserved5;
  QJChar weightName[36];
  std::uint8_t hasStatistics;  // selects those below
  std::uint8_t statistics[6];  // in the order of the bits of Association
  std::uint8_t reserved6;
  double woeAdjust;
  std::uint8_t wantScoreCode;
  std::uint8_t reserved7;
  std::uint8_t codeFlags[3];
  std::uint8_t reserved8[3];
  std::int32_t lineSize;
  std::int32_t formatWidth;
  Slot varNames;
  std::int32_t nVarNames;
  std::int32_t varNamesLength;
  Slot specs;
};
static_assert(sizeof(TransRequestParms) == 248);
static_assert(offsetof(TransRequestParms, weightName) == 0x30);
static_assert(offsetof(TransRequestParms, woeAdjust) == 0xc8);
static_assert(offsetof(TransRequestParms, nVarNames) == 0xe8);

// One transformation. The numbers of methods are those in engines/transform/transformation.h.
struct TransSpecRequest {
  Slot name;
  std::int32_t nByteStrings;  // events of the targets
  std::int32_t nameLength;
  std::int32_t byteStringsLength;  // including all NULs
  std::int32_t reserved1;
  Slot byteStrings;
  std::int32_t imputeMethod;
  std::int32_t reserved2;
  double imputeValue;
  std::int32_t outlierMethod;
  std::int32_t outlierTreat;
  std::int32_t outlierLocType;
  std::int32_t outlierScaleType;
  double outlierIqrFactor;
  double outlierLowPerc;
  double outlierUppPerc;
  double outlierScaleConst;
  std::int32_t funcMethod;
  std::int32_t funcLocType;
  std::int32_t funcScaleType;
  std::int32_t reserved3;
  double funcLocLowPerc;
  double funcLocUppPerc;
  double funcScaleFactor;
  std::int32_t nFuncParms;
  std::int32_t reserved4;
  double funcParms[10];
  std::int32_t binningMethod;
  std::int32_t nBinsRequested;
  std::int32_t minNBins;
  std::int32_t maxNBins;
  std::int32_t treeBins;
  std::int32_t treeCriterion;
  std::int32_t reserved5[2];
  double sigLevel;
  Slot responseVars;
  std::int32_t nResponseVarNames;
  std::int32_t responseVarNamesLength;  // without the last NUL, like the next one
  Slot transVars;
  std::int32_t nTransVarNames;
  std::int32_t transVarNamesLength;
};
static_assert(sizeof(TransSpecRequest) == 296);
static_assert(offsetof(TransSpecRequest, outlierIqrFactor) == 0x40);
static_assert(offsetof(TransSpecRequest, funcParms) == 0x90);
static_assert(offsetof(TransSpecRequest, sigLevel) == 0x100);
static_assert(offsetof(TransSpecRequest, nTransVarNames) == 0x120);

// Lengths of the lists that contain the texts and numbers of all transformations.
struct tParmsBuf {
  std::int32_t reserved1;
  std::int32_t nChars;
  std::int32_t nInts;
  std::int32_t nBytes;
  std::int32_t nDoubles;
  std::int32_t reserved2;
  Slot pools[4];
};
static_assert(sizeof(tParmsBuf) == 56);

}  // namespace zolt
#pragma GCC diagnostic pop
