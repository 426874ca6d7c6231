#include "engines/forecast/smoothing.h"

#include <algorithm>
#include <cmath>

#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "numeric/linear/solvers.h"
#include "numeric/optimize/simplex.h"

namespace zolt {
namespace {

constexpr std::size_t kSteps = 8;  // whose errors are multiplied together

// Vectors of 4 numbers, which rows of states are made of.
using Four = double __attribute__((vector_size(32), aligned(8), may_alias));
constexpr std::size_t Padded(std::size_t columns) { return (columns + 3) / 4 * 4; }

// The states of all columns go one step on. `errors` has what comes, and then how far it was from expected.
ZOLT_CLONES void Follow(double* states, std::size_t place, std::size_t width, double ofLevel, double ofTrend,
                        double ofSeason, double damping, double* errors) {
  for (std::size_t k = 0; k < width; k += 4) {
    Four& level = *reinterpret_cast<Four*>(states + k);
    Four& trend = *reinterpret_cast<Four*>(states + width + k);
    Four& season = *reinterpret_cast<Four*>(states + (2 + place) * width + k);
    Four& error = *reinterpret_cast<Four*>(errors + k);
    const Four step = damping * trend, expected = level + step;
    error -= expected + season;
    level = expected + ofLevel * error;
    trend = step + ofTrend * error;
    season += ofSeason * error;
  }
}

// Adds the products of all pairs of columns, as far as they are below the diagonal.
ZOLT_CLONES void AddProducts(const double* errors, std::size_t steps, std::size_t columns, double* products) {
  const std::size_t width = Padded(columns);
  for (std::size_t k = 0; k < columns; ++k) {
    for (std::size_t j = 0; j <= k; j += 4) {
      Four& sum = *reinterpret_cast<Four*>(products + k * width + j);
      Four added = sum;
      for (std::size_t step = 0; step < steps; ++step) {
        const double* const error = errors + step * width;
        added += error[k] * *reinterpret_cast<const Four*>(error + j);
      }
      sum = added;
    }
  }
}

// Shares as points that need no bounds, as far apart as the first steps of a search.
constexpr double kStretch = 5;
double ToShare(double point) { return 1 / (1 + std::exp(-kStretch * point)); }
double PointOf(double share) { return std::log(share / (1 - share)) / kStretch; }

}  // namespace

Smoothing::Smoothing(const Series& itsSeries, const SmoothingShape& itsShape)
    : series(itsSeries),
      shape(itsShape),
      columns(1 + 1 + shape.hasTrend + (shape.season - 1) + series.helpers.size()) {}

// The level takes up a share of each error, the trend a share of that, and the season one of the rest.
Smoothing::Weights Smoothing::WeightsAt(const std::vector<double>& at) const {
  constexpr double kLeastDamping = 0.8, kMostDamping = 0.98;
  constexpr double kLeast = 1e-4;
  auto next = at.begin();
  Weights found{.level = kLeast + (1 - 2 * kLeast) * ToShare(*next++)};
  if (shape.hasTrend) {
    found.trend = found.level * ToShare(*next++);
    found.damping = 1;
  }
  if (shape.isDamped) found.damping = kLeastDamping + (kMostDamping - kLeastDamping) * ToShare(*next++);
  if (shape.season > 1) found.season = (1 - found.level) * ToShare(*next++);
  return found;
}

// Smooths the series from states of 0, and beside it what each state and helper adds for itself.
void Smoothing::FindStart(std::size_t begin) {
  const std::size_t season = shape.season, width = Padded(columns);
  states.assign((2 + season) * width, 0);
  errors.assign(kSteps * width, 0);
  products.assign(columns * width, 0);
  double* const trends = &states[width];
  double* const itsSeasons = trends + width;
  std::size_t column = 1;
  states[column++] = 1;
  if (shape.hasTrend) trends[column++] = 1;
  for (std::size_t i = 0; i + 1 < season; ++i, ++column) {  // their sum is 0
    itsSeasons[i * width + column] = 1;
    itsSeasons[(season - 1) * width + column] = -1;
  }
  const std::size_t size = series.values.size();
  for (std::size_t i = begin, place = begin % season; i < size;) {
    const std::size_t count = std::min(kSteps, size - i);
    for (std::size_t step = 0; step < count; ++step, ++i) {
      double* const error = &errors[step * width];
      std::fill_n(error, width, 0.0);
      const bool isKnown = !IsMissing(series.values[i]);
      if (isKnown) {
        error[0] = series.values[i];
        for (std::size_t k = 0; k < series.helpers.size(); ++k) error[column + k] = -series.helpers[k][i];
      }
      const double damping = weights.damping;
      isKnown
          ? Follow(states.data(), place, width, weights.level, weights.trend, weights.season, damping, error)
          : Follow(states.data(), place, width, 0, 0, 0, damping, error);
      if (!isKnown) std::fill_n(error, width, 0.0);
      if (++place == season) place = 0;
    }
    AddProducts(errors.data(), count, columns, products.data());
  }
  Solve();
}

// What depends on states before it stays 0.
void Smoothing::Solve() {
  constexpr double kDependent = 1e-11;
  const std::size_t n = columns - 1;
  matrix.clear();
  solution.assign(n, 0);
  for (std::size_t k = 1; k < columns; ++k) {
    const double* const row = &products[k * Padded(columns)];
    solution[k - 1] = -row[0];
    matrix.insert(matrix.end(), row + 1, row + k + 1);
  }
  for (std::size_t k = 0; k < n; ++k) {
    const double diagonal = matrix[k * (k + 3) / 2];
    zchol(static_cast<std::int32_t>(k), matrix.data(), kDependent * diagonal);
  }
  CholSol(matrix.data(), static_cast<std::int32_t>(n), solution.data(), 3);
}

// Weights are searched among the latest values: those of a longer past hardly change them.
std::size_t Smoothing::FirstSearched() const {
  constexpr std::size_t kMostSearched = 2000;
  return series.values.size() - std::min(series.values.size(), kMostSearched);
}

// From the states that were found.
void Smoothing::Run(std::size_t begin) {
  const std::size_t season = shape.season;
  auto next = solution.begin();
  level = *next++;
  trend = shape.hasTrend ? *next++ : 0;
  seasons.assign(season, 0);
  for (std::size_t i = 0; i + 1 < season; ++i) {
    seasons[i] = *next++;
    seasons[season - 1] -= seasons[i];
  }
  expected.resize(series.values.size());
  sumOfSquares = 0;
  for (std::size_t i = begin, place = begin % season; i < series.values.size(); ++i) {
    const double step = weights.damping * trend;
    double helped = 0;
    auto influence = next;
    for (const std::vector<double>& helper : series.helpers) helped += *influence++ * helper[i];
    expected[i] = level + step + seasons[place] + helped;
    const double error = IsMissing(series.values[i]) ? 0 : series.values[i] - expected[i];
    sumOfSquares += error * error;
    level += step + weights.level * error;
    trend = step + weights.trend * error;
    seasons[place] += weights.season * error;
    if (++place == season) place = 0;
  }
}

double Smoothing::Evaluate(const Weights& wanted, std::size_t begin) {
  weights = wanted;
  FindStart(begin);
  Run(begin);
  return sumOfSquares;
}

void Smoothing::Fit() {
  std::vector<double> best;
  double least = HUGE_VAL;
  for (const double start : {0.05, 0.3, 0.8}) {
    point.assign(1, PointOf(start));
    if (shape.hasTrend) point.push_back(PointOf(0.1));
    if (shape.isDamped) point.push_back(PointOf(0.7));
    if (shape.season > 1) point.push_back(PointOf(0.2));
    const double value = Evaluate(WeightsAt(point), FirstSearched());
    if (best.empty() || value < least) best = point, least = value;
  }
  point = best;
  constexpr double kRough = 1e-4;
  Search(kRough);
}

void Smoothing::Refine() {
  constexpr double kExact = 1e-8;
  Search(kExact);
}

void Smoothing::Search(double precision) {
  const std::size_t begin = FirstSearched();
  Effort effort;
  const auto evaluate = [&](const std::vector<double>& at, double& value) {
    constexpr double kNoError = 1e-20;  // so that a search ends where a series has none
    effort.Spend((series.values.size() - begin) * columns * columns);
    value = Evaluate(WeightsAt(at), begin) + kNoError;
    return true;
  };
  SimplexSearch search({.value = precision, .mostSteps = 300, .mostEvaluations = 300}, evaluate);
  search.Run(point);
  point = search.Best();
  Evaluate(WeightsAt(point), 0);
}

Smoothing::Outlook Smoothing::Continue(std::size_t steps) const {
  Outlook ahead;
  const std::size_t season = shape.season;
  double helped = 0;  // helpers stay as they were last
  for (std::size_t i = 0; i < series.helpers.size(); ++i) {
    helped += solution[solution.size() - series.helpers.size() + i] * series.helpers[i].back();
  }
  double fading = 0, power = 1, variance = 1;
  Effort effort;
  for (std::size_t i = 1; i <= steps; ++i) {
    effort.Spend(5);
    power *= weights.damping;
    fading += power;
    ahead.values.push_back(level + fading * trend + seasons[(series.values.size() + i - 1) % season] +
                           helped);
    ahead.variances.push_back(variance);
    const double passedOn =
        weights.level + weights.trend * fading + (season > 1 && i % season == 0 ? weights.season : 0);
    variance += passedOn * passedOn;
  }
  return ahead;
}

}  // namespace zolt
