#include "engines/forecast/smoothing.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engines/forecast/season.h"
#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "numeric/linear/solvers.h"

namespace zolt {
namespace {

constexpr std::size_t kSteps = 8;  // whose products are summed together

// Vector of 4 numbers; rows of states consist of these.
using Vector4 = double __attribute__((vector_size(32), aligned(8), may_alias));
constexpr std::size_t Padded(std::size_t columns) { return (columns + 3) / 4 * 4; }

// Advances the states of all columns by one step. `errors` contains the new values and then their errors.
ZOLT_CLONES void Advance(double* states, std::size_t place, std::size_t width, double ofLevel, double ofTrend,
                         double ofSeason, double damping, double* errors) {
  for (std::size_t k = 0; k < width; k += 4) {
    Vector4& level = *reinterpret_cast<Vector4*>(states + k);
    Vector4& trend = *reinterpret_cast<Vector4*>(states + width + k);
    Vector4& season = *reinterpret_cast<Vector4*>(states + (2 + place) * width + k);
    Vector4& error = *reinterpret_cast<Vector4*>(errors + k);
    const Vector4 step = damping * trend, expected = level + step;
    error -= expected + season;
    level = expected + ofLevel * error;
    trend = step + ofTrend * error;
    season += ofSeason * error;
  }
}

// Adds the products of all pairs of columns, in the lower triangle. Four rows at once don't wait for each
// other's sums.
ZOLT_CLONES void AddProducts(const double* errors, std::size_t steps, std::size_t columns, double* products) {
  const std::size_t width = Padded(columns);
  for (std::size_t k = 0; k < width; k += 4) {
    for (std::size_t j = 0; j <= k; j += 4) {
      const auto sumOf = [&](std::size_t row) -> Vector4& {
        return *reinterpret_cast<Vector4*>(products + (k + row) * width + j);
      };
      Vector4 a = sumOf(0), b = sumOf(1), c = sumOf(2), d = sumOf(3);
      for (std::size_t step = 0; step < steps; ++step) {
        const double* const error = errors + step * width;
        const Vector4 others = *reinterpret_cast<const Vector4*>(error + j);
        a += error[k] * others;
        b += error[k + 1] * others;
        c += error[k + 2] * others;
        d += error[k + 3] * others;
      }
      sumOf(0) = a, sumOf(1) = b, sumOf(2) = c, sumOf(3) = d;
    }
  }
}

}  // namespace

Smoothing::Smoothing(const Series& itsSeries, const SmoothingShape& itsShape)
    : series(itsSeries),
      shape(itsShape),
      columns(1 + 1 + shape.hasTrend + (shape.usesAverages ? 0 : shape.season - 1) +
              series.covariates.size()),
      bounds(BoundsOf(shape)) {
  FindFilled();
  if (shape.usesAverages) averages = SeasonalAverages(series.values, shape.season);
}

void Smoothing::FindFilled() {
  isFilled.assign(shape.season, false);
  for (std::size_t i = 0; i < series.values.size(); ++i) {
    if (!IsMissing(series.values[i])) isFilled[lastFilled = i % shape.season] = true;
  }
  const auto filled = static_cast<std::size_t>(std::ranges::count(isFilled, true));
  idle = shape.season - std::max<std::size_t>(filled, 1);
}

Smoothing::Bounds Smoothing::BoundsOf(const SmoothingShape& shape) {
  constexpr double kLeast = 1e-4, kLeastDamping = 0.8, kMostDamping = 0.98;
  const double trend = shape.hasTrend ? 1 : 0, season = shape.season > 1 ? 1 : 0;
  return {{kLeast, 0, 0, shape.isDamped ? kLeastDamping : trend},
          {1 - kLeast, trend, season, shape.isDamped ? kMostDamping : trend}};
}

// Smooths the series from initial states of 0 and, in parallel, the response to each initial state and
// covariate. Least squares then gives their coefficients.
void Smoothing::FindStart(std::size_t begin, std::size_t end) {
  const std::size_t season = shape.season, width = Padded(columns);
  states.assign((2 + season) * width, 0);
  errors.resize(std::min(series.values.size() + kSteps, MostSearched()) * width);
  products.assign(width * width, 0);
  double* const trends = &states[width];
  double* const itsSeasons = trends + width;
  std::size_t column = 1;
  states[column++] = 1;
  if (shape.hasTrend) trends[column++] = 1;
  for (std::size_t i = 0; i < averages.size(); ++i) itsSeasons[i * width] = averages[i];
  for (std::size_t i = 0; i < season && averages.empty(); ++i) {
    if (i == lastFilled) continue;
    if (isFilled[i]) itsSeasons[i * width + column] = 1, itsSeasons[lastFilled * width + column] = -1;
    ++column;
  }
  for (std::size_t i = begin, place = begin % season; i < end;) {
    const std::size_t count = std::min(kSteps, end - i);
    double* const first = &errors[(i - begin) % MostSearched() * width];
    for (std::size_t step = 0; step < count; ++step, ++i) {
      double* const error = first + step * width;
      std::fill_n(error, width, 0.0);
      const bool isKnown = !IsMissing(series.values[i]);
      if (isKnown) {
        error[0] = series.values[i];
        for (std::size_t k = 0; k < series.covariates.size(); ++k)
          error[column + k] = -series.covariates[k].values[i];
      }
      const double damping = weights.damping;
      isKnown
          ? Advance(states.data(), place, width, weights.level, weights.trend, weights.season, damping, error)
          : Advance(states.data(), place, width, 0, 0, 0, damping, error);
      if (!isKnown) std::fill_n(error, width, 0.0);
      if (++place == season) place = 0;
    }
    AddProducts(first, count, columns, products.data());
  }
  Solve();
}

// Coefficients of linearly dependent states stay 0.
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

// Smooths the series from the initial states that Solve found.
template <typename Before>
void Smoothing::Run(std::size_t begin, const Before& before) {
  const std::size_t season = shape.season;
  auto next = solution.begin();
  level = *next++;
  trend = shape.hasTrend ? *next++ : 0;
  seasons = averages;
  seasons.resize(season);
  for (std::size_t i = 0; i < season && averages.empty(); ++i) {
    if (i == lastFilled) continue;
    seasons[i] = *next++;
    seasons[lastFilled] -= seasons[i];
  }
  expected.resize(series.values.size());
  sumOfSquares = 0;
  for (std::size_t i = begin, place = begin % season; i < series.values.size(); ++i) {
    before(i);
    const double step = weights.damping * trend;
    double ofCovariates = 0;
    auto coefficient = next;
    for (const Covariate& covariate : series.covariates) ofCovariates += *coefficient++ * covariate.values[i];
    expected[i] = level + step + seasons[place] + ofCovariates;
    const double error = IsMissing(series.values[i]) ? 0 : series.values[i] - expected[i];
    sumOfSquares += error * error;
    level += step + weights.level * error;
    trend = step + weights.trend * error;
    seasons[place] += weights.season * error;
    if (++place == season) place = 0;
  }
}

// Weights are searched with the latest values only, since earlier ones hardly change them.
std::size_t Smoothing::MostSearched() const { return kSteps * std::max<std::size_t>(250, shape.season); }

std::size_t Smoothing::FirstSearched() const {
  return series.values.size() - std::min(series.values.size(), MostSearched());
}

double Smoothing::Evaluate(const SearchParameters& wanted, std::size_t begin) {
  shares = wanted;
  const auto [ofLevel, ofTrend, ofSeason, damping] = shares;
  weights = {ofLevel, ofLevel * ofTrend, (1 - ofLevel) * ofSeason, damping};
  Smooth(begin);
  return sumOfSquares;
}

// Computes the derivatives of all errors with respect to the search parameters, without what the initial
// states can compensate for.
ZOLT_CLONES Smoothing::QuadraticModel Smoothing::FindQuadraticModel(std::size_t begin) const {
  const auto [share, trendShare, seasonShare, damping] = shares;
  const Vector4 inLevel{1}, inTrend{trendShare, share}, inSeason{-seasonShare, 0, 1 - share};
  double itsTrend = shape.hasTrend ? solution[1] : 0;
  Vector4 ofLevel{}, ofTrend{};
  // Derivatives with respect to the four search parameters.
  struct Derivatives {
    Vector4 now{};
  };
  std::vector<Derivatives> ofSeasons(shape.season), together(columns);
  Vector4 squares[4]{};
  const double* row = errors.data();
  for (std::size_t i = begin, place = begin % shape.season; i < series.values.size(); ++i) {
    ofTrend = damping * ofTrend + Vector4{0, 0, 0, itsTrend};
    ofLevel += ofTrend;
    itsTrend *= damping;
    if (!IsMissing(series.values[i])) {
      const double error = series.values[i] - expected[i];
      const Vector4 change = -(ofLevel + ofSeasons[place].now);
      ofLevel += weights.level * change + error * inLevel;
      ofTrend += weights.trend * change + error * inTrend;
      ofSeasons[place].now += weights.season * change + error * inSeason;
      itsTrend += weights.trend * error;
      for (std::size_t k = 0; k < 4; ++k) squares[k] += change[k] * change;
      for (std::size_t k = 0; k < columns; ++k) together[k].now += row[k] * change;
    }
    row += Padded(columns);
    if (++place == shape.season) place = 0;
  }
  QuadraticModel found;
  Vector4 slopes = together[0].now;
  for (std::size_t k = 1; k < columns; ++k) slopes += solution[k - 1] * together[k].now;
  std::array<std::vector<double>, 4> madeUp;
  for (std::size_t i = 0; i < 4; ++i) {
    for (std::size_t k = 1; k < columns; ++k) madeUp[i].push_back(together[k].now[i]);
    zchol2(static_cast<std::int32_t>(columns - 1), matrix.data(), madeUp[i].data());
    for (std::size_t k = 0; k <= i; ++k) {
      found.products[i][k] = found.products[k][i] =
          squares[i][k] - std::inner_product(madeUp[i].begin(), madeUp[i].end(), madeUp[k].begin(), 0.0);
    }
    found.slopes[i] = slopes[i];
  }
  return found;
}

void Smoothing::Fit() {
  // The sum of squares can have several local minima.
  constexpr SearchParameters kStarts[] = {
      {0.1, 0.05, 0.1, 0.95}, {0.8, 0.05, 0.1, 0.95}, {0.1, 0.05, 0.8, 0.95}, {0.8, 0.6, 0.8, 0.85}};
  constexpr std::size_t kTried = 2;
  std::array<Point, std::size(kStarts)> starts;
  std::ranges::transform(kStarts, starts.begin(), [this](SearchParameters at) {
    for (std::size_t i = 0; i < at.size(); ++i) at[i] = std::clamp(at[i], bounds.low[i], bounds.high[i]);
    return Point{Evaluate(at, FirstSearched()), at};
  });
  std::ranges::sort(starts);
  Point best = Search(starts[0]);
  for (std::size_t i = 1; i < kTried; ++i) best = std::min(best, Search(starts[i]));
  // The latest values of a long series hardly show rare events.
  const double ofLeast = FirstSearched() > 0 ? Evaluate(bounds.low, 0) : HUGE_VAL;
  if (Evaluate(best.second, 0) > ofLeast) Evaluate(bounds.low, 0);
}

// Levenberg-Marquardt: steps down as long as that improves the sum of squares.
Smoothing::Point Smoothing::Search(Point from) {
  constexpr double kExact = 1e-8;
  constexpr double kNoError = 1e-20;  // ends the search for a series without errors
  constexpr int kMostSteps = 50;
  auto& [least, at] = from;
  const std::size_t begin = FirstSearched();
  Evaluate(at, begin);
  QuadraticModel around = FindQuadraticModel(begin);
  double lambda = 1e-3;
  Effort effort;
  for (int step = 0; step < kMostSteps; ++step) {
    effort.Spend((series.values.size() - begin) * columns * columns);
    const auto [gain, next] = StepFrom(at, around, lambda);
    if (!(gain > kExact * (least + kNoError))) break;
    const double value = Evaluate(next, begin);
    const bool isLess = value < least;
    lambda *= isLess ? 0.1 : 10;
    if (!isLess) continue;
    from = {value, next};
    around = FindQuadraticModel(begin);
  }
  return from;
}

// Minimizes the quadratic model within the bounds by coordinate descent. Returns the expected gain and the
// new parameters. Larger values of `lambda`, the Levenberg-Marquardt parameter, give smaller steps.
Smoothing::Point Smoothing::StepFrom(const SearchParameters& from, const QuadraticModel& around,
                                     double lambda) const {
  constexpr int kMostRounds = 100;
  constexpr double kExact = 1e-7;
  SearchParameters at = from, slopes = around.slopes;
  double gain = 0, moved = 1;
  for (int round = 0; round < kMostRounds && moved > kExact; ++round) {
    moved = 0;
    for (std::size_t i = 0; i < at.size(); ++i) {
      const double steep = around.products[i][i] * (1 + lambda);
      if (!(steep > 0)) continue;
      const double slope = slopes[i] + lambda * around.products[i][i] * (at[i] - from[i]);
      const double move = std::clamp(at[i] - slope / steep, bounds.low[i], bounds.high[i]) - at[i];
      gain -= move * (2 * slope + steep * move);
      for (std::size_t k = 0; k < at.size(); ++k) slopes[k] += around.products[k][i] * move;
      at[i] += move;
      moved = std::max(moved, std::abs(move));
    }
  }
  return {gain, at};
}

void Smoothing::Smooth(std::size_t begin) {
  FindStart(begin, series.values.size());
  Run(begin, [](std::size_t) {});
}

double Smoothing::MeanSquareAhead(std::size_t known, std::size_t steps,
                                  const std::function<double(double)>& convert) const {
  constexpr std::size_t kPlaces = 100, kOverlap = 16;  // more would hardly tell more
  const std::size_t size = series.values.size();
  std::size_t distance = std::max((size - known) / kPlaces, steps / kOverlap) + 1;
  // The places are in all parts of the season.
  while (std::gcd(distance, shape.season) > 1) ++distance;
  Smoothing past = *this;
  if (shape.usesAverages) past.averages = SeasonalAverages(series.values.first(known), shape.season);
  const std::size_t first = shape.usesAverages ? 0 : known - std::min(known, MostSearched());
  past.FindStart(first, known);
  double sum = 0, count = 0;
  past.Run(first, [&](std::size_t begin) {
    if (begin < known || begin % distance != 0 || begin + steps > size) return;
    const std::vector<double> expectedAhead = past.ContinueFrom(begin, steps, 1).values;
    for (std::size_t i = 0; i < steps; ++i) {
      const double value = series.values[begin + i];
      if (IsMissing(value)) continue;
      const double error = convert(value) - convert(expectedAhead[i]);
      sum += error * error;
      ++count;
    }
  });
  return count > 0 ? sum / count : HUGE_VAL;
}

Smoothing::Outlook Smoothing::ContinueFrom(std::size_t begin, std::size_t steps, double share) const {
  Outlook ahead;
  const std::size_t season = shape.season;
  double fading = 0, power = 1, variance = 1;
  // A trend that was the same for all values is as uncertain as their mean change, and may end.
  constexpr double kMayEnd = 9;
  const bool isConstant = shape.hasTrend && !areWeightsFitted;
  const double fromTrend =
      isConstant ? kMayEnd * weights.level * weights.level / static_cast<double>(series.values.size()) : 0;
  Effort effort;
  for (std::size_t i = 1; i <= steps; ++i) {
    effort.Spend(5 + series.covariates.size());
    power *= weights.damping;
    fading += power;
    const std::size_t at = begin + i - 1;
    double ofCovariates = 0, fromCovariates = 0;
    auto coefficient = solution.end() - std::ssize(series.covariates);
    for (const auto& [values, variances] : series.covariates) {
      ofCovariates += *coefficient * values[at];
      fromCovariates += *coefficient * *coefficient * variances[at];
      ++coefficient;
    }
    ahead.values.push_back(level + fading * trend + seasons[at % season] + ofCovariates);
    ahead.variances.push_back(variance + fromTrend * fading * fading);
    ahead.fromCovariates.push_back(fromCovariates);
    const bool isSeason = season > 1 && i % season == 0;
    const double passedOn = weights.level + weights.trend * fading + (isSeason ? weights.season : 0);
    variance += passedOn * passedOn * (isSeason ? 1 : share);
  }
  return ahead;
}

}  // namespace zolt
