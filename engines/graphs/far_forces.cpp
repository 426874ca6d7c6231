/*
 * Sums the push of many weighted points on a place without visiting each: a group far enough away
 * acts as one point at its centre of weight. The constructor fixes the shape of a binary tree by
 * the number of points alone. `Read` then sorts the points into it and must run before `On`, which
 * descends from the root and changes nothing in the tree.
 */
#include "engines/graphs/far_forces.h"

#include <limits>

namespace zolt {
namespace {

constexpr std::size_t kPointsOfALeaf = 8;

void Push(const Point& place, const Point& from, double weight, Point& force) {
  const Point way{place[0] - from[0], place[1] - from[1], place[2] - from[2]};
  const double square = way[0] * way[0] + way[1] * way[1] + way[2] * way[2];
  const double part = square > 0 ? weight / square : 0;
  for (std::size_t k = 0; k < 3; ++k) force[k] += part * way[k];
}

}  // namespace

// Groups are numbered as in a heap: 1 is the root, and `group` has the halves 2 * group and 2 *
// group + 1. For 100 points levels becomes 4, as 100 >> 4 is 6, which gives 16 leaves and 32
// slots; slot 0 stays unused.
FarForces::FarForces(std::span<const double> weights, double itsFarAway) : farAway(itsFarAway) {
  while (weights.size() >> levels > kPointsOfALeaf) ++levels;
  for (std::uint32_t i = 0; i < weights.size(); ++i) points.push_back({{}, weights[i], i});
  groups.resize(std::size_t{2} << levels);
}

Status FarForces::Read(WorkerPool& pool, std::span<const Point> places) {
  constexpr std::size_t kWorthAWorker = 4096;
  for (Pushing& point : points) point.place = places[point.number];
  // A level must be complete before the next, whose groups are the halves separated here. Groups
  // of one level have disjoint ranges, so their jobs don't meet.
  for (int level = 0; level <= levels; ++level) {
    const std::size_t count = std::size_t{1} << level;
    RETURN_IF_FAILED(RunJobs(pool, count, points.size() / kWorthAWorker, [&](std::size_t i) {
      const std::size_t group = count + i, begin = BeginOf(group, level), end = BeginOf(group + 1, level);
      Point least = points[begin].place, most = least;
      for (std::size_t k = begin + 1; k < end; ++k) {
        for (std::size_t d = 0; d < 3; ++d) {
          least[d] = std::min(least[d], points[k].place[d]);
          most[d] = std::max(most[d], points[k].place[d]);
        }
      }
      std::size_t widest = 0;
      double square = 0;
      for (std::size_t d = 0; d < 3; ++d) {
        if (most[d] - least[d] > most[widest] - least[widest]) widest = d;
        square += (most[d] - least[d]) * (most[d] - least[d]);
      }
      groups[group].reach = farAway * farAway * square;
      if (level == levels) return Status();
      const auto first = points.begin();
      const auto at = [&](std::size_t place) { return first + static_cast<std::ptrdiff_t>(place); };
      std::nth_element(at(begin), at(BeginOf(2 * group + 1, level + 1)), at(end),
                       [=](const Pushing& a, const Pushing& b) {
                         // The number breaks ties, so that equal coordinates are split the same
                         // way whatever order an earlier call left.
                         return a.place[widest] != b.place[widest] ? a.place[widest] < b.place[widest]
                                                                   : a.number < b.number;
                       });
      return Status();
    }));
  }
  // Backwards, because halves have higher numbers than their group and must be summed first.
  // Weight times middle gives back a half's sum.
  for (std::size_t group = groups.size() - 1; group > 0; --group) {
    Group& its = groups[group];
    its.middle = {};
    its.weight = 0;
    const auto add = [&](const Point& place, double weight) {
      its.weight += weight;
      for (std::size_t k = 0; k < 3; ++k) its.middle[k] += weight * place[k];
    };
    if (2 * group < groups.size()) {
      for (const std::size_t half : {2 * group, 2 * group + 1}) add(groups[half].middle, groups[half].weight);
    } else {
      for (std::size_t i = BeginOf(group, levels); i < BeginOf(group + 1, levels); ++i) {
        add(points[i].place, points[i].weight);
      }
    }
    for (double& part : its.middle) part /= its.weight;
  }
  return {};
}

Point FarForces::On(const Point& place) const {
  Point force{};
  // Each step takes one group and adds at most two, so no more than levels + 1 ever wait.
  std::size_t waiting[2 * std::numeric_limits<std::size_t>::digits] = {1}, count = 1;
  while (count > 0) {
    const std::size_t group = waiting[--count];
    const Group& its = groups[group];
    double square = 0;
    for (std::size_t k = 0; k < 3; ++k) square += (place[k] - its.middle[k]) * (place[k] - its.middle[k]);
    if (square > its.reach) {
      Push(place, its.middle, its.weight, force);
    } else if (2 * group < groups.size()) {
      waiting[count++] = 2 * group + 1;
      waiting[count++] = 2 * group;
    } else {
      for (std::size_t i = BeginOf(group, levels); i < BeginOf(group + 1, levels); ++i) {
        Push(place, points[i].place, points[i].weight, force);
      }
    }
  }
  return force;
}

}  // namespace zolt
