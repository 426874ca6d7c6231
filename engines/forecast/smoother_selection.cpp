#include "engines/forecast/smoother_selection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <set>

#include "engines/forecast/season.h"
#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestMonth = 31;

// Whether there are enough values for a model.
bool HasEnoughValues(const SmoothingModel& model, const ScaledValues& series, std::size_t season) {
  constexpr std::size_t kFewestForTrend = 5;
  if (model.hasTrend && series.known < kFewestForTrend) return false;
  return !model.isSeasonal || (season > 1 && CanShowSeason(series.values.size(), season));
}

double MeanSquareAhead(const FittedSmoother& fit, std::size_t known, std::size_t steps) {
  const ScaledValues& scaled = *fit.scaled;
  return fit.smoothing->MeanSquareAhead(known, steps, [&](double value) {
    const double whole = scaled.middle + scaled.scale * value;
    return fit.model->ofLogs ? std::exp(whole) : whole;
  });
}

}  // namespace

void Jump::Apply(std::span<double> values) const {
  for (double& value : values.first(begin)) {
    if (!IsMissing(value)) value = value * factor + height;
  }
}

void Jump::Undo(Forecast& forecast) const {
  for (const auto part : {&Forecast::predicted, &Forecast::lower, &Forecast::upper}) {
    for (double& value : std::span(forecast.*part).first(begin)) {
      if (!IsMissing(value)) value = (value - height) / factor;
    }
  }
  for (double& error : std::span(forecast.stdErr).first(begin)) {
    if (!IsMissing(error)) error /= factor;
  }
}

FittedSmoothers::FittedSmoothers(const Series& series, const ForecastOptions& options, std::size_t itsSteps)
    : covariates(series.covariates),
      steps(itsSteps),
      plain(series.values, false),
      patterns(1, {covariates.begin(), covariates.end()}) {
  const auto isPositive = [](double value) { return IsMissing(value) || value > 0; };
  if (options.season > 1 && std::ranges::all_of(series.values, isPositive)) {
    logs.emplace(series.values, true);
  }
  // If steps are shorter than an hour, a model without season is the best one for the next step, but not
  // for the next day. So the season isn't selected by the criterion.
  const bool isShort = options.longSeason > kLongestExactSeason;
  std::size_t season =
      isShort ? FindSeason(plain.values, std::array{options.season, options.longSeason}) : options.season;
  const bool canCompare = isShort || plain.values.size() > 2 * season;  // by the criterion
  const bool isShown = CanShowSeason(plain.values.size(), season);
  if (!canCompare && !(isShown && AreCyclesAlike(plain.values, season))) season = 1;
  const bool isOnce = season == 1 && plain.values.size() / 2 < options.season;
  if (isOnce && AddWave(options.season)) return;
  // Few values can't determine the weights of a trend, and parts of a day rise or fall with its hours.
  constexpr std::size_t kFew = 10;
  arePartOfDay = isOnce && options.longSeason > options.season;
  if (arePartOfDay || (options.season <= 1 && plain.known < kFew)) {
    arePartOfDay ? Add(kSmoothingModels[0], 1) : AddLevelOrLine();
    return;
  }
  for (const SmoothingModel& model : kSmoothingModels) {
    if (isShort && season > 1 && !model.isSeasonal) continue;
    if (!model.ofLogs || logs) Add(model, model.isSeasonal ? season : 1);
  }
  const bool isSeen = IsSeenInFewCycles(season);
  if (isSeen || !canCompare) {
    std::erase_if(all, [isSeen](const FittedSmoother& fit) { return fit.model->isSeasonal != isSeen; });
  }
  if (isShort || options.longSeason <= 1) return;
  const FittedSmoother& likeliest = Likeliest(true);
  if (likeliest.model->isSeasonal && likeliest.criterion < HUGE_VAL)
    Add(*likeliest.model, options.longSeason);
}

const FittedSmoother& FittedSmoothers::Best() const {
  return *std::ranges::min_element(all, {}, &FittedSmoother::criterion);
}

const FittedSmoother& FittedSmoothers::BestAhead() const {
  const auto withoutTrend = [](const FittedSmoother& fit) {
    return fit.model->hasTrend ? HUGE_VAL : fit.criterion;
  };
  const FittedSmoother &best = Best(), &other = *std::ranges::min_element(all, {}, withoutTrend);
  const bool isNewTrend = best.model->hasTrend && !IsExact(best) && ErrorsOf(best).HaveOutlierAmong(2, 1) &&
                          ErrorsOf(other).HaveOutlierAmong(2);
  return isNewTrend ? other : best;
}

Jump FittedSmoothers::FindJump(std::size_t afterDip) const {
  constexpr std::size_t kFewest = 6, kFewestAfter = 3;
  constexpr double kClearly = 10;  // difference of the criterion
  const FittedSmoother& best = Best();
  const std::size_t size = plain.values.size(), enough = std::max(kFewest, best.season);
  std::vector<double> errors(size);
  for (std::size_t i = 0; i < size; ++i) {
    const double error = best.scaled->values[i] - best.smoothing->Expected()[i];
    if (!IsMissing(error)) errors[i] = error;
  }
  const auto largest =
      afterDip > 0 ? errors.begin() + static_cast<std::ptrdiff_t>(afterDip)
                   : std::ranges::max_element(errors, {}, [](double error) { return std::abs(error); });
  const auto begin = static_cast<std::size_t>(largest - errors.begin());
  if (begin < enough || begin + kFewestAfter > size || 2 * enough > size) return {};
  const double ofJump = *largest, much = begin + enough > size ? 3 : 2;  // few values after it may not last
  // Models need some steps for the new level.
  for (auto next = largest; next != errors.end() && *next * ofJump >= 0; ++next) *next = 0;
  if (afterDip == 0 && !(std::abs(ofJump) > much * LargestOf(errors))) return {};
  std::vector<Covariate> withJump(covariates.begin(), covariates.end());
  Covariate& after = withJump.emplace_back(Covariate{std::vector<double>(size), std::vector<double>(size)});
  Jump jump;
  double least = best.criterion - kClearly;
  for (const bool lasts : {true, false}) {  // or fades, as after a campaign or an outage
    if (!lasts && jump.begin == 0) break;
    for (std::size_t i = begin; i < size; ++i)
      after.values[i] = lasts ? 1 : static_cast<double>(size - i) / static_cast<double>(size - begin);
    for (const SmoothingModel& model : kSmoothingModels) {
      // The season is that of the best model, which may have none.
      if (!model.isSeasonal || model.isDamped || (model.ofLogs && !logs)) continue;
      const ScaledValues& scaled = model.ofLogs ? *logs : plain;
      Smoothing smoothing({scaled.values, withJump}, {.hasTrend = model.hasTrend, .season = best.season});
      smoothing.Fit();
      // Without errors, nothing tells how much the new level will vary.
      const double rounding = static_cast<double>(scaled.known) * scaled.rounding * scaled.rounding;
      if (smoothing.SumOfSquares() <= rounding) return {};
      const double criterion = Criterion(smoothing, scaled);
      if (!(criterion < least)) continue;
      if (!lasts) return {};
      least = criterion;
      const double height = smoothing.LastCoefficient() * scaled.scale;
      jump = model.ofLogs ? Jump{.begin = begin, .factor = std::exp(height)}
                          : Jump{.begin = begin, .height = height};
    }
  }
  return jump;
}

FittedSmoothers::SlowChoice FittedSmoothers::FindSlow(const FittedSmoother& likeliest,
                                                      const ForecastOptions& options) {
  constexpr double kBetter = 0.9;
  constexpr double kChance = 0.7;    // what chance can do in a single period of so many steps
  constexpr double kSimpler = 0.95;  // models with fewer components are preferred
  constexpr double kGiant = 30;      // only a giant before causes such errors, and useless limits
  const std::size_t size = plain.values.size();
  const bool hasYears = options.year > 0 && static_cast<double>(size) >= options.year;
  const std::size_t first = hasYears ? size * 2 / 3 : size / 2;
  const std::size_t ahead = std::min(steps - size, (size - first) / 3);
  if ((options.year == 0 && !likeliest.model->hasTrend) || IsExact(likeliest) || ahead == 0) return {};
  if (hasYears) AddWaves(options.year, 2);
  if (options.firstDay && CanShowSeason(first, kLongestMonth)) AddMonth(*options.firstDay);
  double least = HUGE_VAL;
  std::size_t pattern = 0;
  const auto compare = [&](std::size_t season, std::size_t itsPattern, const SlowWeights& weights) {
    FittedSmoother fit = MakeSlow(season, itsPattern, weights);
    const double error = MeanSquareAhead(fit, first, ahead);
    if (error < kSimpler * least) least = error, slow = std::move(fit), pattern = itsPattern;
  };
  // The components first, and then the weights.
  for (const std::size_t season : std::set{std::size_t{1}, options.season, options.longSeason}) {
    if (season > 1 && !CanShowSeason(first, season)) continue;
    for (std::size_t i = 0; i < patterns.size(); ++i) compare(season, i, {0.01, 0.05});
  }
  if (!slow.smoothing) return {};  // nothing could be compared, since many values are missing
  for (const SlowWeights& weights : {SlowWeights{1e-4, 0}, {0.02, 0.2}})
    compare(slow.season, pattern, weights);
  const double ratio = least / MeanSquareAhead(likeliest, first, ahead);
  if (!(ratio < kBetter)) return {};
  slow.smoothing->Smooth();
  if (Variance(slow) * plain.scale * plain.scale > kGiant * least) return {};
  slow.criterion = Criterion(*slow.smoothing, plain);
  const double independent = static_cast<double>(size - first) / static_cast<double>(ahead);
  return {&slow, ratio < 1 - kChance / std::sqrt(independent)};
}

void FittedSmoothers::Add(const SmoothingModel& model, std::size_t season) {
  if (!HasEnoughValues(model, plain, season)) return;
  const ScaledValues& scaled = model.ofLogs ? *logs : plain;
  const SmoothingShape shape{model.hasTrend, model.isDamped, season};
  auto smoothing = std::make_unique<Smoothing>(Series{scaled.values, covariates}, shape);
  smoothing->Fit();
  const double criterion = Criterion(*smoothing, scaled);
  all.push_back({&model, season, &scaled, std::move(smoothing), criterion});
}

bool FittedSmoothers::AddWave(std::size_t season) {
  constexpr double kClearly = 4;  // the criterion for two more parameters
  if (plain.known < season * 3 / 4) return false;
  AddWaves(static_cast<double>(season), 1);
  FittedSmoother wave = MakeSteady(kSmoothingModels[3]);
  const auto isBetterThan = [&](const SmoothingModel& model) {
    const FittedSmoother other = MakeSteady(model);
    const double gain = static_cast<double>(plain.known) * (LogVariance(other) - LogVariance(wave));
    return gain > kClearly && !IsExact(other);
  };
  if (plain.known > wave.smoothing->Parameters() && isBetterThan(kSmoothingModels[0]) &&
      isBetterThan(kSmoothingModels[1])) {
    wave.criterion = Criterion(*wave.smoothing, plain);
    all.push_back(std::move(wave));
    return true;
  }
  patterns.pop_back();
  return false;
}

void FittedSmoothers::AddLevelOrLine() {
  constexpr std::size_t kFewest = 4;
  constexpr double kClearly = 0.6, kChance = 0.05;
  const SmoothingModel &level = kSmoothingModels[0], &line = kSmoothingModels[1],
                       &curve = kSmoothingModels[2];
  const auto squaresOf = [](const FittedSmoother& fit) { return fit.smoothing->SumOfSquares(); };
  if (plain.known >= covariates.size() + kFewest) {
    FittedSmoother trend = MakeSteady(line), fading = MakeSteady(curve);
    if (squaresOf(fading) < kClearly * squaresOf(trend)) trend = std::move(fading);
    double t;
    zqt(&t, kChance / 2, DegreesOfFreedom(trend));
    if (squaresOf(MakeSteady(level)) - squaresOf(trend) > t * t * Variance(trend)) {
      trend.criterion = Criterion(*trend.smoothing, plain);
      all.push_back(std::move(trend));
      return;
    }
  }
  Add(level, 1);
}

FittedSmoother FittedSmoothers::MakeSteady(const SmoothingModel& model) const {
  constexpr double kOfLevel = 0.75;  // a binary fraction, so that 1, 2, 3, 4 is continued with exactly 5
  constexpr double kFading = 0.8;
  const std::vector<Covariate>& pattern = model.isSeasonal ? patterns.back() : patterns.front();
  auto smoothing = std::make_unique<Smoothing>(Series{plain.values, pattern},
                                               SmoothingShape{model.hasTrend, model.isDamped});
  smoothing->SetWeights(kOfLevel, 0, model.isDamped ? kFading : 1);
  smoothing->Smooth();
  return {&model, 1, &plain, std::move(smoothing), HUGE_VAL};
}

FittedSmoother FittedSmoothers::MakeSlow(std::size_t season, std::size_t pattern,
                                         const SlowWeights& weights) const {
  const bool isSeasonal = season > 1 || pattern > 0;
  const SmoothingShape shape{.season = season, .usesAverages = true};
  auto smoothing = std::make_unique<Smoothing>(Series{plain.values, patterns[pattern]}, shape);
  smoothing->SetWeights(weights.first, weights.second);
  return {std::ranges::find(kSmoothingModels, isSeasonal, &SmoothingModel::isSeasonal), season, &plain,
          std::move(smoothing), HUGE_VAL};
}

bool FittedSmoothers::IsSeenInFewCycles(std::size_t season) const {
  constexpr std::size_t kFew = 4, kWeights = 2;  // of level and season
  const std::size_t parameters = season + kWeights + covariates.size();
  return plain.values.size() <= kFew * season && plain.known > parameters &&
         LogVariance(Likeliest(true)) < LogVariance(Likeliest(false)) &&
         FindSeason(plain.values, std::array{season}) > 1 && AreCyclesAlike(plain.values, season);
}

const FittedSmoother& FittedSmoothers::Likeliest(bool isSeasonal) const {
  return *std::ranges::min_element(all, {}, [isSeasonal](const FittedSmoother& fit) {
    return std::pair(fit.model->isSeasonal != isSeasonal, fit.criterion);
  });
}

void FittedSmoothers::AddWaves(double season, int count) {
  std::vector<Covariate>& pattern = patterns.emplace_back(patterns.front());
  for (int waves = 1; waves <= count; ++waves) {
    Covariate sine{{}, std::vector<double>(steps)}, cosine = sine;
    for (std::size_t i = 0; i < steps; ++i) {
      const double angle = 2 * std::numbers::pi * waves * static_cast<double>(i) / season;
      sine.values.push_back(std::sin(angle));
      cosine.values.push_back(std::cos(angle));
    }
    pattern.push_back(std::move(sine));
    pattern.push_back(std::move(cosine));
  }
}

void FittedSmoothers::AddMonth(std::int32_t firstDay) {
  std::vector<Covariate>& pattern = patterns.emplace_back(patterns.front());
  const std::size_t before = pattern.size();
  for (std::size_t day = 0; day < kLongestMonth; ++day)
    pattern.push_back({std::vector<double>(steps), std::vector<double>(steps)});
  for (std::size_t i = 0; i < steps; ++i) {
    const std::int32_t day = CalendarDateOf(firstDay + static_cast<std::int32_t>(i)).day;
    pattern[before + static_cast<std::size_t>(day) - 1].values[i] = 1;
  }
}

}  // namespace zolt
