#include "engines/graphs/layouts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "engines/graphs/dealt_graph.h"
#include "engines/graphs/far_forces.h"
#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "runtime/util/free_room.h"

namespace zolt {
namespace {

// Numbers from -1 to 1 that look random and are always the same.
double Scatter(std::uint64_t number) {
  return std::ldexp(static_cast<double>(smix64(number + kGoldenRatio) >> 11), -52) - 1;
}
Point ScatteredPoint(std::uint64_t number, bool isFlat) {
  return {Scatter(3 * number), Scatter(3 * number + 1), isFlat ? 0 : Scatter(3 * number + 2)};
}

template <std::size_t kDimensions>
using Places = std::vector<std::array<double, kDimensions>>;

template <std::size_t kDimensions>
double LengthOf(const std::array<double, kDimensions>& way) {
  double square = way[0] * way[0];
  for (std::size_t k = 1; k < kDimensions; ++k) square += way[k] * way[k];
  return std::sqrt(square);
}

// Edges pull their ends together, all vertices push each other away, and each of them goes a step into the
// direction of the sum. `next` is the push and becomes the place. Returns the square of the force.
template <std::size_t kDimensions>
double Step(const GraphView& graph, const Places<kDimensions>& places, std::size_t vertex, double step,
            std::array<double, kDimensions>& next) {
  constexpr double kPush = 0.2;
  const auto& place = places[vertex];
  auto force = next;
  for (double& part : force) part *= kPush;
  for (const std::uint32_t neighbour : graph[static_cast<std::uint32_t>(vertex)]) {
    auto way = places[neighbour];
    for (std::size_t k = 0; k < kDimensions; ++k) way[k] -= place[k];
    const double distance = LengthOf(way);
    for (std::size_t k = 0; k < kDimensions; ++k) force[k] += distance * way[k];
  }
  const double length = LengthOf(force), part = length > 0 ? step / length : 0;
  for (std::size_t k = 0; k < kDimensions; ++k) next[k] = place[k] + part * force[k];
  return length * length;
}

// Steps are as long for all vertices, and become shorter when they lead nowhere. An edge has about the
// length 1.
template <std::size_t kDimensions>
Status Settle(const Team& team, const DealtGraph& dealt, const LayoutOptions& options,
              Places<kDimensions>& places) {
  constexpr double kShorter = 0.9;
  constexpr int kPatience = 5;  // rounds that get better before steps grow again
  constexpr std::size_t kBlock = DealtGraph::kBlock;
  // Few vertices cost little, and many have found good places before.
  const auto enough = static_cast<std::int32_t>(20 + std::min(200'000 / dealt.graph.size, 280u));
  const double farAway =
      options.way == options.AllPairs ? std::numeric_limits<double>::infinity() : options.farAway;
  FarForces<kDimensions> far(dealt.weights, farAway);
  std::vector<std::size_t> blocks;  // the first one of each process
  for (const std::size_t first : dealt.firsts) blocks.push_back((first + kBlock - 1) / kBlock);
  const auto rank = static_cast<std::size_t>(team.Rank());
  const std::size_t first = dealt.firsts[rank], jobs = blocks[rank + 1] - blocks[rank];
  Places<kDimensions> next(dealt.firsts[rank + 1] - first);  // of this process
  std::vector<double> energies(blocks.back());
  double step = 1, before = std::numeric_limits<double>::infinity();
  int better = 0;
  for (std::int32_t round = 0; round < std::min(options.mostRounds, enough) && step > options.rest; ++round) {
    RETURN_IF_FAILED(far.Read(team, places));
    RETURN_IF_FAILED(far.Find(team.Workers(), first, next));
    RETURN_IF_FAILED(RunJobs(team.Workers(), jobs, jobs, [&](std::size_t job) {
      double energy = 0;
      for (std::size_t i = job * kBlock; i < std::min((job + 1) * kBlock, next.size()); ++i) {
        energy += Step(dealt.graph, places, first + i, step, next[i]);
      }
      energies[blocks[rank] + job] = energy;
      return Status();
    }));
    std::ranges::copy(next, places.data() + first);
    RETURN_IF_FAILED(team.Agree());
    team.ShareFrom(std::span(places), dealt.firsts);
    team.ShareFrom(std::span(energies), blocks);
    const double energy = std::accumulate(energies.begin(), energies.end(), 0.0);
    if (energy < before) {
      if (++better >= kPatience) better = 0, step /= kShorter;
    } else {
      better = 0;
      step *= kShorter;
    }
    before = energy;
  }
  return {};
}

// A coarser graph is laid out first, and its vertices give their places to those that they stand for.
template <std::size_t kDimensions>
Status PlaceByCoarser(const Team& team, DealtGraph dealt, const LayoutOptions& options,
                      Places<kDimensions>& places) {
  constexpr std::uint32_t kSmall = 16;
  if (!team.IsAlone() && dealt.IsOfLast()) {
    dealt.ForgetOthers();
    if (team.IsLast()) RETURN_IF_FAILED(PlaceByCoarser(team.Workers(), std::move(dealt), options, places));
    return team.Tell(places);
  }
  const std::uint32_t size = dealt.graph.size;
  std::vector<std::uint32_t> groups;
  Places<kDimensions> ofGroups;
  if (size > kSmall) {
    DealtGraph coarse;
    RETURN_IF_FAILED(dealt.Coarsen(team, groups, coarse));
    if (coarse.graph.size < size)
      RETURN_IF_FAILED(PlaceByCoarser(team, std::move(coarse), options, ofGroups));
  }
  AskForRoom(places, size);
  places.resize(size);
  const double growth = ofGroups.empty() ? 0 : std::sqrt(size / static_cast<double>(ofGroups.size()));
  for (std::uint32_t i = 0; i < size; ++i) {
    const Point nearby = ScatteredPoint(i, options.isFlat);
    for (std::size_t k = 0; k < kDimensions; ++k) {
      places[i][k] = ofGroups.empty() ? nearby[k] : growth * ofGroups[groups[i]][k] + nearby[k] / 2;
    }
  }
  FreeRoom(groups);
  FreeRoom(ofGroups);
  return Settle(team, dealt, options, places);
}

// Every process holds some numbers for each vertex: in the plane they are a third fewer.
template <std::size_t kDimensions>
Status PlaceBySprings(const Team& team, const GraphView& graph, const LayoutOptions& options,
                      std::vector<Point>& points) {
  DealtGraph dealt;
  RETURN_IF_FAILED(dealt.Deal(team, graph));
  Places<kDimensions> places;
  RETURN_IF_FAILED(PlaceByCoarser(team, std::move(dealt), options, places));
  AskForRoom(points, places.size());
  points.resize(places.size());
  for (std::size_t i = 0; i < places.size(); ++i) std::ranges::copy(places[i], points[i].begin());
  return {};
}

// How far all vertices are from one of them.
void FindSteps(const GraphView& graph, std::uint32_t first, std::span<std::uint32_t> steps) {
  constexpr std::uint32_t kFar = 0xFFFFFFFF;
  std::ranges::fill(steps, kFar);
  std::vector<std::uint32_t> order{first};
  steps[first] = 0;
  for (std::size_t i = 0; i < order.size(); ++i) {
    for (const std::uint32_t neighbour : graph[order[i]]) {
      if (steps[neighbour] != kFar) continue;
      steps[neighbour] = steps[order[i]] + 1;
      order.push_back(neighbour);
    }
  }
}

// Takes two vertices after the other and moves them towards the distance that they should have: much at
// first, and then less and less. In large graphs all vertices look at some of the others only.
Status PlaceByDistances(WorkerPool& pool, const GraphView& graph, const LayoutOptions& options,
                        std::span<Point> places) {
  constexpr std::uint32_t kMostAnchors = 500;
  constexpr std::size_t kMostSteps = 3'000'000;  // kept, and looked at in each round
  constexpr int kMostRounds = 30;
  const auto anchors = static_cast<std::uint32_t>(
      std::min<std::size_t>({graph.size, kMostAnchors, kMostSteps / graph.size + 10}));
  const auto vertexOf = [&](std::size_t anchor) {
    return static_cast<std::uint32_t>(anchor * graph.size / anchors);
  };
  std::vector<std::uint32_t> steps;
  AskForRoom(steps, std::size_t{anchors} * graph.size);
  steps.resize(std::size_t{anchors} * graph.size);
  RETURN_IF_FAILED(RunJobs(pool, anchors, anchors, [&](std::size_t i) {
    FindSteps(graph, vertexOf(i), std::span(steps).subspan(i * graph.size, graph.size));
    return Status();
  }));
  const double farthest = *std::ranges::max_element(steps);
  for (std::uint32_t i = 0; i < graph.size; ++i) {
    const Point place = ScatteredPoint(i, true);
    for (std::size_t k = 0; k < 2; ++k) places[i][k] = farthest * place[k] / 2;
  }
  const int rounds = std::clamp(options.mostRounds, 1, kMostRounds);
  const double cooling = rounds > 1 ? std::log(farthest * farthest / 0.1) / (rounds - 1) : 0;
  return pool.Run(1, [&](Worker&) {
    Effort effort;
    const auto adjust = [&](std::uint32_t a, std::uint32_t b, double wanted, double heat) {
      Point &one = places[a], &other = places[b];
      const double x = one[0] - other[0], y = one[1] - other[1], distance = std::sqrt(x * x + y * y);
      if (!(distance > 0)) return;
      const double part = std::min(heat / (wanted * wanted), 1.0) * (wanted - distance) / distance / 2;
      one[0] += part * x, one[1] += part * y;
      other[0] -= part * x, other[1] -= part * y;
    };
    for (int round = 0; round < rounds; ++round) {
      const double heat = farthest * farthest * std::exp(-cooling * round);
      for (std::size_t anchor = 0; anchor < anchors; ++anchor) {
        // In an order that differs from round to round.
        const std::size_t chosen = (anchor * 7919 + static_cast<std::size_t>(round)) % anchors;
        effort.Spend(graph.size);
        for (std::uint32_t i = 0; i < graph.size; ++i) {
          const std::uint32_t wanted = steps[chosen * graph.size + i];
          if (wanted > 0) adjust(vertexOf(chosen), i, wanted, heat);
        }
      }
      for (std::uint32_t i = 0; anchors < graph.size && i < graph.size; ++i) {
        for (const std::uint32_t neighbour : graph[i]) adjust(i, neighbour, 1, heat);
      }
    }
    return Status();
  });
}

// Fills the box with them as far as they keep their proportions, in its middle.
void FitInto(const Point& extents, std::span<Point> places) {
  Point least = places.front(), most = least;
  for (const Point& place : places) {
    for (std::size_t k = 0; k < 3; ++k) {
      least[k] = std::min(least[k], place[k]);
      most[k] = std::max(most[k], place[k]);
    }
  }
  double scale = std::numeric_limits<double>::infinity();
  for (std::size_t k = 0; k < 3; ++k) {
    if (most[k] > least[k]) scale = std::min(scale, extents[k] / (most[k] - least[k]));
  }
  if (!std::isfinite(scale)) scale = 0;
  for (Point& place : places) {
    for (std::size_t k = 0; k < 3; ++k) {
      place[k] = extents[k] / 2 + scale * (place[k] - (least[k] + most[k]) / 2);
    }
  }
}

}  // namespace

Status PlaceVertices(const Team& team, const GraphView& graph, const LayoutOptions& options,
                     std::vector<Point>& places) {
  places.clear();
  if (graph.size <= 2) {
    places.resize(graph.size);
    if (graph.size == 2) places[1][0] = 1;
  } else if (options.way == options.Distances) {
    places.resize(graph.size);
    RETURN_IF_FAILED(PlaceByDistances(team.Workers(), graph, options, places));
  } else {
    RETURN_IF_FAILED((options.isFlat ? PlaceBySprings<2> : PlaceBySprings<3>)(team, graph, options, places));
  }
  const bool isRaised = options.way != options.Distances;
  FitInto({options.extents[0], options.extents[1], isRaised ? options.extents[2] : 0}, places);
  return {};
}

void KeepApart(std::span<Point> places) {
  std::vector<std::uint32_t> order(places.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, [&](std::uint32_t a, std::uint32_t b) {
    return places[a] != places[b] ? places[a] < places[b] : a < b;
  });
  constexpr double kFar = std::numeric_limits<double>::infinity();
  for (std::size_t i = 1; i < order.size(); ++i) {
    const Point& before = places[order[i - 1]];
    Point& place = places[order[i]];
    if (before < place) continue;
    place = {before[0], std::nextafter(before[1], kFar), before[2]};
  }
}

}  // namespace zolt
