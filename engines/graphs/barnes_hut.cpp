#include "engines/graphs/barnes_hut.h"

#include <algorithm>

namespace zolt {
namespace {

constexpr std::size_t kPointsOfALeaf = 8;

}  // namespace

template <std::size_t kDimensions>
BarnesHutForces<kDimensions>::BarnesHutForces(std::span<const std::uint32_t> weights, double itsFarAway)
    : farAway(itsFarAway) {
  while (weights.size() >> levels > kPointsOfALeaf) ++levels;
  ReserveMemory(points, weights.size());
  for (std::uint32_t i = 0; i < weights.size(); ++i) points.push_back({{}, weights[i], i});
  groups.resize((std::size_t{2} << levels) - 1);
}

template <std::size_t kDimensions>
auto BarnesHutForces<kDimensions>::PointsOf(const Branch& branch) -> std::span<WeightedPoint> {
  return {points.data() + FirstPointOf(branch.leaf), points.data() + FirstPointOf(branch.End())};
}

template <std::size_t kDimensions>
void BarnesHutForces<kDimensions>::Halve(const Branch& branch) {
  const std::span<WeightedPoint> its = PointsOf(branch);
  Place least = its.front().place, most = least;
  for (const WeightedPoint& point : its) {
    for (std::size_t k = 0; k < kDimensions; ++k) {
      least[k] = std::min(least[k], point.place[k]);
      most[k] = std::max(most[k], point.place[k]);
    }
  }
  std::size_t widest = 0;
  double square = 0;
  for (std::size_t k = 0; k < kDimensions; ++k) {
    if (most[k] - least[k] > most[widest] - least[widest]) widest = k;
    square += (most[k] - least[k]) * (most[k] - least[k]);
  }
  GroupOf(branch).reach = farAway * farAway * square;
  if (branch.height == 0) return;
  std::nth_element(its.begin(), its.begin() + std::ssize(PointsOf(branch.Left())), its.end(),
                   [=](const WeightedPoint& a, const WeightedPoint& b) {
                     return a.place[widest] != b.place[widest] ? a.place[widest] < b.place[widest]
                                                               : a.number < b.number;
                   });
}

template <std::size_t kDimensions>
void BarnesHutForces<kDimensions>::Sum(const Branch& branch) {
  Group sum{.middle = {}, .weight = 0, .reach = GroupOf(branch).reach};
  const auto add = [&](const Place& place, double weight) {
    sum.weight += weight;
    for (std::size_t k = 0; k < kDimensions; ++k) sum.middle[k] += weight * place[k];
  };
  if (branch.height > 0) {
    for (const Branch& half : {branch.Left(), branch.Right()})
      add(GroupOf(half).middle, GroupOf(half).weight);
  } else {
    for (const WeightedPoint& point : PointsOf(branch)) add(point.place, point.weight);
  }
  for (double& part : sum.middle) part /= sum.weight;
  GroupOf(branch) = sum;
}

template <std::size_t kDimensions>
void BarnesHutForces<kDimensions>::Arrange(const Branch& branch) {
  Halve(branch);
  if (branch.height > 0) Arrange(branch.Left()), Arrange(branch.Right());
  Sum(branch);
}

// Each process builds some low branches; above these it only splits the nodes on the path to them.
template <std::size_t kDimensions>
Status BarnesHutForces<kDimensions>::Read(const TaskGroup& taskGroup, std::span<const Place> places) {
  constexpr int kLevelsAbove = 7;
  constexpr std::size_t kWorthAThread = 4096;  // points
  const int low = std::max(levels - kLevelsAbove, 0);
  const std::size_t count = std::size_t{1} << (levels - low), threads = points.size() / kWorthAThread;
  const std::size_t begin = taskGroup.BeginOf(taskGroup.Rank(), count) << low,
                    end = taskGroup.BeginOf(taskGroup.Rank() + 1, count) << low;  // leaves
  for (WeightedPoint& point : points) point.place = places[point.number];
  for (int height = levels; height > low && begin < end; --height) {
    const std::size_t first = begin >> height, last = (end - 1) >> height;
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), last - first + 1, threads, [&](std::size_t i) {
      Halve({(first + i) << height, height});
      return Status();
    }));
  }
  RETURN_IF_FAILED(taskGroup.RunJobs(count, threads, [&](std::size_t i) {
    Arrange({i << low, low});
    return Status();
  }));
  taskGroup.ShareResults(count, std::span(points), [&](std::size_t i) { return FirstPointOf(i << low); });
  taskGroup.ShareResults(count, std::span(groups),
                         [&](std::size_t i) { return PlaceOf(HighestAt(i << low)); });
  for (int height = low + 1; height <= levels; ++height) {
    for (Branch branch{0, height}; branch.leaf < count << low; branch.leaf = branch.End()) Sum(branch);
  }
  return {};
}

// Points are processed in the order of leaves, since neighbouring points need the same groups.
template <std::size_t kDimensions>
Status BarnesHutForces<kDimensions>::Find(ThreadPool& pool, std::size_t first,
                                          std::span<Place> forces) const {
  constexpr std::size_t kPointsOfAJob = 256;
  const std::size_t jobs = (forces.size() + kPointsOfAJob - 1) / kPointsOfAJob;
  return RunJobs(pool, jobs, jobs, [&](std::size_t job) {
    const std::size_t end = points.size() * (job + 1) / jobs;
    for (std::size_t i = points.size() * job / jobs; i < end; ++i) {
      const std::size_t own = points[i].number - first;
      if (own < forces.size()) forces[own] = ForceOn(points[i].place);
    }
    return Status();
  });
}

template <std::size_t kDimensions>
auto BarnesHutForces<kDimensions>::ForceOn(const Place& place) const -> Place {
  Place force{};
  const auto squareTo = [&](const Place& other) {
    double square = (place[0] - other[0]) * (place[0] - other[0]);
    for (std::size_t k = 1; k < kDimensions; ++k) square += (place[k] - other[k]) * (place[k] - other[k]);
    return square;
  };
  const auto push = [&](const Place& from, double weight, double square) {
    const double part = square > 0 ? weight / square : 0;
    for (std::size_t k = 0; k < kDimensions; ++k) force[k] += part * (place[k] - from[k]);
  };
  Branch branch{0, levels};
  for (const Group* group = groups.data(); group != groups.data() + groups.size();) {
    if (const double square = squareTo(group->middle); square > group->reach) {
      push(group->middle, group->weight, square);
    } else if (branch.height > 0) {
      branch = branch.Left();
      ++group;
      continue;
    } else {
      for (std::size_t i = FirstPointOf(branch.leaf), end = FirstPointOf(branch.End()); i < end; ++i) {
        push(points[i].place, points[i].weight, squareTo(points[i].place));
      }
    }
    group += (std::size_t{2} << branch.height) - 1;
    branch = HighestAt(branch.End());
  }
  return force;
}

template class BarnesHutForces<2>;
template class BarnesHutForces<3>;

}  // namespace zolt
