/*
 * Computes the distance or similarity of points by a measure chosen at run time. One template
 * handles a fixed number of points at once: ComputeDist instantiates it for a single point,
 * PointBlock::FindDistances for a whole block, so both perform the same operations in the same
 * order for each point. ComputeSimilarity builds on ComputeDist and converts its result to a
 * number that falls as the distance grows.
 */
#include "numeric/statistics/distances.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/clones.h"

namespace zolt {
namespace {

// Distances between a point and `kPoints` others, whose coordinates are `stride` apart.
template <std::size_t kPoints>
[[gnu::always_inline]] inline void Find(std::size_t dimension, const double* x, const double* points,
                                        Distance kind, double* distances) {
  double sums[kPoints]{};
  const auto add = [&](auto term) {
    for (std::size_t i = 0; i < dimension; ++i) {
      // The values of one coordinate are adjacent for all points of a block, so this loop runs
      // over consecutive numbers. With a single point the layout is that of a plain array.
      for (std::size_t k = 0; k < kPoints; ++k) sums[k] = term(sums[k], x[i], points[i * kPoints + k]);
    }
    std::copy_n(sums, kPoints, distances);
  };
  const auto fromProducts = [&](auto distance) {
    double squares[kPoints]{}, own = 0;
    for (std::size_t i = 0; i < dimension; ++i) {
      own += x[i] * x[i];
      for (std::size_t k = 0; k < kPoints; ++k) {
        const double y = points[i * kPoints + k];
        sums[k] += x[i] * y;
        squares[k] += y * y;
      }
    }
    for (std::size_t k = 0; k < kPoints; ++k) distances[k] = distance(sums[k], own, squares[k]);
  };
  switch (kind) {
    case Distance::Euclidean:
    case Distance::Squared:
      add([](double sum, double a, double b) { return sum + (a - b) * (a - b); });
      // `add` has already stored the sums, so only the Euclidean distance has to replace them by
      // their roots.
      if (kind == Distance::Squared) break;
      for (std::size_t k = 0; k < kPoints; ++k) distances[k] = std::sqrt(sums[k]);
      break;
    case Distance::CityBlock:
      add([](double sum, double a, double b) { return sum + std::abs(a - b); });
      break;
    case Distance::Chebyshev:
      add([](double most, double a, double b) { return LargerGap(most, a - b); });
      break;
    case Distance::Cosine:
      fromProducts([](double xy, double xx, double yy) {
        const double lengths = std::sqrt(xx * yy);
        // A point at the origin has no direction; the distance is 0 then instead of the result of
        // 0 / 0.
        return lengths > 0 ? 1 - xy / lengths : 0;
      });
      break;
    case Distance::Tanimoto:
      fromProducts([](double xy, double xx, double yy) {
        // With coordinates of 0 and 1 this counts those set in either point: 1101 and 1011 give 3
        // + 3 - 2 = 4, hence a distance of 1 - 2 / 4 = 0.5.
        const double all = xx + yy - xy;
        return all > 0 ? 1 - xy / all : 0;
      });
      break;
    case Distance::Mismatches:
      add([](double sum, double a, double b) { return a == b ? sum : sum + 1; });
      break;
    default: std::fill_n(distances, kPoints, 0.0);
  }
}

}  // namespace

double ComputeDist(std::size_t dimension, const double* x, const double* y, Distance kind) {
  double distance;
  Find<1>(dimension, x, y, kind, &distance);
  return distance;
}

ZOLT_CLONES void PointBlock::FindDistances(std::size_t dimension, const double* point, const double* block,
                                           Distance kind, double* distances) {
  Find<kPoints>(dimension, point, block, kind, distances);
}

Similarity ComputeSimilarity(std::size_t dimension, const double* x, const double* y, Distance kind) {
  constexpr double kMost = std::numeric_limits<double>::max();
  const double distance = ComputeDist(dimension, x, y, kind);
  switch (kind) {
    case Distance::Euclidean:
    case Distance::Squared:
    case Distance::CityBlock:
    // A distance of 4 becomes 0.25. Equal points get the largest finite number, which also caps
    // the reciprocal of a tiny distance that would overflow to infinity.
    case Distance::Chebyshev: return {distance > 0 ? std::min(1 / distance, kMost) : kMost, distance};
    case Distance::Cosine:
    case Distance::Tanimoto: return {1 - distance, distance};
    case Distance::Mismatches: return {static_cast<double>(dimension) - distance, distance};
  }
  return {0, 0};
}

}  // namespace zolt
