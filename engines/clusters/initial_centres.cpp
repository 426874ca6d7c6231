/*
 * Picks k-means++ starting centres from a set of points. After each centre the squared distances
 * from the nearest one are updated, several candidates are drawn by them, and the candidate that
 * leaves the smallest sum becomes the next centre.
 */
#include "engines/clusters/initial_centres.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/interruption.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

// The number of candidates for each centre. The one that minimizes the sum of squared distances is taken.
std::size_t CandidatesOf(std::size_t count) {
  return 2 + static_cast<std::size_t>(std::log(static_cast<double>(count)));
}

double SquareOfDistance(std::span<const double> a, std::span<const double> b) {
  double sum = 0;
  for (std::size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

}  // namespace

std::size_t PointsToChooseFrom(std::size_t count, std::size_t dimension) {
  constexpr std::size_t kMoment = std::size_t{1} << 28, kFew = 1000, kForEach = 64;
  const std::size_t steps = count * CandidatesOf(count) * dimension;
  // For 8 centres in 10 dimensions there are 4 candidates and 320 steps per point, so the limit is
  // 1000 + 64 * 8 = 1512. The outer max ensures at least `count` points.
  return std::max(count, std::min(kMoment / steps, kFew + kForEach * count));
}

Centres ChooseInitialCentres(const Centres& points, std::size_t count, std::uint64_t seed) {
  if (points.Count() <= count) return points;
  std::uint64_t turn = fmix64(seed);
  // The upper 53 bits fit a double exactly and give values from 0 up to but not including 1.
  const auto draw = [&turn] { return static_cast<double>(fmix64(++turn) >> 11) * 0x1p-53; };
  // The squared distances from the nearest centre, now and with `point` as another centre.
  std::vector<double> squares(points.Count(), std::numeric_limits<double>::infinity());
  const auto squareWith = [&](std::size_t point, std::size_t i) {
    return std::min(squares[i], SquareOfDistance(points[i], points[point]));
  };
  Centres chosen(count, points.Dimension());
  // The first centre is simply the first point, so the order of `points` matters.
  for (std::size_t centre = 0, best = 0;; ++centre) {
    std::ranges::copy(points[best], chosen[centre].begin());
    if (centre + 1 == count) return chosen;
    double all = 0;
    for (std::size_t i = 0; i < squares.size(); ++i) all += squares[i] = squareWith(best, i);
    double least = std::numeric_limits<double>::max();
    for (std::size_t left = CandidatesOf(count); left > 0; --left) {
      CheckInterruption();
      // With squares 0, 4, 1 and a draw of 0.5, `rest` is 2.5 and the walk stops at the second
      // point. Points with square 0 are passed over unless the walk reaches the last one.
      double rest = draw() * all;
      std::size_t point = 0;
      while (point + 1 < squares.size() && rest >= squares[point]) rest -= squares[point++];
      double sum = 0;
      for (std::size_t i = 0; i < squares.size(); ++i) sum += squareWith(point, i);
      if (sum < least) least = sum, best = point;
    }
  }
}

}  // namespace zolt
