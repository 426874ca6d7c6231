/*
 * Runs Lloyd's iterations over dense or sparse rows and describes the resulting clusters. Each
 * pass hands a collector to the points: its Add takes a batch of rows, its Merge joins the results
 * of another collector, and MergeOver or serialized bytes join those of other processes.
 * KMeansSearch finds starting centres, moves them to the means of their rows until the spread
 * settles, then drops empty clusters and measures the rest in one more pass. The centres that
 * assign the rows (`choice`) are kept apart from the means that result.
 */
#include "engines/clusters/k_means.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>
#include <unordered_map>

#include "engines/clusters/extents.h"
#include "engines/clusters/initial_centres.h"
#include "engines/clusters/random_draws.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

void CopyPoint(const DenseRows& rows, std::size_t row, std::span<double> point) {
  for (std::size_t i = 0; i < point.size(); ++i) point[i] = rows.Column(i)[row];
}
void CopyPoint(const SparseRows& rows, std::size_t row, std::span<double> point) {
  // Only stored values are written below, and callers reuse the buffer, so the remaining
  // coordinates must be reset.
  std::ranges::fill(point, 0.0);
  for (std::size_t i = 0; i < rows.Values(row).size(); ++i) point[rows.Columns(row)[i]] = rows.Values(row)[i];
}

double Draw(const RandomDraws& draws, const DenseRows& rows, std::size_t row) {
  // Only coordinates enter the draw, not the position of the row, so equal rows draw alike
  // whichever thread or process reads them.
  return draws.Draw(rows.Column(0) + row, rows.Stride());
}
double Draw(const RandomDraws& draws, const SparseRows& rows, std::size_t row) {
  return draws.Draw(rows.Columns(row), rows.Values(row));
}

void AddPoints(const DenseRows& rows, const std::uint32_t* clusters, Centres& sums) {
  double* const all = sums.Numbers().data();
  // Goes column by column because each column is contiguous. The sums lie centre by centre: with 3
  // dimensions, column 1 of cluster 2 is number 2 * 3 + 1 = 7.
  for (std::size_t i = 0; i < sums.Dimension(); ++i) {
    const double* const column = rows.Column(i);
    for (std::size_t row = 0; row < rows.Size(); ++row) {
      all[clusters[row] * sums.Dimension() + i] += column[row];
    }
  }
}
void AddPoints(const SparseRows& rows, const std::uint32_t* clusters, Centres& sums) {
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    const std::span<double> sum = sums[clusters[row]];
    for (std::size_t i = 0; i < rows.Values(row).size(); ++i)
      sum[rows.Columns(row)[i]] += rows.Values(row)[i];
  }
}

// A random sample of distinct points: those with the smallest draws.
struct RandomSample {
  using Point = std::vector<double>;  // preceded by its draw

  const RandomDraws& draws;
  std::size_t most;
  // Ordered by draw first and then by coordinates, so the last point is the first to go, and equal
  // rows collapse into one.
  std::set<Point> points{};

  template <typename Rows>
  void Add(const Rows& rows) {
    Point point(draws.Dimension() + 1);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      point[0] = Draw(draws, rows, i);
      // Saves copying a row that would be dropped at once. On an equal draw the coordinates must
      // decide, so that row still goes through AddPoint.
      if (points.size() == most && point[0] > points.rbegin()->front()) continue;
      CopyPoint(rows, i, std::span(point).subspan(1));
      AddPoint(point);
    }
  }
  void AddPoint(const Point& point) {
    // Inserting before erasing makes the result independent of the order of arrival. With `most` =
    // 2 and draws 0.1 and 0.4 present, 0.2 pushes out 0.4, while 0.5 would be erased itself.
    points.insert(point);
    if (points.size() > most) points.erase(std::prev(points.end()));
  }
  void Merge(const RandomSample& other) {
    for (const Point& point : other.points) AddPoint(point);
  }
  Status MergeOver(Communicator& grid, Status mine) {
    // A failed process has to take part here too. The broadcasts below start only if all can join
    // in.
    RETURN_IF_FAILED(ReconcileStatus(grid, mine));
    // Copied before the loop, since AddPoint changes `points` while the samples of other ranks
    // arrive. Each process thus sends its original sample, and all end with the same points.
    std::vector<double> own;
    for (const Point& point : points) own.insert(own.end(), point.begin(), point.end());
    for (int rank = 0; rank < grid.Size(); ++rank) {
      std::vector<double> its = rank == grid.Rank() ? own : std::vector<double>();
      BroadcastWhole(grid, rank, its);
      const auto size = static_cast<std::ptrdiff_t>(draws.Dimension() + 1);
      for (auto point = its.begin(); point != its.end(); point += size) AddPoint(Point(point, point + size));
    }
    return {};
  }
};

// The position of each batch among the rows of the process.
class BatchPositions {
 public:
  template <typename Rows>
  void Add(const Rows& rows) {
    batches.emplace_back(KeyOf(rows), count);
    count += rows.Size();
  }
  void Merge(const BatchPositions& other) {
    // The batches of the other collector follow those already here: with `count` at 100, its batch
    // at 50 moves to 150. So `count` may grow only after this loop.
    for (const auto& [key, before] : other.batches) batches.emplace_back(key, count + before);
    count += other.count;
  }

  // Must run after the last Merge and before Of, which throws for a batch that was not added.
  void Index() { places = {batches.begin(), batches.end()}; }
  template <typename Rows>
  std::size_t Of(const Rows& rows) const {
    return places.at(KeyOf(rows));
  }

 private:
  // A later pass must present the same batches as the first. Dense ones are recognized by the
  // number of their first row, sparse ones by their address, so those must stay in place between
  // the passes.
  static std::uint64_t KeyOf(const DenseRows& rows) { return static_cast<std::uint64_t>(rows.Number(0)); }
  static std::uint64_t KeyOf(const SparseRows& rows) { return reinterpret_cast<std::uintptr_t>(&rows); }

  std::size_t count = 0;
  std::vector<std::pair<std::uint64_t, std::size_t>> batches;
  std::unordered_map<std::uint64_t, std::size_t> places;
};

// Sums over the rows of each cluster. `choose(rows, clusters, squares)` determines the clusters and the
// squared distances from their centres.
template <typename Choose>
struct ClusterSums {
  const Choose& choose;
  Centres sums;
  // Initialized in order of declaration: `rows` needs `sums`, and `squares` copies the zeros of
  // `rows`.
  std::vector<double> rows = std::vector<double>(sums.Count()), squares = rows;

  template <typename Rows>
  void Add(const Rows& some) {
    // Sized for the largest batch, so that no batch needs an allocation; only the first
    // some.Size() entries are set.
    std::uint32_t clusters[Rows::kMost];
    double distances[Rows::kMost];
    choose(some, clusters, distances);
    for (std::size_t i = 0; i < some.Size(); ++i) {
      rows[clusters[i]] += 1;
      squares[clusters[i]] += distances[i];
    }
    AddPoints(some, clusters, sums);
  }
  void Merge(const ClusterSums& other) {
    const auto add = [](std::span<double> to, std::span<const double> from) {
      std::ranges::transform(to, from, to.begin(), std::plus());
    };
    add(sums.Numbers(), other.sums.Numbers()), add(rows, other.rows), add(squares, other.squares);
  }
  Status MergeOver(Communicator& grid, Status mine) {
    // The first exchange also carries the status, so a failure anywhere ends the merge before the
    // two that follow without one.
    RETURN_IF_FAILED(AddOverGrid(grid, mine, rows));
    AddOverGrid(grid, sums.Numbers()), AddOverGrid(grid, squares);
    return {};
  }
};

// Distances between the rows of clusters and their centres.
struct ClusterShapes {
  struct Shape {
    double squares = 0, largest = 0, smallest = std::numeric_limits<double>::infinity();  // squares
    Samples near, far;
  };

  const NearestCentre& nearest;
  const Centres& centres;
  std::vector<Shape> shapes;

  template <typename Rows>
  void Add(const Rows& rows) {
    std::uint32_t clusters[Rows::kMost];
    double squares[Rows::kMost];
    nearest.Find(rows, clusters, squares);
    // The clusters come from the centres of the last assignment, but the distances are measured
    // from `centres`, the means. Both must number the clusters alike.
    FindSquares(centres, rows, clusters, squares);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      Shape& shape = shapes[clusters[i]];
      shape.squares += squares[i];
      shape.largest = std::max(shape.largest, squares[i]);
      shape.smallest = std::min(shape.smallest, squares[i]);
      // Offer gets a means of copying the row instead of a finished copy.
      const auto copy = [&](std::vector<double>& point) {
        point.resize(centres.Dimension());
        CopyPoint(rows, i, point);
      };
      shape.near.Offer(squares[i], copy);
      shape.far.Offer(squares[i], copy);
    }
  }
  void Merge(const ClusterShapes& other) {
    for (std::size_t i = 0; i < shapes.size(); ++i) {
      Shape& mine = shapes[i];
      const Shape& its = other.shapes[i];
      mine.squares += its.squares;
      mine.largest = std::max(mine.largest, its.largest);
      mine.smallest = std::min(mine.smallest, its.smallest);
      mine.near.Merge(its.near);
      mine.far.Merge(its.far);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    for (const Shape& shape : shapes) {
      // Merge reads the bytes back in exactly this order, shape by shape. Nothing records the
      // number of shapes, so it must be the same in all processes.
      Append(bytes, std::array{shape.squares, shape.largest, shape.smallest});
      shape.near.Save(bytes);
      shape.far.Save(bytes);
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    for (Shape& shape : shapes) {
      std::array<double, 3> its;
      // Each call takes its part off the front of `bytes`. When one fails, earlier shapes are
      // already merged, so the object is of no use after an error.
      if (!TakeValue(bytes, its) || !shape.near.Merge(bytes) || !shape.far.Merge(bytes)) {
        return ZOLT_E_INVALID_OPTION;
      }
      shape.squares += its[0];
      shape.largest = std::max(shape.largest, its[1]);
      shape.smallest = std::min(shape.smallest, its[2]);
    }
    return {};
  }
};

// Lloyd's iterations, and the description of the resulting clusters.
template <typename Points>
class KMeansSearch {
 public:
  KMeansSearch(RequestContext& request, Points& itsPoints, std::size_t itsDimension,
               const KMeansRules& itsRules)
      : ccx(request), points(itsPoints), dimension(itsDimension), rules(itsRules) {}

  Status Run(KMeansClusters& found) {
    RETURN_IF_FAILED(FindStart());
    // Without any rows the sample is empty and there are no centres; `found` is then left as it
    // was.
    if (centres.Count() == 0) return {};
    for (double before = 0; found.iterations < rules.mostIterations;) {
      // MoveCentres overwrites `centres`, but Describe needs the ones that assigned the rows, so
      // they are saved first.
      found.choice = centres;
      const NearestCentre nearest = Nearest(found.choice);
      RETURN_IF_FAILED(MoveCentres([&](const auto& rows, std::uint32_t* clusters, double* squares) {
        nearest.Find(rows, clusters, squares);
      }));
      const double now = std::accumulate(spreads.begin(), spreads.end(), 0.0);
      const bool isTested = ++found.iterations >= 2 && found.iterations < rules.mostIterations;
      // The change is relative: from 200 to 198 it is 0.01, which ends the search at a tolerance
      // of 0.02. A spread of 0 cannot improve and must not be divided by.
      if (isTested && (before == 0 || std::abs(now - before) / before < rules.tolerance)) break;
      before = now;
    }
    return Describe(found);
  }

 private:
  static NearestCentre Nearest(const Centres& centres) {
    NearestCentre nearest(centres);
    if constexpr (std::is_same_v<Points, SparsePoints>) nearest.PrepareForSparseRows();
    return nearest;
  }

  Status FindStart() {
    const RandomDraws draws(dimension, rules.seed);
    if (rules.start == rules.kRows) {
      // Holds more points than clusters as a rule, so that ChooseInitialCentres has a choice.
      RandomSample first{draws, PointsToChooseFrom(rules.clusters, dimension)};
      RETURN_IF_FAILED(points.Run(first));
      return Agreed(ccx, [&] {
        // With fewer distinct points than clusters wanted, each point becomes a centre and the
        // search goes on with fewer clusters.
        Centres drawn(first.points.size(), dimension);
        std::size_t next = 0;
        for (const RandomSample::Point& point : first.points) {
          // Skips the draw at the front. Points come in order of their draws, so the one with the
          // smallest draw becomes the first centre.
          std::copy(point.begin() + 1, point.end(), drawn[next++].begin());
        }
        centres = ChooseInitialCentres(drawn, rules.clusters, rules.seed);
        return Status();
      });
    }
    centres = Centres(rules.clusters, dimension);
    if (rules.start == rules.kByChance) {
      return MoveCentres([&](const auto& rows, std::uint32_t* clusters, double* distances) {
        // There are no centres to measure from yet, but ClusterSums adds these up, so they must be
        // set. The first iteration replaces the spreads that result.
        std::fill_n(distances, rows.Size(), 0.0);
        for (std::size_t i = 0; i < rows.Size(); ++i) {
          // A draw of 0.73 with 5 clusters gives 3.65 and so cluster 3. Draws must stay below 1,
          // or the index would be out of range.
          clusters[i] =
              static_cast<std::uint32_t>(Draw(draws, rows, i) * static_cast<double>(rules.clusters));
        }
      });
    }
    if (rules.start != rules.kRuns) return {};
    BatchPositions places;
    RETURN_IF_FAILED(points.Run(places));
    places.Index();
    // With 100 local rows and 3 clusters the length is 35: places 0 to 34 go to cluster 0, 35 to
    // 69 to cluster 1 and the rest to cluster 2. Each process divides its own rows this way.
    const std::size_t length = rules.localRows / rules.clusters + 2;
    return MoveCentres([&](const auto& rows, std::uint32_t* clusters, double* distances) {
      std::fill_n(distances, rows.Size(), 0.0);
      for (std::size_t i = 0, place = places.Of(rows); i < rows.Size(); ++i, ++place) {
        clusters[i] = static_cast<std::uint32_t>(std::min(place / length, rules.clusters - 1));
      }
    });
  }

  // Moves each centre to the mean of its rows, if there are any.
  template <typename Choose>
  Status MoveCentres(const Choose& choose) {
    ClusterSums<Choose> total{choose, Centres(centres.Count(), dimension)};
    RETURN_IF_FAILED(points.Run(total));
    for (std::size_t cluster = 0; cluster < centres.Count(); ++cluster) {
      const double count = total.rows[cluster];
      // A cluster without rows keeps its centre, which also avoids dividing by 0.
      for (std::size_t i = 0; count > 0 && i < dimension; ++i) {
        const double mean = total.sums[cluster][i] / count, step = mean - centres[cluster][i];
        centres[cluster][i] = mean;
        // Turns the squares about the old centre into those about the mean without another pass.
        // For rows 1 and 3 and old centre 0 they are 1 + 9 = 10; the mean is 2, and 10 - 2 * 2 * 2
        // = 2 is the sum about it.
        total.squares[cluster] -= count * step * step;
      }
    }
    sizes = std::move(total.rows);
    spreads = std::move(total.squares);
    return {};
  }

  Status Describe(KMeansClusters& found) {
    // Removes clusters without rows and their centres, which are nearest to no row.
    const auto count =
        static_cast<std::size_t>(std::ranges::count_if(sizes, [](double size) { return size > 0; }));
    Centres choice(count, dimension), means(count, dimension);
    // `to` never overtakes `from`, so `sizes` can be compacted in place. It is not shortened: 5,
    // 0, 3 becomes 5, 3, 3 with `count` 2, and only the first `count` entries are valid
    // afterwards.
    for (std::size_t from = 0, to = 0; from < sizes.size(); ++from) {
      if (sizes[from] == 0) continue;
      std::ranges::copy(found.choice[from], choice[to].begin());
      std::ranges::copy(centres[from], means[to].begin());
      sizes[to++] = sizes[from];
    }
    found.choice = std::move(choice);
    centres = std::move(means);
    if (count == 0) return {};

    // Built only now, so that it numbers the clusters as the compacted `choice`, `centres` and
    // `sizes` do.
    const NearestCentre nearest = Nearest(found.choice);
    const ClusterShapes::Shape fresh{.near = Samples(rules.samples, Samples::Which::Nearest),
                                     .far = Samples(rules.samples, Samples::Which::Farthest)};
    ClusterShapes shapes{nearest, centres, std::vector(count, fresh)};
    RETURN_IF_FAILED(points.Run(shapes));
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), shapes));
    found.centres = centres;
    return Agreed(ccx, [&]() -> Status {
      PointTree tree;
      std::vector<std::int32_t> numbers(count);
      // Each centre is a cluster of its own here, so the nearest other cluster in the extents is
      // the one with the nearest centre. Their inner distances are missing and are not used.
      std::iota(numbers.begin(), numbers.end(), 0);
      std::vector<ClusterExtent> extents;
      RETURN_IF_FAILED(tree.Build(ccx.Threads(), dimension, centres.Numbers(), Distance::Euclidean));
      RETURN_IF_FAILED(MeasureClusters(ccx.Threads(), tree, numbers, count, extents));
      for (std::size_t i = 0; i < count; ++i) {
        ClusterShapes::Shape& shape = shapes.shapes[i];
        // The deviation is per coordinate: 5 rows in 2 dimensions with squares of 32 give sqrt(32
        // / 8) = 2. A single row would divide by 0 and gets 0 instead.
        const double freedom = (sizes[i] - 1) * static_cast<double>(dimension);
        found.clusters.push_back({.rows = static_cast<std::int64_t>(sizes[i]),
                                  .centre = {centres[i].begin(), centres[i].end()},
                                  .sumOfSquares = shape.squares,
                                  .deviation = sizes[i] < 2 ? 0 : std::sqrt(shape.squares / freedom),
                                  .nearest = extents[i].other,
                                  .nearestDistance = extents[i].toOther,
                                  .largest = std::sqrt(shape.largest),
                                  .smallest = std::sqrt(shape.smallest),
                                  .near = shape.near.Take(),
                                  .far = shape.far.Take()});
        // Samples were collected by squared distance, which orders them just as well. The root is
        // taken once, for those that remain.
        for (std::vector<Sample>* const list : {&found.clusters.back().near, &found.clusters.back().far}) {
          for (Sample& sample : *list) sample.distance = std::sqrt(sample.distance);
        }
      }
      return {};
    });
  }

  RequestContext& ccx;
  Points& points;
  const std::size_t dimension;
  const KMeansRules& rules;
  Centres centres{0, 0};
  std::vector<double> sizes, spreads;  // by cluster: number of rows, and sum of their squared distances
};

}  // namespace

template <typename Points>
Status FindKMeans(RequestContext& ccx, Points& points, std::size_t dimension, const KMeansRules& rules,
                  KMeansClusters& found) {
  return KMeansSearch<Points>(ccx, points, dimension, rules).Run(found);
}
// The template is defined only in this source file, so each type of points that callers use must
// be instantiated here.
template Status FindKMeans(RequestContext&, DenseScan&, std::size_t, const KMeansRules&, KMeansClusters&);
template Status FindKMeans(RequestContext&, SparsePoints&, std::size_t, const KMeansRules&, KMeansClusters&);

}  // namespace zolt
