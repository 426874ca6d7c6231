// Exponential smoothing: a level, perhaps with a trend and a season, goes with the values of a series.
//
//   Smoothing months(series, {.hasTrend = true, .season = 12});
//   months.Fit();
//   months.Refine();
//   const Smoothing::Outlook year = months.Continue(12);
//
// Its errors are linear in the states at the start and in the influence of other series. So only the weights
// need a search: least squares finds all the rest for them exactly.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

struct SmoothingShape {
  bool hasTrend = false;
  bool isDamped = false;   // the trend fades
  std::size_t season = 1;  // steps until it begins again; 1: none
};

// Missing values are expected like others, but nothing follows from them.
struct Series {
  std::span<const double> values;
  std::span<const std::vector<double>> helpers{};  // other series that explain a part of it, without gaps
};

class Smoothing {
 public:
  struct Outlook {
    std::vector<double> values;
    std::vector<double> variances;  // in units of that of one error
  };

  Smoothing(const Series& itsSeries, const SmoothingShape& itsShape);

  void Fit();     // well enough to compare models
  void Refine();  // to all digits that matter, after that
  std::size_t Parameters() const { return WeightCount() + columns - 1; }
  double SumOfSquares() const { return sumOfSquares; }
  // Each value as those before it let expect.
  const std::vector<double>& Expected() const { return expected; }
  Outlook Continue(std::size_t steps) const;

 private:
  struct Weights {
    double level = 0, trend = 0, season = 0, damping = 0;
  };

  std::size_t WeightCount() const {
    return std::size_t{1} + shape.hasTrend + shape.isDamped + (shape.season > 1);
  }
  Weights WeightsAt(const std::vector<double>& at) const;
  double Evaluate(const Weights& wanted, std::size_t begin);
  std::size_t FirstSearched() const;
  void Search(double precision);
  void FindStart(std::size_t begin);
  void Solve();
  void Run(std::size_t begin);

  const Series series;
  const SmoothingShape shape;
  const std::size_t columns;  // the series itself, each free state at the start, and each helper

  std::vector<double> point;  // of the search, which has no bounds
  Weights weights;
  std::vector<double> states, errors, products, matrix, solution;
  std::vector<double> seasons, expected;
  double level = 0, trend = 0, sumOfSquares = 0;
};

}  // namespace zolt
