#include "engines/transform/transformation.h"

#include <algorithm>
#include <array>

#include "engines/transform/value_steps.h"

namespace zolt {
namespace {

// Factors that make scales consistent with the standard deviation of a normal distribution.
double UsualFactor(ScaleType scale) {
  constexpr std::array kFactors{1.0, 1.0, 0.7413008347047398, 0.8862269254527579, 1.4826};
  return kFactors[static_cast<std::size_t>(scale)];
}

// If only the other measures have a factor, it applies to these, too.
void Complete(Measures& measures, double otherFactor, bool withScale) {
  if (measures.location == LocationType::None) measures.location = LocationType::Mean;
  if (measures.HasPercents()) {
    if (IsMissing(measures.lowPercent)) measures.lowPercent = 5;
    if (IsMissing(measures.highPercent)) measures.highPercent = 95;
  }
  if (!withScale) return;
  if (measures.scale == ScaleType::None) measures.scale = ScaleType::Deviation;
  if (IsMissing(measures.factor)) {
    const bool isSame = measures.scale != ScaleType::Deviation && !IsMissing(otherFactor);
    measures.factor = isSame ? otherFactor : UsualFactor(measures.scale);
  }
  if (measures.factor <= 0) measures.factor = 1;
}

void CompleteBounds(Transformation& t) {
  if (t.bounds == OutlierBounds::Open) {
    t.bounds = t.treatment == OutlierTreatment::None ? OutlierBounds::None : OutlierBounds::Iqr;
    t.iqrFactor = 1.5;
  }
  if (t.bounds == OutlierBounds::Iqr && !(t.iqrFactor > 0)) t.iqrFactor = 1.5;
  if (t.bounds == OutlierBounds::Percentile) {
    t.lowPercent = std::clamp(t.lowPercent, 0.0, 100.0);
    t.highPercent = std::clamp(t.highPercent, 0.0, 100.0);
    if (t.lowPercent == 0 && t.highPercent == 0) t.lowPercent = 5, t.highPercent = 95;
    if (!(t.lowPercent < t.highPercent)) t.bounds = OutlierBounds::None;
  }
  if (t.bounds == OutlierBounds::ZScore) {
    if (!(t.zScoreFactor > 0)) t.zScoreFactor = 2.5;
    Complete(t.zScore, t.functionMeasures.factor, true);
  } else {
    t.zScore = {};
  }
  if (t.bounds == OutlierBounds::None) {
    t.treatment = OutlierTreatment::None;
  } else if (t.treatment == OutlierTreatment::None) {
    t.treatment = OutlierTreatment::Trim;
  }
}

bool AreForBoxCox(const std::vector<double>& a) {
  if (a.size() < 2) return !a.empty();
  const bool rise = std::ranges::adjacent_find(a, [](double x, double y) { return !(x < y); }) == a.end();
  return rise && (a.size() != 3 || !(a[0] >= a[1] || a[2] > a[0] - a[1]));
}

void CompleteFunction(Transformation& t, double factorOfScores) {
  std::vector<double>& arguments = t.arguments;
  const bool hasNone = arguments.empty();
  switch (t.function) {
    case FunctionType::Open: t.function = FunctionType::None; break;
    case FunctionType::Center: Complete(t.functionMeasures, factorOfScores, false); break;
    case FunctionType::Standardize: Complete(t.functionMeasures, factorOfScores, true); break;
    case FunctionType::Range:
      if (arguments.size() != 2 || !(arguments[0] <= arguments[1])) arguments = {0, 1};
      break;
    case FunctionType::Power:
      if (hasNone) arguments = {2};
      break;
    case FunctionType::Log:
      if (hasNone || arguments[0] <= 0) arguments = {ValueStep::kNaturalBase};
      break;
    case FunctionType::BoxCox:
      if (!AreForBoxCox(arguments)) arguments = {2};
      break;
    default: break;
  }
  if (t.function != FunctionType::Center && t.function != FunctionType::Standardize) t.functionMeasures = {};
  if (t.function == FunctionType::Center) t.functionMeasures.scale = ScaleType::None;
}

}  // namespace

bool Transformation::NeedsQuantiles() const {
  return HasQuantileBins() || imputation == Imputation::Median || bounds == OutlierBounds::Iqr ||
         bounds == OutlierBounds::Percentile || zScore.NeedsQuantiles() || functionMeasures.NeedsQuantiles();
}

void Transformation::Complete() {
  if (imputation == Imputation::Open) imputation = Imputation::None;
  const double givenFactor = zScore.factor;  // before a default replaces it
  CompleteBounds(*this);
  CompleteFunction(*this, bounds == OutlierBounds::ZScore ? givenFactor : kMissing);
  const bool hasPhase = Imputes() || HasOutliers() || HasFunction();
  if (binning == Binning::Open) binning = hasPhase ? Binning::None : Binning::Bucket;
  if ((binning == Binning::Bucket || binning == Binning::Quantile) && bins <= 0) bins = 5;
  treeBins = std::max(treeBins, 0);
  if (treeCriterion == 0) treeCriterion = 2;
}

Status Transformation::Check(bool hasWeight) const {
  const auto isText = [](const qjVar* column) { return column->type != qjVar::kNumeric; };
  if (NeedsTarget() && targets.empty()) return ZOLT_E_TRANSFORM_TARGET_MISSING;
  if (binning == Binning::CutPoints) return ZOLT_E_BINNING_CUTS_MISSING;  // the protocol can't transmit any
  // Not implemented: it needs the frequencies of levels.
  if (binning == Binning::Groups) return ZOLT_E_BINNING_GROUPS;
  if (NeedsQuantiles() && hasWeight) return ZOLT_E_QUANTILES_WITH_WEIGHT;
  const bool hasOthers = Imputes() || HasOutliers() || HasFunction();
  if (NeedsLevels() && hasOthers) return ZOLT_E_TRANSFORM_LEVELS;
  if (HasBins() && statistics & Association::kF && std::ranges::any_of(targets, isText)) {
    return ZOLT_E_BINNING_F_RESPONSE;
  }
  if (NeedsEvents() && events.empty()) return ZOLT_E_EVENT_MISSING;
  if (NeedsEvents() && events.size() != targets.size()) return ZOLT_E_EVENT_COUNT;
  return {};
}

}  // namespace zolt
