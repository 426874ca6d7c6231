/*
 * Runs pairs of short vectors through ComputeDist and ComputeSimilarity and compares the results
 * with a table, then asks the batched search for the same distances. A row supplies both vectors,
 * the kind and the two expected numbers, so a new kind needs only new rows.
 */
#include "numeric/statistics/distances.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

namespace zolt {
namespace {

TEST(Distances, MatchTheirDefinitions) {
  struct Case {
    std::vector<double> x, y;
    Distance kind;
    // Euclidean, Squared, CityBlock and Chebyshev expect 1 / distance, or the largest double if
    // the distance is 0. Cosine and Tanimoto expect 1 - distance, and Mismatches expects the
    // number of equal coordinates: 2 of 3 in its first row. Values outside the enumeration give 0
    // for both.
    double distance, similarity;
  };
  const double most = std::numeric_limits<double>::max(), root = std::sqrt(2);
  for (const auto& [x, y, kind, distance, similarity] : {
           Case{{1, 2}, {4, 6}, Distance::Euclidean, 5, 0.2},
           Case{{1, 2}, {4, 6}, Distance::Squared, 25, 0.04},
           Case{{1, 2}, {4, 6}, Distance::CityBlock, 7, 1.0 / 7},
           Case{{1, 2}, {4, 6}, Distance::Chebyshev, 4, 0.25},
           Case{{1, 2, 3}, {1, 5, 3}, Distance::Mismatches, 1, 2},
           Case{{1, 0}, {0, 1}, Distance::Euclidean, root, 1 / root},
           Case{{1, 0}, {0, 1}, Distance::Cosine, 1, 0},
           Case{{3, 4}, {3, 4}, Distance::Tanimoto, 0, 1},
           Case{{1, 1}, {1, 0}, Distance::Tanimoto, 0.5, 0.5},
           Case{{0, 0}, {3, 4}, Distance::Cosine, 0, 1},
           Case{{0, 0}, {3, 4}, Distance::Tanimoto, 1, 0},
           Case{{0, 0}, {0, 0}, Distance::Tanimoto, 0, 1},
           Case{{2, 2}, {2, 2}, Distance::CityBlock, 0, most},
           Case{{3e-14, 0}, {0, 4e-14}, Distance::Euclidean, 5e-14, 2e13},
           Case{{1e-7, 0}, {0, 1e-7}, Distance::Cosine, 1, 0},
           Case{{1e-7, 1e-7}, {1e-7, 0}, Distance::Tanimoto, 0.5, 0.5},
           Case{{NAN, 2}, {NAN, 2}, Distance::Mismatches, 1, 1},
           Case{{1, 2}, {4, 6}, static_cast<Distance>(7), 0, 0},
           Case{{1, 2}, {4, 6}, static_cast<Distance>(-1), 0, 0},
       }) {
    EXPECT_DOUBLE_EQ(ComputeDist(x.size(), x.data(), y.data(), kind), distance);
    EXPECT_DOUBLE_EQ(ComputeSimilarity(x.size(), x.data(), y.data(), kind).similarity, similarity);

    // The batched functions must have exactly the same results.
    std::vector<double> block;
    // The block holds kPoints copies of the first coordinate, then of the second, and so on. Every
    // point in it thus equals y, and found[5] can stand for any of them.
    for (const double coordinate : y) block.resize(block.size() + PointBlock::kPoints, coordinate);
    double found[PointBlock::kPoints];
    PointBlock::FindDistances(x.size(), x.data(), block.data(), kind, found);
    EXPECT_EQ(found[5], ComputeDist(x.size(), x.data(), y.data(), kind));
  }
}

}  // namespace
}  // namespace zolt
