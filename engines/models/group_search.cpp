#include "engines/models/group_search.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engines/models/precise_models.h"
#include "host/api/missing.h"
#include "numeric/linear/constant_columns.h"
#include "numeric/linear/selection.h"
#include "numeric/linear/shifted_columns.h"
#include "numeric/linear/solvers.h"

namespace zolt {
namespace {

// Whether responses are counts or events whose mean falls towards 0 with the predictor, but never reaches it.
bool PredictsCount(const Family& family) {
  const bool isCount = family.kind == Family::kPoisson || family.kind == Family::kNegativeBinomial ||
                       family.kind == Family::kGeometric || family.kind == Family::kGeneralizedPoisson ||
                       family.HasEvents();
  return isCount && family.link.kind == Link::kLog;
}

}  // namespace

void GroupSearch::Begin(const ModelSums::Group& sums, const ClassColumns& classes) {
  model.counts = sums.counts;
  model.ranges = columns.ranges;
  model.isIn.assign(model.ranges.size(), true);
  model.likelihood.totals = sums.likelihood;
  std::vector<std::size_t> from = columns.from;
  from.push_back(0);  // the response
  const PackedShape ofColumns = ShapeOf(design, options, model.ranges);
  start = {.columns = Count(),
           .products = ProductsOf(sums, from, ofColumns),
           .hasIntercept = design.hasIntercept,
           .shape = ofColumns};
  ClearRoundingErrors(start, columns.shifts);
  FindStart();
  if (!MayBeIllConditioned(classes, Count())) return;
  LinearFit ofDesign = startFit;
  Unshift(ofDesign, columns.shifts);
  model.isIllConditioned = IsIllConditioned(design, classes, model, ofDesign);
}

void GroupSearch::Restart(const PreciseProblem& problem) {
  model.isFound = false;
  model.isIn.assign(model.ranges.size(), true);
  model.likelihood = {.steps = {}, .totals = model.likelihood.totals};
  preciseStart = &problem;
  FindStart();
}

bool GroupSearch::HasManyRows() const {
  const auto parameters = static_cast<double>(std::max<std::size_t>(used.size(), 1));
  return static_cast<double>(model.counts.used) / parameters > 100 * kPart;
}

void GroupSearch::Continue() {
  if (!search) return;
  if (!search->HasConverged() || beforeLimit || tried.contains(Attempt::WithinLimits)) return FindStart();
  tried.erase(Attempt::FromMean);  // a start that isn't possible for a sample may be possible for all rows
  search.emplace(std::vector(search->Best()), startLimits, shape);
}

LikelihoodPoint GroupSearch::Point() {
  if (!IsRunning()) return {};
  const std::vector<double>& parameters = search->Point();
  requested.assign(columns.from.size(), 0);
  for (std::size_t i = 0; i < used.size(); ++i) requested[PlaceInPoint(i)] = parameters[i];
  return {requested, HasScale() ? parameters.back() : part, IsPreliminary()};
}

void GroupSearch::ProcessSums(const LikelihoodSums& sums, bool isLate) {
  if (isLate) Stop(NewtonSearch::kTooLate);
  if (sums.rows == 0) Stop(NewtonSearch::kNoValue);  // the sample has no rows of this model
  if (IsRunning()) UpdateSearch(sums);
}

void GroupSearch::UpdateSearch(const LikelihoodSums& sums) {
  const double factor = -1 / Rows();  // the search minimizes
  std::vector<double> slopes, curvatures;
  for (std::size_t i = 0; i < used.size(); ++i) {
    const std::size_t column = PlaceInPoint(i);
    slopes.push_back(factor * sums.slopes[column]);
    ForPartners(i, [&](std::size_t j) {
      const std::size_t other = PlaceInPoint(j);
      curvatures.push_back(factor *
                           sums.shape.Get(sums.curvatures, std::int64_t(column), std::int64_t(other)));
    });
  }
  if (HasScale()) {
    slopes.push_back(factor * sums.scaleSlope);
    for (std::size_t i = 0; i < used.size(); ++i) {
      curvatures.push_back(factor * sums.mixed[PlaceInPoint(i)]);
    }
    curvatures.push_back(factor * sums.scaleCurvature);
  }
  const double value = factor * (sums.value + model.likelihood.totals.constant);
  search->Tell(std::isfinite(value) ? value : kMissing, slopes, curvatures);
  if (search->HasConverged() && (HasNoMaximum() || IsCertain())) search->Stop(NewtonSearch::kNoBottom);
  TryNext();
}

bool GroupSearch::Revise() {
  if (whole) return TestRemoved();
  if (!search || !(options.stayLevel || options.testEffects)) return false;
  LikelihoodFit& found = model.likelihood;
  found.isSeparated = likelihood.isRobust && IsSeparated();
  if (found.isSeparated) StoreResult();  // finds out which parameters diverge
  const bool mayTestDiverging = found.isSeparated && !IsMissing(found.logarithm);
  selected = model.isIn;
  if (options.stayLevel && (found.isSeparated || search->HasConverged())) {
    // Other clients expect that the effects of logistic models are all tested with the first fit. With few
    // rows or events, this can remove significant ones.
    const bool isRefitted = design.kind != ModelKind::Logistic || likelihood.isRobust;
    selected = Select(isRefitted ? 1 : std::numeric_limits<std::size_t>::max());
    if (selected != model.isIn && (keepsDiverging || !mayTestDiverging)) {
      model.isIn = selected;
      FindStart();
      return isRefitted;
    }
  }
  if (!mayTestDiverging) return false;
  if (options.testEffects) TestEffects(design, options, model);
  whole = model;
  whole->tests.resize(model.isIn.size(), {kMissing, kMissing});
  model.tests.clear();
  return RemoveFrom(0);
}

// Returns which effects remain after removing up to `most` that aren't significant.
std::vector<char> GroupSearch::Select(std::size_t most) const {
  std::vector<SelectableEffect> effects = SelectableEffects(design, model);
  for (std::size_t i = 0; i < effects.size(); ++i) effects[i].isRemovable &= !HasDiverging(design, model, i);
  const auto select = [&](const auto& information) {
    return SelectEffects(information, effects, model.counts.observationsUsed, *options.stayLevel,
                         LogPOfChiSquare, most);
  };
  return basis ? select(basis->DesignProblem(Information())) : select(Information());
}

// Effects with diverging parameters are tested by the likelihood of the model without them. Removes the next
// one, or when all are tested, the least significant one for good. If all of them stay, the other effects are
// selected. Some of these may only be significant without effects that have many levels, so they come second.
// Returns false if nothing is left to remove.
bool GroupSearch::RemoveFrom(std::size_t effect) {
  const std::vector<SelectableEffect> effects = SelectableEffects(design, *whole);
  const auto isIn = [this](std::size_t i) { return whole->isIn[i]; };
  const auto mayGo = [&](std::size_t i) {
    const ColumnRange& its = effects[i].columns;
    const auto needsIt = [&](const ColumnShift& shift) {
      return its.Has(shift.base) && !its.Has(shift.column);
    };
    return whole->Diverges(i) && effects[i].isRemovable && std::ranges::none_of(columns.shifts, needsIt) &&
           std::ranges::none_of(effects[i].removedAfter, isIn);
  };
  removed = effect;
  while (removed < effects.size() && !mayGo(removed)) ++removed;
  std::size_t gone = removed;
  double worst = std::log(options.stayLevel.value_or(1));
  for (std::size_t i = 0; i < effects.size() && removed == effects.size(); ++i) {
    const double logP = mayGo(i) ? LogPOfChiSquare(whole->tests[i].ss, whole->tests[i].df, 0, 0) : kMissing;
    if (logP > worst) worst = logP, gone = i;
  }
  if (gone == effects.size()) {
    if (selected == whole->isIn) return false;
    keepsDiverging = true;
    model.isIn = selected;
  } else {
    model.isIn = whole->isIn;
    model.isIn[gone] = false;
  }
  if (removed == effects.size()) whole.reset();
  FindStart();
  return true;
}

bool GroupSearch::TestRemoved() {
  if (removed == model.isIn.size()) return false;
  const std::int32_t df = whole->fit.rank - startFit.rank;
  const bool isKnown = !used.empty() && (search->HasConverged() || IsSeparated()) && !HasNoMaximum();
  if (isKnown && df > 0) {
    const double gain = whole->likelihood.logarithm + search->Value() * Rows();
    whole->tests[removed] = {static_cast<double>(df), std::max(2 * gain, 0.0)};
  }
  return RemoveFrom(removed + 1);
}

void GroupSearch::Finish() {
  if (whole) {
    model = std::move(*whole);
  } else {
    search ? StoreResult() : void(model.fit = std::move(startFit));
    if (options.testEffects) TestEffects(design, options, model);
  }
  if (!options.findLeverages) model.fit.shifted = nullptr;
}

// Whether all events or counts are predicted with certainty, as far as probabilities differ from 0.
bool GroupSearch::IsCertain() const {
  const double negligible = 1e-10 * model.likelihood.totals.weights;
  const bool isDiscrete = likelihood.family.PredictsProbability() || PredictsCount(likelihood.family);
  return likelihood.isRobust && isDiscrete && std::abs(search->Value()) * Rows() < negligible;
}

bool GroupSearch::IsSeparated() const {
  if (search->HowItEnded() != NewtonSearch::kNoBottom) return false;
  if (likelihood.family.PredictsProbability() || HasNoMaximum()) return true;
  if (tried.contains(Attempt::WithinLimits)) return !IsPreliminary();  // a mean is at its limit
  if (!likelihood.isRobust || !PredictsCount(likelihood.family)) return false;
  // While some means tend to 0, all else must have reached its maximum. At most all counts are certain.
  constexpr double kNegligible = 1e-7, kLeastValue = 0.01;
  const double gain = std::min(search->PossibleGain(), search->Value());
  return gain <= kNegligible * (search->Value() + kLeastValue);
}

void GroupSearch::StoreResult() {
  LikelihoodFit& found = model.likelihood;
  found = {.end = search->HowItEnded(),
           .steps = search->Steps(),
           .totals = found.totals,
           .isSeparated = IsSeparated()};
  const bool isAtLimit = HasNoMaximum() || tried.contains(Attempt::WithinLimits);
  // If all events are predicted with certainty, each step still removes most of what is left.
  const bool isSettled = search->PossibleGain() < 1e-3 * std::abs(search->Value());
  found.lacksErrors = found.isSeparated && !(likelihood.isRobust && isSettled && !isAtLimit);
  model.isFound = found.HasConverged() || found.isSeparated;
  if (model.isFound && !HasNoMaximum()) found.logarithm = -search->Value() * Rows();
  if (model.HasErrors()) {
    LeastSquaresProblem problem = Information();
    problem.hasIntercept = design.hasIntercept;
    std::vector<ColumnRange> ranges = RangesOf(model);
    if (HasScale()) ranges.push_back({Count(), 1});
    model.fit = FitLeastSquares(std::move(problem), ranges);
    if (basis) model.fit.variation = basis->DesignProblem(Information()).Variation();
  } else {
    model.fit = startFit;
  }
  if (HasScale()) ExtractScale();
  // Parameters that the likelihood doesn't determine still have estimates, but no standard errors.
  for (const std::size_t column : used) {
    const bool hasError = model.HasErrors() && (found.isSeparated || model.fit.isEstimated[column] == '1');
    if (!hasError) model.fit.Element(std::int64_t(column), std::int64_t(column)) = kMissing;
  }
  ToDesign(model.fit);
  if (found.isSeparated && model.HasErrors()) OmitDiverging();
}

// Converts a fit of the search's columns to those of the design, with the best parameters as estimates.
void GroupSearch::ToDesign(LinearFit& fit) const {
  double* const estimates = &fit.Element(Count(), 0);
  std::fill_n(estimates, Count(), 0.0);
  for (std::size_t i = 0; i < used.size(); ++i) estimates[used[i]] = search->Best()[i];
  fit.isEstimated = startFit.isEstimated;
  fit.dependentColumns = startFit.dependentColumns;
  fit.rank = startFit.rank;
  basis ? basis->ToDesign(fit) : Unshift(fit, columns.shifts);
}

// Removes the variances of parameters that diverge. At the end of the search, each step still multiplies
// these by e, while all others have reached their limit.
void GroupSearch::OmitDiverging() {
  constexpr double kGrowing = 1.01;
  const std::vector<double> before = Variances(search->LastHessian()), now = Variances(search->Hessian());
  for (std::int32_t i = 0; i < Count(); ++i) {
    const auto place = static_cast<std::size_t>(i);
    if (!(now[place] <= kGrowing * before[place])) model.fit.Element(i, i) = kMissing;
  }
  if (!basis && design.groups.keys.empty()) model.likelihood.certain = CertainLevels();
}

// The variances of the design's columns that result from these second derivatives, for a given scale. Missing
// if they are singular. A least squares fit would omit columns on which there is little information.
std::vector<double> GroupSearch::Variances(const std::vector<double>& hessian) const {
  std::vector<double> variances(columns.from.size(), kMissing), factor = hessian;
  if (hessian.empty() || !FactorDefinite(factor, used.size(), shape)) return variances;
  LinearFit fit = startFit;
  const auto covariance = [&](std::size_t i, std::size_t j) -> double& {
    return fit.Element(std::int64_t(used[i]), std::int64_t(used[j]));
  };
  const auto levels = static_cast<std::size_t>(shape.apart.count);
  for (std::size_t i = levels; i < used.size(); ++i) {
    std::vector<double> row(used.size());
    row[i] = 1;
    SolveFactored(factor, row, shape);
    for (std::size_t j = 0; j <= i; ++j) covariance(i, j) = row[j];
  }
  // Those of levels follow from the others, which takes less time if there are thousands.
  for (std::size_t i = 0; i < levels; ++i) {
    for (std::size_t j = fit.shape.apart.count > 0 ? i : 0; j <= i; ++j) {
      double sum = i == j ? 1 : 0;
      for (std::size_t k = levels; k < used.size(); ++k)
        sum -= hessian[shape.Place(std::int64_t(k), std::int64_t(i))] * covariance(k, j);
      covariance(i, j) = sum / hessian[i];
    }
  }
  ToDesign(fit);
  for (std::int32_t i = 0; i < Count(); ++i) variances[static_cast<std::size_t>(i)] = fit.Variance(i);
  return variances;
}

// Returns the columns of levels whose rows are all predicted with certainty, so that the last step has left
// less information on them.
std::vector<std::int32_t> GroupSearch::CertainLevels() const {
  constexpr double kVanishing = 0.5;
  const std::vector<double> before = InformationOn(search->LastHessian()),
                            now = InformationOn(search->Hessian());
  std::vector<std::int32_t> certain;
  for (std::size_t i = 0; i < model.ranges.size(); ++i) {
    const ModelEffect& effect = *design.effects.Effects()[i];
    const bool hasLevels = !effect.classVars.empty() && effect.contVars.empty();
    const ColumnRange& its = model.ranges[i];
    for (std::int32_t column = its.first; hasLevels && column < its.End(); ++column) {
      const auto place = static_cast<std::size_t>(column);
      if (now[place] < kVanishing * before[place]) certain.push_back(column);
    }
  }
  return certain;
}

// The second derivative by each column, also by those that depend on others.
std::vector<double> GroupSearch::InformationOn(const std::vector<double>& hessian) const {
  std::vector<double> sums(columns.from.size());
  const auto at = [&](std::size_t i, std::size_t j) {
    return hessian[shape.Place(std::int64_t(i), std::int64_t(j))];
  };
  for (std::size_t i = 0; i < used.size(); ++i) sums[used[i]] = at(i, i);
  for (const DependentColumn& each : startFit.dependentColumns) {
    const auto share = [&](std::size_t i) {
      return used[i] < each.coefficients.size() ? each.coefficients[used[i]] : 0;
    };
    double& sum = sums[static_cast<std::size_t>(each.column)];
    for (std::size_t i = 0; i < used.size(); ++i) {
      ForPartners(i, [&](std::size_t j) { sum += (i == j ? 1 : 2) * share(i) * share(j) * at(i, j); });
    }
  }
  return sums;
}

void GroupSearch::FindStart() {
  tried.clear();
  part = 0.5;
  beforeLimit.reset();
  if (preciseStart) basis.emplace(*preciseStart, RangesOf(model));
  startFit = basis ? basis->OrthogonalFit() : FitLeastSquares(start, RangesOf(model));
  used.clear();
  for (std::size_t i = 0; i < startFit.isEstimated.size(); ++i) {
    if (startFit.isEstimated[i] == '1') used.push_back(i);
  }
  if (used.empty()) return;
  // Levels of a class have no mixed second derivatives. If they come first, the decomposition takes little
  // work.
  const ColumnRange* const levels = basis ? nullptr : LargestClass(design, model.ranges);
  const auto isLevel = [&](std::size_t column) { return levels && levels->Has(std::int64_t(column)); };
  const auto others = std::stable_partition(used.begin(), used.end(), isLevel);
  shape.apart.count = static_cast<std::int32_t>(others - used.begin());
  firstPoint.clear();
  for (const std::size_t column : used) firstPoint.push_back(startFit.Estimates()[column]);
  startLimits = likelihood.limits;
  if (HasScale()) {
    constexpr double kInfinite = std::numeric_limits<double>::infinity();
    const double scale = FindScale(), unit = likelihood.family.HasScaleInUnits() ? std::min(scale, 1.0) : 1;
    // The initial scale of reweighted least squares may be that of outliers.
    const double smallest = (IsPreliminary() ? 1e-16 : 1e-8) * unit;
    startLimits.lower.assign(used.size() + 1, -kInfinite);
    startLimits.upper.assign(used.size() + 1, kInfinite);
    startLimits.lower.back() = smallest;
    const bool isBeta = likelihood.family.kind == Family::kBeta;
    if (likelihood.family.HasPrecision() && (likelihood.isRobust || !isBeta))
      startLimits.upper.back() = isBeta ? 1e12 : 1e8;
    firstPoint.push_back(std::clamp(scale, 2 * smallest, startLimits.upper.back()));
  }
  StartAt(firstPoint);
}

void GroupSearch::StartAt(std::vector<double> point) {
  NewtonSearch::Limits limits = startLimits;
  if (IsPreliminary()) {
    limits.mostSteps = limits.mostEvaluations;  // many outliers need many short steps
    limits.halvesSteps = !HasScale();
  }
  search.emplace(std::move(point), std::move(limits), shape);
}

double GroupSearch::FindScale() const {
  const LikelihoodTotals& totals = model.likelihood.totals;
  // From a large scale, the search takes too many steps for counts that vary less than under a Poisson
  // distribution, for example only between groups.
  const bool varyLittle = !(startFit.errorSS > totals.weights);
  if (likelihood.isRobust && PredictsCount(likelihood.family) && varyLittle) return 0;
  // The working response already has the variance relative to a Poisson distribution.
  if (likelihood.isRobust && likelihood.family.kind == Family::kGeneralizedPoisson)
    return 0.5 * std::log(std::max(startFit.errorSS / totals.weights, 1.0));
  return DetermineScale(likelihood.family, startFit.errorSS, totals.weights,
                        totals.responses / totals.weights);
}

// If all responses are exactly the predicted ones, the likelihood of continuous distributions grows without
// limit as the variance tends to 0. For the t distribution, most responses suffice.
bool GroupSearch::HasNoMaximum() const {
  if (IsRobustT()) return search->Best().back() < 2 * startLimits.lower.back();
  return beforeLimit && likelihood.family.kind != Family::kBetaBinomial &&
         search->Best().back() == LimitOfScale() && search->Value() < beforeLimit->Value();
}

bool GroupSearch::Try(Attempt attempt, std::vector<double> from) {
  if (from.empty() || !tried.insert(attempt).second) return false;
  StartAt(std::move(from));
  return true;
}

void GroupSearch::TryNext() {
  const NewtonSearch::End end = search->HowItEnded();
  if (end == NewtonSearch::kNoValue && Try(Attempt::FromMean, PointOfMean(search->Point()))) return;
  const bool isEarly = likelihood.isRobust && end == NewtonSearch::kNoBottom && !IsSeparated();
  switch (likelihood.family.kind) {
    // Newton's method needs a start near the maximum if there are outliers. Reweighted least squares doesn't,
    // but it is slow near the maximum.
    case Family::kT:
      if (IsPreliminary() && IsClose()) Try(Attempt::FromBest, search->Best());
      return;
    // If many counts are 0, the first steps may lead to means and variances so large that the likelihood
    // hardly depends on them.
    case Family::kGeneralizedPoisson: {
      constexpr double kHuge = 14;  // the variance is a trillion times the mean
      const bool isLost = end == NewtonSearch::kTooManySteps || search->Best().back() > kHuge;
      if (likelihood.isRobust && !IsRunning() && isLost) Try(Attempt::FromMean, PointOfMean(firstPoint));
      return;
    }
    // The search seems to diverge if the scale is far from its start: the dispersion of large counts, or the
    // precision of events that vary hardly more than under a binomial distribution.
    case Family::kNegativeBinomial:
      if (isEarly) Try(Attempt::FromBest, search->Best());
      return;
    // If events vary no more than that, the precision diverges.
    case Family::kBetaBinomial:
      if (isEarly && Try(Attempt::FromBest, search->Best())) return;
      if (beforeLimit || end == NewtonSearch::kNoBottom) TryLimitOfScale();
      return;
    case Family::kPoisson:
    case Family::kGeometric:
    case Family::kBinomial:
    case Family::kBinary: {
      const Link::Kind link = likelihood.family.link.kind;
      const bool isLimited = link == Link::kIdentity || (link == Link::kLog && likelihood.family.HasEvents());
      if (likelihood.isRobust && isLimited) TryWithinLimits();
      return;
    }
    default:
      if (likelihood.isRobust && HasScale()) TryLimitOfScale();
  }
}

// Fixes the scale where responses vary least, to find the other parameters. If one of these was diverging
// instead, the previous search is restored.
void GroupSearch::TryLimitOfScale() {
  if (IsRunning() || search->HasConverged() || HasNoMaximum()) return;
  if (beforeLimit) {
    search.emplace(*beforeLimit);
    return;
  }
  beforeLimit.emplace(*search);
  std::vector<double> from = search->Best();
  from.back() = LimitOfScale();
  Try(Attempt::LimitOfScale, std::move(from));
}

// Rows may have a mean at its limit, such as 0 without events, beyond which there is no likelihood. Newton's
// method gets stuck there. Preliminary searches approach it instead, each from the maximum of the one before.
void GroupSearch::TryWithinLimits() {
  if (IsRunning() || IsSeparated()) return;
  if (IsPreliminary()) {
    constexpr double kNear = 1e-8;
    if (search->HowItEnded() == NewtonSearch::kNoValue) return;
    if (part < kNear) return void(Try(Attempt::FromBest, search->Best()));
    part /= 10;
    return StartAt(search->Best());
  }
  if (search->HasConverged() && std::isfinite(search->PossibleGain())) return;
  if (!Try(Attempt::WithinLimits, PointOfMean(firstPoint, part)) && tried.contains(Attempt::FromBest)) {
    search->Stop(NewtonSearch::kNoBottom);
  }
}

// Replaces the coefficients by an intercept only, so that all rows have a valid mean, and at least `least`.
// Empty if there is no such point.
std::vector<double> GroupSearch::PointOfMean(std::vector<double> point, double least) const {
  const LikelihoodTotals& totals = model.likelihood.totals;
  const double all = design.trials ? totals.weightedTrials : totals.weights;
  const double mean = std::max(totals.responses / all, least);
  const double predictor = LinpFromInverseLink(likelihood.family.link, mean);
  if (!design.hasIntercept || IsMissing(predictor)) return {};
  // Coefficients of the shifted columns that represent the constant 1.
  std::vector<double> ofOne(columns.from.size());
  ofOne[0] = 1;
  for (const auto& [column, base, size] : columns.shifts) {
    if (column == 0) ofOne[static_cast<std::size_t>(base)] = size;
  }
  for (std::size_t i = 0; i < used.size(); ++i) point[i] = predictor * ofOne[used[i]];
  return point;
}

// Whether reweighted least squares has come near the maximum, or can't get nearer.
bool GroupSearch::IsClose() const {
  constexpr double kLittle = 0.001;  // gain per row
  if (search->HowItEnded() == NewtonSearch::kNoValue) return false;
  const double all = std::max(model.counts.observationsUsed, 1.0);
  return !IsRunning() || search->Steps().back().change * Rows() < kLittle * all;
}

// Returns a least squares problem with the estimates as its solution and with the same standard errors. The
// scale is the last column.
LeastSquaresProblem GroupSearch::Information() const {
  const std::vector<double>& hessian = search->Hessian();
  const std::vector<double>& best = search->Best();
  std::vector<std::size_t> places = used;
  if (HasScale()) places.push_back(columns.from.size());
  LeastSquaresProblem problem{
      .columns = Count() + (HasScale() ? 1 : 0), .products = {}, .shape = start.shape};
  const auto response = static_cast<std::size_t>(problem.columns);
  problem.products.resize(problem.shape.Place(problem.columns + 1, 0));
  const auto at = [&](std::size_t i, std::size_t j) -> double& {
    return problem.products[problem.shape.Place(std::int64_t(i), std::int64_t(j))];
  };
  for (std::size_t i = 0; i < places.size() && !hessian.empty(); ++i) {
    ForPartners(i, [&](std::size_t j) {
      const double product = Rows() * hessian[shape.Place(std::int64_t(i), std::int64_t(j))];
      at(places[i], places[j]) = product;
      at(response, places[i]) += product * best[j];
      if (j < i) at(response, places[j]) += product * best[i];
    });
  }
  for (std::size_t i = 0; i < places.size(); ++i) at(response, response) += at(response, places[i]) * best[i];
  return problem;
}

void GroupSearch::ExtractScale() {
  model.likelihood.scale = search->Best().back();
  if (!model.HasErrors()) return;
  LinearFit& fit = model.fit;
  const std::int32_t place = Count();
  const double variance = fit.Variance(place);
  model.likelihood.scaleError = variance > 0 ? std::sqrt(variance) : kMissing;
  const auto row = fit.matrix.begin() + fit.shape.Row(place);
  fit.matrix.erase(fit.matrix.begin() + fit.shape.Row(place + 1) + place);
  fit.matrix.erase(row, row + place + 1);
  fit.isEstimated.pop_back();
  fit.variation.pop_back();
  fit.columns = place;
}

}  // namespace zolt
