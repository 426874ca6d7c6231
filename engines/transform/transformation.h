// Transformations of columns: imputation, treatment of outliers, a function and binning, in this order. Each
// phase is optional. The values of the enumerations are part of the protocol.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <vector>

#include "engines/transform/association.h"
#include "host/api/missing.h"
#include "host/api/status.h"
#include "host/api/text.h"
#include "runtime/varlist/varlist.h"
#include "tables/columns/derived_format.h"

namespace zolt {

inline constexpr std::int32_t kNoPhase = 99;  // 0: default

enum class Imputation : std::int32_t { Open, Mean, Median, Value, Mode, Minimum, Maximum, None = kNoPhase };
enum class OutlierBounds : std::int32_t { Open, Iqr, Percentile, ZScore, None = kNoPhase };
enum class OutlierTreatment : std::int32_t { None, Trim, Winsor };
enum class LocationType : std::int32_t { None, Mean, Median, WinsorizedMean, TrimmedMean };
enum class ScaleType : std::int32_t { None, Deviation, Iqr, GiniDifference, Mad };
enum class FunctionType : std::int32_t {
  Open,
  Center,
  Standardize,
  Range,
  Power,
  Exp,
  Sqrt,
  Log,
  Inverse,
  ArcSin,
  Sinh,
  Cosh,
  Tanh,
  Abs,
  BoxCox,
  None = kNoPhase
};
enum class Binning : std::int32_t {
  Open,
  Bucket,
  BinLog,
  Quantile,
  Pkid,
  CutPoints,
  Groups,
  Mdlp,
  ChiSplit,
  Tree,
  ChiMerge,
  EChi2,
  Khiops,
  MonotoneEvidence,
  None = kNoPhase
};
// The small bins with which supervised methods begin.
enum class FirstBins : std::int32_t { Open, Bucket, Quantile, Exact };

// Measures of location and scale.
struct Measures {
  LocationType location = LocationType::None;
  ScaleType scale = ScaleType::None;
  double lowPercent = kMissing, highPercent = kMissing;  // of winsorized and trimmed means
  double factor = kMissing;                              // of the scale

  bool HasPercents() const { return location >= LocationType::WinsorizedMean; }
  bool NeedsQuantiles() const {
    return location >= LocationType::Median || scale == ScaleType::Iqr || scale == ScaleType::Mad;
  }
};

// One transformation of a request, for any number of columns.
struct Transformation {
  Text givenName;
  Text name;  // prefix of the results' names
  std::vector<const qjVar*> inputs;
  // For the first input, the second one and so on; the last one applies to all others.
  std::vector<const qjVar*> targets;
  std::vector<std::string> events;  // one for each target

  Imputation imputation = Imputation::None;
  double imputedValue = kMissing;

  OutlierBounds bounds = OutlierBounds::None;
  OutlierTreatment treatment = OutlierTreatment::None;
  double iqrFactor = 0;
  double lowPercent = 0, highPercent = 0;
  Measures zScore;
  double zScoreFactor = 0;  // multiplied with the factor of the scale

  FunctionType function = FunctionType::None;
  Measures functionMeasures;
  std::vector<double> arguments;

  Binning binning = Binning::None;
  std::int64_t bins = 0;
  std::int64_t leastBins = 1, mostBins = std::numeric_limits<std::int32_t>::max();
  FirstBins firstBins = FirstBins::Bucket;
  std::int64_t firstBinCount = 100;
  bool keepsEmptyBins = false;  // for supervised methods
  double significance = 0.05;
  std::int32_t treeBins = 0;
  std::int32_t treeCriterion = 0;  // 1: gain; 2: gain ratio

  std::uint32_t statistics = 0;  // of Association
  double adjustment = 0.5;

  Status reason;  // if it is excluded

  bool IsActive() const { return reason.Ok(); }
  bool Imputes() const { return imputation != Imputation::None; }
  bool ImputesValue() const { return imputation == Imputation::Value; }
  bool ImputesOther() const { return Imputes() && !ImputesValue(); }
  bool HasOutliers() const { return bounds != OutlierBounds::None; }
  bool HasFunction() const { return function != FunctionType::None; }
  bool HasBins() const { return binning != Binning::None; }
  ValueRelation RelationOfResult() const {
    return HasFunction() || HasBins() ? ValueRelation::None : ValueRelation::Value;
  }
  bool BinsByClass() const { return HasBins() && binning >= Binning::Groups; }
  bool NeedsTarget() const { return BinsByClass() || (HasBins() && statistics != 0); }
  // Returns whether the distinct values of its inputs are needed.
  bool NeedsLevels() const {
    return imputation == Imputation::Mode || binning == Binning::BinLog || binning == Binning::Groups ||
           (BinsByClass() && firstBins == FirstBins::Exact);
  }
  bool NeedsClasses() const {
    return BinsByClass() || (HasBins() && (statistics & Association::kOfClasses) != 0);
  }
  bool CountsEvents() const { return HasBins() && (statistics & Association::kOfEvents) != 0; }
  bool NeedsEvents() const { return CountsEvents() || binning == Binning::MonotoneEvidence; }
  bool NeedsQuantiles() const;
  bool HasQuantileBins() const {  // at least as small bins
    return binning == Binning::Quantile || binning == Binning::Pkid ||
           (BinsByClass() && firstBins == FirstBins::Quantile);
  }

  // Replaces missing or invalid parameters by defaults.
  void Complete();
  // Returns an error if the transformation is impossible whatever its columns.
  Status Check(bool hasWeight) const;
};

}  // namespace zolt
