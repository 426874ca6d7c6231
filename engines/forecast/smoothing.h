// Exponential smoothing: a level, perhaps with a trend and a season, goes with the values of a series.
//
//   Smoothing months(series, {.hasTrend = true, .season = 12});
//   months.Fit();
//   const Smoothing::Outlook year = months.Continue(12);
//
// Its errors are linear in the states at the start and in the influence of other series. So only the weights
// need a search: least squares finds all the rest for them exactly. The search takes the steps of Gauss and
// Newton, which need few evaluations.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

namespace zolt {

struct SmoothingShape {
  bool hasTrend = false;
  bool isDamped = false;   // the trend fades
  std::size_t season = 1;  // steps until it begins again; 1: none
};

// Another series that explains a part of one, without gaps, for its steps and those ahead.
struct Helper {
  std::vector<double> values;
  std::vector<double> variances;  // 0 where the value is known
};

// Missing values are expected like others, but nothing follows from them.
struct Series {
  std::span<const double> values;
  std::span<const Helper> helpers{};
};

class Smoothing {
 public:
  struct Outlook {
    std::vector<double> values;
    std::vector<double> variances;    // in units of that of one error
    std::vector<double> fromHelpers;  // what those add that aren't known
  };

  Smoothing(const Series& itsSeries, const SmoothingShape& itsShape);

  void Fit();
  std::size_t Parameters() const { return WeightCount() + columns - 1 - idle; }
  double SumOfSquares() const { return sumOfSquares; }
  // Each value as those before it let expect.
  const std::vector<double>& Expected() const { return expected; }
  // Only a share of the steps may have values, and errors that go on.
  Outlook Continue(std::size_t steps, double share = 1) const;

 private:
  // What is searched, each within bounds: the weight of the level, the part of it that the trend takes up,
  // the part of the rest that the season does, and what is left of a trend after a step.
  using Shares = std::array<double, 4>;
  using Point = std::pair<double, Shares>;  // with its sum of squares, or what it gains
  struct Bounds {
    Shares low{}, high{};
  };
  struct Weights {
    double level, trend, season, damping;
  };
  // How the sum of squares changes near the shares: by x'Ax + 2b'x.
  struct Surroundings {
    std::array<Shares, 4> products{};
    Shares slopes{};
  };

  std::size_t WeightCount() const {
    return std::size_t{1} + shape.hasTrend + shape.isDamped + (shape.season > 1);
  }
  void FindFilled();
  std::size_t FirstSearched() const;
  static Bounds BoundsOf(const SmoothingShape& shape);
  double Evaluate(const Shares& wanted, std::size_t begin);
  void FindStart(std::size_t begin);
  void Solve();
  void Run(std::size_t begin);
  Surroundings LookAround(std::size_t begin) const;
  Point StepFrom(const Shares& from, const Surroundings& around, double caution) const;
  Point Search(Point from);

  const Series series;
  const SmoothingShape shape;
  const std::size_t columns;  // the series itself, each free state at the start, and each helper
  const Bounds bounds;
  // Steps of the season that never have a value stay neutral. All others add up to 0 by means of the last
  // one.
  std::vector<bool> isFilled;
  std::size_t lastFilled = 0, idle = 0;

  Shares shares{};
  Weights weights{};
  std::vector<double> states, errors, products, matrix, solution;
  std::vector<double> seasons, expected;
  double level = 0, trend = 0, sumOfSquares = 0;
};

}  // namespace zolt
