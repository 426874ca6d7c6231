// Records of the model actions in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests a linear or generalized linear model.
struct QJPLIM_FITMODEL_PARMS {
  enum Flag : std::uint32_t {
    kNoIntercept = 0x1,
    kKeepLevelOrder = 0x2,   // of a binary response: the last level is the event
    kAsGeneralized = 0x4,    // for a binary or binomial response
    kLimits = 0x10,          // confidence limits
    kChiSquareTests = 0x20,  // instead of F tests
    kInKeyOrder = 0x40,
    kOptimization = 0x80,  // followed by options
    kScore = 0x100,
    kTotalLikelihood = 0x200,
    kGroupByGroup = 0x400,
    kChooseGrouping = 0x800,
    kRole = 0x1000,  // followed by the name of a variable
    kCopyAllColumns = 0x2000,
    kSelect = 0x4000,
    kShowSelected = 0x8000,
    kTestIntercept = 0x10000,
    kStore = 0x20000,
    kScoreCode = 0x40000,  // followed by options
    kUseMissing = 0x80000,
    kCopyNoSystemColumns = 0x100000,  // whose names begin and end with "_"
    kVarianceInflation = 0x200000,
  };

  std::int32_t modelNameLength;
  std::int32_t distribution;
  std::int32_t linkFunction;
  std::uint32_t fitModelFlags;
  std::int32_t testColumnLimit;
  std::uint32_t selectTables;  // 0: defaults of the model
  std::uint32_t excludeTables;
  std::uint32_t scoreVarFlags;
  std::int32_t classLevelTableLevels;  // maximum number of listed levels; negative: all
  std::int32_t effectCount;
  std::int32_t idVarCount;
  std::int32_t classVarCount;
  std::int32_t reserved;
  std::int32_t classVarsLength;  // in characters, like the next two
  std::int32_t classVarFormatNamesLength;
  std::int32_t idVarNamesLength;
  double alpha;
  QJChar modelName[64];
  QJChar responseVar[36];
  QJChar weightVar[36];
  QJChar freqVar[36];
  QJChar trialVar[36];
  QJChar offsetVar[36];
  Slot effects, classVars, classVarFormatNames, idVarNames;
  double validationSeed;
  double validationFraction;  // values above 1 are percentages
  double stayLevel;
};
static_assert(sizeof(QJPLIM_FITMODEL_PARMS) == 1104);
static_assert(offsetof(QJPLIM_FITMODEL_PARMS, alpha) == 64);
static_assert(offsetof(QJPLIM_FITMODEL_PARMS, responseVar) == 328);
static_assert(offsetof(QJPLIM_FITMODEL_PARMS, offsetVar) == 904);
static_assert(offsetof(QJPLIM_FITMODEL_PARMS, validationSeed) == 1080);

// Followed by the numbers of its variables.
struct QJPLIM_EFFECT_PARMS {
  std::int32_t varCount;
  std::int32_t crossedNum;
  Slot variables;
  std::int32_t effectNameLength;  // bytes
  char effectName[64];
  std::int32_t padding;
};
static_assert(sizeof(QJPLIM_EFFECT_PARMS) == 88);

// Options for the optimizer, for models and for objective functions of clients.
struct QJPLIM_OPTIMIZE_PARMS {
  static constexpr std::uint32_t kEstimatesOnly = 0x1;  // without covariance matrix
  static constexpr std::uint32_t kHistory = 0x2;
  // Use finite differences instead of derivatives of the program.
  static constexpr std::uint32_t kNoDerivatives = 0x4;
  static constexpr std::uint32_t kEmptyIsFine = 0x8;   // having no rows isn't an error
  static constexpr std::uint32_t kConstraints = 0x10;  // their number is in subAction of the header

  std::uint32_t optimizeFlags;
  std::int32_t technique;
  std::int32_t minimumIterations;
  std::int32_t reserved1;
  double maximumIterations;
  double maximumFunctionCalls;
  double maximumCPUTime;
  double functionTolerance;
  double gradientTolerance;
  double singular;
  double alpha;
  std::int32_t programLength;
  std::int32_t reserved2;
  Slot program, parameterNames;
  std::int32_t startingValueLists;
  std::int32_t parameterNamesLength;
  std::int32_t startingValueCount;  // including a missing value after each list
  std::int32_t reserved3;
  Slot startingValues;
  double defaultStart;
  std::int32_t nbest;  // number of start points to report; 0: all
  std::int32_t boundCount;
  Slot bounds;
};
static_assert(sizeof(QJPLIM_OPTIMIZE_PARMS) == 144);
static_assert(offsetof(QJPLIM_OPTIMIZE_PARMS, startingValues) == 112);
static_assert(offsetof(QJPLIM_OPTIMIZE_PARMS, boundCount) == 132);

// A bound for a single parameter.
struct BoundSpec {
  enum Kind : std::int32_t { kFixed, kBelow, kAtMost, kAbove, kAtLeast };

  char name[40];
  double value;
  std::int32_t kind;
  std::int32_t reserved;
};
static_assert(sizeof(BoundSpec) == 56);

// A bound for a linear combination of parameters. Followed by the factors and the names.
struct LinearConstraint {
  static constexpr std::int32_t kEqual = 0, kAtLeast = 4;  // any other: greater

  Slot names, coefficients;
  double value;
  std::int32_t kind;
  std::int32_t namesLength;  // in bytes; each name is terminated by a NUL
  std::int32_t termCount;
  std::int32_t reserved;
};
static_assert(sizeof(LinearConstraint) == 40);

// Requests an assessment of predictions: lift and classification measures.
struct QJPLIM_ASSESS_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // of the predictions; 0: all numeric columns
  std::int32_t assessFlags;
  std::int32_t reserved1;
  double tolerance;
  double cutStep;
  std::int32_t maxIterations;
  std::int32_t binCount;
  QJChar yVarName[36];
  QJChar yFormat[36];
  Slot events;
  std::int32_t eventCount;  // 0: the target is numeric
  std::int32_t eventBytes;
  std::int32_t reserved2[10];
};
static_assert(sizeof(QJPLIM_ASSESS_PARMS) == 392);
static_assert(offsetof(QJPLIM_ASSESS_PARMS, eventCount) == 344);

// Requests penalized splines for pairs of columns.
struct QJPLIM_PSPLINE_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns
  Slot xMin, xMax;
  double tolerance;  // of the search; for this and the next four, missing or 0 means the default
  double flatTolerance;
  double initialLambda;
  double initialStep;
  double stepGrowth;
  std::int32_t points;  // of each curve
  std::int32_t splines;
  std::int32_t order;
  std::int32_t diffOrder;
  std::int32_t maxIterations;
  std::int32_t boundCount;  // number of curves whose range follows
};
static_assert(sizeof(QJPLIM_PSPLINE_PARMS) == 96);
static_assert(offsetof(QJPLIM_PSPLINE_PARMS, points) == 72);

// Followed by the values of the curve, their x coordinates and the spline coefficients.
struct QJPLIM_PSPLINE {
  QJChar yName[36];
  QJChar xName[36];
  std::int64_t reserved1;
  double firstKnot;
  double xMax;
  double spacing;
  double criterion;
  double lambda;
  double rows;
  double meanSquare;  // of the residuals
  double freedom;
  double rSquare;
  std::int32_t points;
  std::int32_t coefficients;
  std::int32_t order;
  std::int32_t isExcluded;
  std::int32_t iterations;
  std::int32_t reserved2;
  Slot reserved3, y, x;
};
static_assert(sizeof(QJPLIM_PSPLINE) == 416);
static_assert(offsetof(QJPLIM_PSPLINE, points) == 368);

}  // namespace zolt
#pragma GCC diagnostic pop
