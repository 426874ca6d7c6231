/*
 * Assigns points to processes and works out which copies each process needs. Distribution by
 * location samples the points of all processes, bisects the sample into regions, sends each point
 * to the owner of its region, and then compares the owned points with the bounding boxes of the
 * other processes. Counts are exchanged before the points move, since they size the receiving
 * buffers, and copies are chosen among points that have already moved. The routes found on the way
 * stay in the object, so that further values can follow the points later.
 */
#include "engines/clusters/distributed_points.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/api/interruption.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

// Recursive coordinate bisection: splits space into one region for each process, so that regions have about
// equal numbers of points, including those near their borders.
class SpaceDivision {
 public:
  // Points within `margin` of a cut belong to both sides.
  SpaceDivision(std::size_t itsProcesses, std::size_t itsDimension, double itsMargin,
                std::span<const double> sample)
      : processes(itsProcesses), dimension(itsDimension), margin(itsMargin), points(sample) {
    std::vector<std::uint32_t> all(points.size() / dimension);
    std::iota(all.begin(), all.end(), 0U);
    Divide(all, processes);
  }

  // Descends from the first cut to a single process. A lower side with count / 2 processes has
  // count / 2 - 1 cuts, so the upper side starts count / 2 places after the current cut. With 5
  // processes, a point above cut 0 continues at cut 2 with first = 2 and count = 3; above that and
  // below cut 3, it ends at process 3.
  std::uint16_t OwnerOf(const double* point) const {
    std::size_t first = 0, cut = 0;
    for (std::size_t count = processes; count > 1;) {
      if (point[cuts[cut].coordinate] < cuts[cut].value) {
        count /= 2;
        ++cut;
      } else {
        first += count / 2;
        cut += count / 2;
        count -= count / 2;
      }
    }
    return static_cast<std::uint16_t>(first);
  }

 private:
  static constexpr double kInfinity = std::numeric_limits<double>::infinity();

  // In preorder: each cut is followed by those of its lower side, then those of its upper side.
  struct Cut {
    std::size_t coordinate = 0;
    double value = 0;
    double load = kInfinity;  // points per process on the fuller side
  };

  double At(std::uint32_t point, std::size_t coordinate) const {
    return points[point * dimension + coordinate];
  }

  void Divide(std::span<std::uint32_t> some, std::size_t count) {
    if (count == 1) return;
    CheckInterruption();
    // If there are no sample points, this default cut is added as it is, since OwnerOf needs
    // exactly count - 1 cuts for count processes.
    Cut best;
    for (std::size_t i = 0; i < dimension && !some.empty(); ++i) {
      // Splits in proportion to the processes on each side: 9 points for 3 processes give 9 * 1 /
      // 3 = 3 below and 6 from there on.
      const auto middle = some.begin() + static_cast<std::ptrdiff_t>(some.size() * (count / 2) / count);
      std::ranges::nth_element(some, middle, {}, [&](std::uint32_t point) { return At(point, i); });
      // Equal values stay together, on the upper or the lower side.
      const double value = At(*middle, i);
      double next = kInfinity;
      for (const std::uint32_t point : some) {
        if (At(point, i) > value) next = std::min(next, At(point, i));
      }
      // For coordinates 1 2 2 2 3 3, two processes and no margin, value is 2 and next is 3.
      // Cutting at 2 gives 1 and 5 points, cutting at 3 gives 4 and 2, so the second has the lower
      // load and wins.
      for (const double each : {value, next}) {
        const Cut cut{i, each, LoadOf(some, count, i, each)};
        if (cut.load < best.load) best = cut;
      }
    }
    cuts.push_back(best);
    const auto upper = std::partition(some.begin(), some.end(), [&](std::uint32_t point) {
      return At(point, best.coordinate) < best.value;
    });
    const auto lower = static_cast<std::size_t>(upper - some.begin());
    Divide(some.first(lower), count / 2);
    Divide(some.subspan(lower), count - count / 2);
  }
  // Points near the border count on both sides, because they will be copied. For the lower side,
  // nearness is measured from its largest coordinate, not from the cut. With coordinates 1 2 3 5,
  // a cut at 3, margin 1 and two processes, the lower side has 1 2 3 and the upper one 2 3 5, so
  // the load is 3.
  double LoadOf(std::span<const std::uint32_t> some, std::size_t count, std::size_t coordinate,
                double value) const {
    double below = -kInfinity;  // the largest coordinate below the cut
    for (const std::uint32_t point : some) {
      const double its = At(point, coordinate);
      if (its < value) below = std::max(below, its);
    }
    double lower = 0, upper = 0;
    for (const std::uint32_t point : some) {
      const double its = At(point, coordinate);
      lower += its < value || its - below <= margin;
      upper += its >= value || value - its <= margin;
    }
    return std::max(lower / static_cast<double>(count / 2), upper / static_cast<double>(count - count / 2));
  }

  const std::size_t processes, dimension;
  const double margin;
  const std::span<const double> points;
  std::vector<Cut> cuts;
};

}  // namespace

Status DistributedPoints::Distribute(const BoxDistances& distances, double radius,
                                     std::vector<double>& points) {
  constexpr std::size_t kFew = 1024;
  if (taskGroup.IsAlone()) return {};
  const std::size_t width = distances.Dimension(), mine = points.size() / width;
  RETURN_IF_FAILED(taskGroup.Agree());
  originalCounts = GatherOverGrid(*taskGroup.Grid(), mine);
  const std::size_t all = std::accumulate(originalCounts.begin(), originalCounts.end(), std::size_t{0});
  isDistributed = all > kFew;
  if (isDistributed) RETURN_IF_FAILED(ChooseOwners(distances, radius, points));
  // MoveToOwners sizes its result by this, so it must be set first. With few points, each process
  // counts all of them as its own.
  own = isDistributed ? std::accumulate(movedFrom.begin(), movedFrom.end(), std::size_t{0}) : all;
  RETURN_IF_FAILED(MoveToOwners(points, width));
  if (!isDistributed) return {};
  RETURN_IF_FAILED(ChooseCopies(distances, radius, points));
  RETURN_IF_FAILED(UpdateCopies(points, width));
  // Each point has one owner, which sends it at most once to another process, so equal counts mean
  // that no point is absent here.
  haveAll = taskGroup.AreAll(points.size() / width == all);
  return {};
}

Status DistributedPoints::Distribute(const RandomDraws& draws, std::vector<double>& points) {
  if (taskGroup.IsAlone()) return {};
  // The highest rank gets no points: with 5 processes, a draw of 0.6 gives 0.6 * 4 = 2.4, thus
  // owner 2, and no draw below 1 gives 4.
  const auto others = static_cast<double>(taskGroup.Size() - 1);
  isDistributed = true;
  movedTo.resize(static_cast<std::size_t>(taskGroup.Size()));
  owners.reserve(points.size() / draws.Dimension());
  for (std::size_t i = 0; i < points.size(); i += draws.Dimension()) {
    owners.push_back(static_cast<std::uint16_t>(draws.Draw(&points[i]) * others));
    ++movedTo[owners.back()];
  }
  RETURN_IF_FAILED(ExchangeCounts(movedTo, movedFrom));
  own = std::accumulate(movedFrom.begin(), movedFrom.end(), std::size_t{0});
  haveAll = false;
  return MoveToOwners(points, draws.Dimension());
}

Status DistributedPoints::ChooseOwners(const BoxDistances& distances, double radius,
                                       std::span<const double> points) {
  constexpr std::size_t kSample = 16'384;
  const std::size_t width = distances.Dimension(),
                    all = std::accumulate(originalCounts.begin(), originalCounts.end(), std::size_t{0});
  // One point out of each `step`, at a random position, since rows may be periodic.
  const std::size_t step = all / kSample + 1;
  std::vector<double> sample;
  for (std::size_t i = 0; i < points.size() / width; i += step) {
    // The step depends on the total, so all processes sample at the same rate: 100,000 points give
    // step 7 and about 14,300 samples. The minimum keeps a last, incomplete step within the rows.
    const std::size_t point = std::min(i + smix64(i + 1) % step, points.size() / width - 1);
    sample.insert(sample.end(), &points[point * width], &points[point * width] + width);
  }
  RETURN_IF_FAILED(taskGroup.Gather(sample));
  const auto size = static_cast<std::size_t>(taskGroup.Size());
  // Every process computes its cuts from the same gathered sample, so they agree on the owners
  // without exchanging the cuts.
  const SpaceDivision cuts(size, width, distances.Reach(radius), sample);
  movedTo.resize(size);
  owners.reserve(points.size() / width);
  for (std::size_t i = 0; i < points.size(); i += width) {
    owners.push_back(cuts.OwnerOf(&points[i]));
    ++movedTo[owners.back()];
  }
  return ExchangeCounts(movedTo, movedFrom);
}

Status DistributedPoints::ChooseCopies(const BoxDistances& distances, double radius,
                                       std::span<const double> points) {
  const std::size_t width = distances.Dimension(), size = movedTo.size();
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // Bounding box of the owned points: lower, then upper corner.
  std::vector<double> corners(2 * width, kInfinity);
  // The box starts inverted so that the first point sets both corners. A process without points
  // sends it like this.
  std::fill_n(&corners[width], width, -kInfinity);
  for (std::size_t i = 0; i < points.size(); ++i) {
    double &low = corners[i % width], &high = corners[width + i % width];
    low = std::min(low, points[i]);
    high = std::max(high, points[i]);
  }
  RETURN_IF_FAILED(taskGroup.Gather(corners));
  copiedTo.resize(size);
  Counts counts;
  const double bound = distances.Bound(radius);
  for (std::size_t i = 0; i < size; ++i) {
    const double* const low = &corners[2 * width * i];
    for (std::size_t point = 0; std::cmp_not_equal(i, taskGroup.Rank()) && point < own; ++point) {
      const double* const its = &points[point * width];
      // The point is passed as a box with equal corners. As the test is against the whole bounding
      // box, a process may also get points that aren't within the radius of any of its own.
      if (distances.Nearest({low, low + width}, {its, its}) <= bound) {
        // UpdateCopies sends in the order of this list, so values exchanged later line up with the
        // copied points.
        copiedTo[i].push_back(static_cast<std::uint32_t>(point));
      }
    }
    counts.push_back(copiedTo[i].size());
  }
  return ExchangeCounts(counts, copiesFrom);
}

// Sends mine[i] to process i and stores what process i has for this one in others[i]. Exchange
// must know the received sizes beforehand, here one element from each process, and writes through
// a pointer, so others is resized first.
Status DistributedPoints::ExchangeCounts(const Counts& mine, Counts& others) const {
  std::vector<Counts> out;
  for (const std::size_t count : mine) out.push_back({count});
  others.resize(mine.size());
  return Exchange(out, Counts(mine.size(), 1), 1, others.data());
}

}  // namespace zolt
