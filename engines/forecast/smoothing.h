// Exponential smoothing (Holt-Winters) of a time series: a level, optionally with a trend, a season and
// covariates.
//
//   Smoothing months(series, {.hasTrend = true, .season = 12});
//   months.Fit();
//   const Smoothing::Outlook year = months.Continue(12);
//
// Errors are linear in the initial states and in the coefficients of covariates. So only the smoothing
// weights are searched, by damped Gauss-Newton steps, which need few evaluations; least squares gives the
// rest exactly. Only long seasons, such as a day of minutes, begin with averages, because least squares would
// take hours.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "engines/forecast/season.h"

namespace zolt {

// The components of a model.
struct SmoothingShape {
  bool hasTrend = false;
  bool isDamped = false;   // the trend decreases exponentially
  std::size_t season = 1;  // length of the seasonal cycle in steps; 1: none
  // Whether the season begins with averages, which takes less time than least squares.
  bool usesAverages = season > kLongestExactSeason;
};

// A covariate: another series that explains part of this one. It has no gaps and includes the steps ahead.
struct Covariate {
  std::vector<double> values;
  std::vector<double> variances;  // 0 where the value is known
};

// The time series to be smoothed, and its covariates. Missing values have expected values like others, but
// don't change the states.
struct Series {
  std::span<const double> values;
  std::span<const Covariate> covariates{};
};

// An exponential smoothing model of one series.
class Smoothing {
 public:
  // The forecast for the steps after the series.
  struct Outlook {
    std::vector<double> values;
    std::vector<double> variances;       // relative to the error variance
    std::vector<double> fromCovariates;  // variance due to uncertain covariates
  };

  Smoothing(const Series& itsSeries, const SmoothingShape& itsShape);

  void Fit();
  // Uses these weights, and a trend that remains the same or fades by `damping`, instead of the best ones for
  // the next step. Smooth must follow.
  void SetWeights(double ofLevel, double ofSeason, double damping = 1) {
    weights = {ofLevel, 0, ofSeason, damping};
    areWeightsFitted = false;
  }
  void Smooth() { Smooth(0); }
  // The mean square of the errors of forecasts for so many steps, from many places after the first `known`
  // values. `convert` returns values in the unit of the errors.
  double MeanSquareAhead(std::size_t known, std::size_t steps,
                         const std::function<double(double)>& convert) const;
  std::size_t Parameters() const {
    return (areWeightsFitted ? WeightCount() : 0) + columns - 1 + averages.size() - idle;
  }
  double SumOfSquares() const { return sumOfSquares; }
  double LastCoefficient() const { return solution.back(); }  // of the covariates
  // One-step-ahead predictions.
  const std::vector<double>& Expected() const { return expected; }
  // `share` is the proportion of steps that have values, and therefore errors that accumulate.
  Outlook Continue(std::size_t steps, double share = 1) const {
    return ContinueFrom(series.values.size(), steps, share);
  }

 private:
  // The search parameters, each within bounds: the weight of the level; the trend's weight as a share of it;
  // the season's weight as a share of the rest; and the damping factor of the trend.
  using SearchParameters = std::array<double, 4>;
  using Point = std::pair<double, SearchParameters>;  // with its sum of squares, or its expected gain
  struct Bounds {
    SearchParameters low{}, high{};
  };
  // The smoothing weights of the states, and the damping factor of the trend.
  struct Weights {
    double level, trend, season, damping;
  };
  // Local quadratic model of the sum of squares: x'Ax + 2b'x.
  struct QuadraticModel {
    std::array<SearchParameters, 4> products{};
    SearchParameters slopes{};
  };

  std::size_t WeightCount() const {
    return std::size_t{1} + shape.hasTrend + shape.isDamped + (shape.season > 1);
  }
  void FindFilled();
  std::size_t MostSearched() const;
  std::size_t FirstSearched() const;
  static Bounds BoundsOf(const SmoothingShape& shape);
  double Evaluate(const SearchParameters& wanted, std::size_t begin);
  void Smooth(std::size_t begin);
  void FindStart(std::size_t begin, std::size_t end);
  void Solve();
  Outlook ContinueFrom(std::size_t begin, std::size_t steps, double share) const;
  // Calls `before` with each step, before the states change.
  template <typename Before>
  void Run(std::size_t begin, const Before& before);
  QuadraticModel FindQuadraticModel(std::size_t begin) const;
  Point StepFrom(const SearchParameters& from, const QuadraticModel& around, double lambda) const;
  Point Search(Point from);

  const Series series;
  const SmoothingShape shape;
  const std::size_t columns;  // the series itself, each free initial state, and each covariate
  const Bounds bounds;
  // Seasonal effects are 0 for steps that never have a value. The others sum to 0, which determines the last
  // one.
  std::vector<bool> isFilled;
  std::size_t lastFilled = 0, idle = 0;
  std::vector<double> averages;  // initial seasonal effects that least squares doesn't determine; often empty

  SearchParameters shares{};
  Weights weights{};
  bool areWeightsFitted = true;
  std::vector<double> states, errors, products, matrix, solution;
  std::vector<double> seasons, expected;
  double level = 0, trend = 0, sumOfSquares = 0;
};

}  // namespace zolt
