// DBSCAN, compared with the result from all pairwise distances.
#include "engines/clusters/dbscan.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <numeric>
#include <random>

#include "engines/clusters/extents.h"
#include "host/api/missing.h"
#include "tests/thread_grid.h"
#include "threads/thread_cache.h"

namespace zolt {
namespace {

class DbscanTest : public testing::Test {
 protected:
  struct Points {
    std::size_t dimension;
    std::vector<double> numbers;
    std::size_t Size() const { return numbers.size() / dimension; }
    const double* operator[](std::size_t i) const { return &numbers[i * dimension]; }
  };

  // Returns some dense groups and points in between, many of them equal.
  Points Draw(std::size_t count, std::size_t dimension, double grain) {
    Points points{dimension, {}};
    std::normal_distribution<double> normal;
    for (std::size_t i = 0; i < count; ++i) {
      const double centre =
          i % 10 == 0 ? 40 * std::uniform_real_distribution<double>()(random) : i % 4 * 10.0;
      for (std::size_t k = 0; k < dimension; ++k) {
        points.numbers.push_back(std::round((centre + normal(random)) / grain) * grain);
      }
    }
    return points;
  }

  DenseClusters Find(const Points& points, Distance kind, const std::vector<double>& further,
                     const DensityRules& rules) {
    const TaskGroup alone(pool);
    DenseClusters found;
    std::vector<ClusterExtent> extents;
    EXPECT_TRUE(tree.Build(pool, points.dimension, points.numbers, kind).Ok());
    EXPECT_TRUE(FindDenseClusters(DistributedPoints(alone), tree, further, rules, found).Ok());
    EXPECT_TRUE(MeasureClusters(pool, tree, found.clusters, found.count, extents).Ok());
    Together(points, kind, rules.radius,
             [&](const DistributedPoints& distributed, const PointTree& its, Part part) {
               DenseClusters same;
               std::vector<double> itsFurther = part.Of(further);
               RETURN_IF_FAILED(distributed.DistributeValues(itsFurther));
               RETURN_IF_FAILED(FindDenseClusters(distributed, its, itsFurther, rules, same));
               std::vector<ClusterExtent> sameExtents;
               RETURN_IF_FAILED(MeasureClusters(distributed, its, same.clusters, same.count, sameExtents));
               ExpectSame(sameExtents, extents);
               RETURN_IF_FAILED(distributed.ReturnToOrigin(same.clusters));
               EXPECT_EQ(same.clusters, part.Of(found.clusters));
               return Status();
             });
    return found;
  }

  // Range of points that a process contributes.
  struct Part {
    std::size_t begin, end;

    template <typename Value>
    std::vector<Value> Of(const std::vector<Value>& all, std::size_t width = 1) const {
      return {all.begin() + static_cast<std::ptrdiff_t>(begin * width),
              all.begin() + static_cast<std::ptrdiff_t>(end * width)};
    }
  };
  // Runs a step in the processes of a grid, the last of which has no points.
  template <typename Step>
  void Together(const Points& points, Distance kind, double radius, Step step) {
    RunInGrid(5, [&](Communicator& grid) {
      const auto rank = static_cast<std::size_t>(grid.Rank());
      const Part part{points.Size() * rank / 4, points.Size() * std::min<std::size_t>(rank + 1, 4) / 4};
      ThreadPool own(cache, 2);
      const TaskGroup tasks(own, &grid);
      const Status status = tasks.Do([&]() -> Status {
        DistributedPoints distributed(tasks);
        PointTree its;
        std::vector<double> numbers = part.Of(points.numbers, points.dimension);
        RETURN_IF_FAILED(distributed.Distribute({points.dimension, kind}, radius, numbers));
        RETURN_IF_FAILED(its.Build(own, points.dimension, numbers, kind));
        return step(distributed, its, part);
      });
      EXPECT_TRUE(status.Ok());
    });
  }
  static void ExpectSame(std::span<const ClusterExtent> some, std::span<const ClusterExtent> others) {
    ASSERT_EQ(some.size(), others.size());
    const auto isSame = [](double a, double b) { return a == b || (IsMissing(a) && IsMissing(b)); };
    for (std::size_t i = 0; i < some.size(); ++i) {
      const ClusterExtent &a = some[i], &b = others[i];
      EXPECT_TRUE(isSame(a.largest, b.largest) && isSame(a.smallest, b.smallest)) << i;
      EXPECT_TRUE(isSame(a.toOther, b.toOther) && a.other == b.other) << i;
    }
  }

  std::mt19937 random{7};
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  ThreadPool pool{cache, 4};
  PointTree tree;
};

TEST_F(DbscanTest, MatchesPairwiseDistances) {
  struct Case {
    Distance kind;
    std::size_t dimension;
    double grain, radius, leastRows;
  };
  for (const auto& [kind, dimension, grain, radius, leastRows] :
       {Case{Distance::Euclidean, 2, 0.1, 0.5, 4}, Case{Distance::Euclidean, 1, 0.5, 0.5, 9},
        Case{Distance::Squared, 3, 0.01, 0.6, 5}, Case{Distance::CityBlock, 2, 0.25, 0.5, 3},
        Case{Distance::Chebyshev, 4, 0.1, 0.9, 6}, Case{Distance::Cosine, 3, 0.01, 0.0001, 20},
        Case{Distance::Mismatches, 3, 1, 1, 12}, Case{Distance::Euclidean, 2, 0.1, 100, 4}}) {
    const Points points = Draw(1500, dimension, grain);
    std::vector<double> further(points.Size());
    for (double& rows : further) rows = static_cast<double>(random() % 3);
    const DenseClusters found = Find(points, kind, further, {radius, leastRows});

    const std::size_t count = points.Size();
    std::vector<std::vector<std::size_t>> near(count);
    std::vector<bool> isDense(count);
    for (std::size_t i = 0; i < count; ++i) {
      double rows = further[i];
      for (std::size_t j = 0; j < count; ++j) {
        if (i == j || ComputeDist(dimension, points[i], points[j], kind) > radius) continue;
        near[i].push_back(j);
        rows += further[j] + 1;
      }
      isDense[i] = !near[i].empty() && rows >= leastRows;
    }
    std::size_t dense = 0;
    for (std::size_t i = 0; i < count; ++i) {
      dense += isDense[i];
      std::int32_t first = std::numeric_limits<std::int32_t>::max();
      for (const std::size_t j : near[i]) {
        if (!isDense[j]) continue;
        ASSERT_TRUE(!isDense[i] || found.clusters[i] == found.clusters[j]) << i << ' ' << j;
        first = std::min(first, found.clusters[j]);
      }
      if (isDense[i]) {
        ASSERT_GE(found.clusters[i], 0);
      } else {
        ASSERT_EQ(found.clusters[i], near[i].empty() || first == std::numeric_limits<std::int32_t>::max()
                                         ? DenseClusters::kNoise
                                         : first);
      }
    }
    EXPECT_GT(dense, 0U);
    EXPECT_LT(dense, count + (radius == 100));

    // Points of a cluster must be connected.
    std::vector<std::size_t> roots(count);
    std::iota(roots.begin(), roots.end(), std::size_t{0});
    const auto rootOf = [&](std::size_t i) {
      while (roots[i] != i) i = roots[i] = roots[roots[i]];
      return i;
    };
    for (std::size_t i = 0; i < count; ++i) {
      for (const std::size_t j : near[i]) {
        if (isDense[i] && isDense[j]) roots[rootOf(i)] = rootOf(j);
      }
    }
    std::map<std::size_t, std::int32_t> clusters;
    for (std::size_t i = 0; i < count; ++i) {
      if (isDense[i]) clusters.emplace(rootOf(i), found.clusters[i]);
    }
    EXPECT_EQ(clusters.size(), found.count);
  }
}

TEST_F(DbscanTest, MeasuresClustersLikePairwiseDistances) {
  for (const Distance kind : {Distance::Euclidean, Distance::CityBlock, Distance::Tanimoto}) {
    const Points points = Draw(5000, 2, 0.01);
    std::vector<std::int32_t> clusters;
    for (std::size_t i = 0; i < points.Size(); ++i) {
      clusters.push_back(i % 10 == 0 ? -1 : static_cast<std::int32_t>(i % 4));
    }
    clusters[1] = 4;  // a cluster of one point
    std::vector<ClusterExtent> extents;
    ASSERT_TRUE(tree.Build(pool, 2, points.numbers, kind).Ok());
    ASSERT_TRUE(MeasureClusters(pool, tree, clusters, 5, extents).Ok());
    Together(points, kind, 2, [&](const DistributedPoints& distributed, const PointTree& its, Part part) {
      std::vector<ClusterExtent> same;
      std::vector<std::int32_t> itsClusters = part.Of(clusters);
      RETURN_IF_FAILED(distributed.DistributeValues(itsClusters));
      RETURN_IF_FAILED(MeasureClusters(distributed, its, itsClusters, 5, same));
      ExpectSame(same, extents);
      return Status();
    });
    for (std::int32_t cluster = 0; cluster < 5; ++cluster) {
      ClusterExtent expected{kMissing, kMissing, kMissing, -1};
      for (std::size_t i = 0; i < points.Size(); ++i) {
        for (std::size_t j = 0; clusters[i] == cluster && j < points.Size(); ++j) {
          const double distance = ComputeDist(2, points[i], points[j], kind);
          if (i == j || clusters[j] < 0) continue;
          if (clusters[j] == cluster) {
            expected.largest = std::fmax(expected.largest, distance);
            expected.smallest = std::fmin(expected.smallest, distance);
          } else if (!(distance >= expected.toOther)) {
            expected.toOther = distance;
            expected.other = clusters[j];
          }
        }
      }
      const ClusterExtent& found = extents[static_cast<std::size_t>(cluster)];
      EXPECT_EQ(found.toOther, expected.toOther);
      EXPECT_EQ(found.other, expected.other);
      if (cluster == 4) {
        EXPECT_TRUE(IsMissing(found.largest) && IsMissing(found.smallest));
      } else {
        EXPECT_EQ(found.largest, expected.largest);
        EXPECT_EQ(found.smallest, expected.smallest);
      }
    }
  }
}

// Few points are copied to all processes; this many are distributed by location.
TEST_F(DbscanTest, IsIndependentOfTheDistribution) {
  struct Case {
    Distance kind;
    std::size_t dimension;
    double grain, radius, leastRows;
  };
  for (const auto& [kind, dimension, grain, radius, leastRows] :
       {Case{Distance::Euclidean, 2, 0.001, 0.15, 4}, Case{Distance::Euclidean, 2, 0.001, 0.02, 1},
        Case{Distance::Euclidean, 1, 0.1, 0.1, 200}, Case{Distance::Euclidean, 2, 30, 1, 20},
        Case{Distance::Squared, 3, 0.1, 0.1, 6}, Case{Distance::CityBlock, 2, 0.1, 0.2, 30},
        Case{Distance::Chebyshev, 5, 0.01, 1, 20}, Case{Distance::Cosine, 3, 0.01, 0.0001, 20},
        Case{Distance::Euclidean, 2, 0.1, 5, 100}, Case{Distance::Euclidean, 2, 0.1, 100, 4}}) {
    for (const std::size_t count : {500, 8000}) {
      const Points points = Draw(count, dimension, grain);
      std::vector<double> further(points.Size());
      for (double& rows : further) rows = static_cast<double>(random() % 3);
      EXPECT_TRUE(Find(points, kind, further, {radius, leastRows}).count > 0 || count < 8000);
    }
  }
}

TEST_F(DbscanTest, HandlesInfiniteCoordinates) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  for (const Distance kind :
       {Distance::Euclidean, Distance::Squared, Distance::CityBlock, Distance::Chebyshev}) {
    for (const double far : {kInfinity, -kInfinity}) {
      for (const std::size_t first : {0, 1}) {
        Points points = Draw(1500, 2, 0.1);
        for (std::size_t i = first; i < points.numbers.size(); i += 30)
          points.numbers[i] = i % 4 == first ? far : kInfinity;
        const DenseClusters found = Find(points, kind, std::vector<double>(points.Size()), {0.5, 4});
        EXPECT_GT(found.count, 0U);
        for (std::size_t i = 0; i < points.Size(); i += 15)
          EXPECT_EQ(found.clusters[i], found.kNoise) << static_cast<int>(kind) << ' ' << far << ' ' << first;
      }
    }
  }
}

// A million equal points must not take quadratic time.
TEST_F(DbscanTest, HandlesManyEqualPoints) {
  const Points points{2, std::vector<double>(2'000'000, 3.5)};
  const DenseClusters found = Find(points, Distance::Euclidean, std::vector<double>(points.Size()), {1, 5});
  EXPECT_EQ(found.count, 1U);
  std::vector<ClusterExtent> extents;
  ASSERT_TRUE(MeasureClusters(pool, tree, found.clusters, 1, extents).Ok());
  EXPECT_EQ(extents[0].largest, 0);
}

}  // namespace
}  // namespace zolt
