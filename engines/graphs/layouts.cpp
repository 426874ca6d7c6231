#include "engines/graphs/layouts.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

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

// Which vertices go together in a coarser graph: pairs of neighbours, and those that find no partner with a
// neighbour that has one.
std::uint32_t PairUp(const GraphView& graph, std::span<std::uint32_t> groups) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  std::ranges::fill(groups, kNone);
  std::uint32_t count = 0;
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    if (groups[vertex] != kNone) continue;
    std::uint32_t partner = kNone;  // with few neighbours, so that the others find one, too
    for (const std::uint32_t neighbour : graph[vertex]) {
      if (groups[neighbour] != kNone) continue;
      if (partner == kNone || graph[neighbour].size() < graph[partner].size()) partner = neighbour;
    }
    if (partner == kNone && !graph[vertex].empty()) {
      groups[vertex] = groups[graph[vertex].front()];
    } else {
      groups[vertex] = count++;
      if (partner != kNone) groups[partner] = groups[vertex];
    }
  }
  return count;
}

constexpr std::size_t kPlacesOfAJob = 256;

// The neighbours of those vertices whose places this process finds.
class OwnEdges {
 public:
  // The last one of a team has the whole graph.
  Status Deal(const Team& team, const GraphView& graph) {
    own = graph;
    if (team.IsAlone()) return {};
    const std::size_t jobs = JobsOf(graph.size);
    const auto beginOf = [&](int rank) {
      return std::min<std::size_t>(team.BeginOf(rank, jobs) * kPlacesOfAJob, graph.size);
    };
    const auto members = static_cast<std::size_t>(team.Size());
    const bool hasAll = team.IsLast();
    std::vector<std::uint32_t> all, counts(beginOf(team.Rank() + 1) - beginOf(team.Rank()));
    for (std::uint32_t i = 0; hasAll && i < graph.size; ++i) {
      all.push_back(static_cast<std::uint32_t>(graph[i].size()));
    }
    std::vector<Communicator::Bytes> out(members);
    std::vector<Communicator::Room> in(members);
    const auto exchange = [&](std::span<const std::uint32_t> from, auto placeOf,
                              std::vector<std::uint32_t>& to) {
      for (int rank = 0; hasAll && rank < team.Size(); ++rank) {
        const std::size_t begin = placeOf(beginOf(rank)), end = placeOf(beginOf(rank + 1));
        out[static_cast<std::size_t>(rank)] = std::as_bytes(from.subspan(begin, end - begin));
      }
      in.back() = std::as_writable_bytes(std::span(to));
      return team.Exchange(out, in);
    };
    RETURN_IF_FAILED(exchange(all, std::identity(), counts));
    first = static_cast<std::uint32_t>(beginOf(team.Rank()));
    for (const std::uint32_t count : counts) begins.push_back(begins.back() + count);
    CheckInterruption(begins.back() * sizeof(std::uint32_t));
    neighbours.resize(begins.back());
    const std::span<const std::uint32_t> ofAll(graph.neighbours, hasAll ? graph.begins[graph.size] : 0);
    RETURN_IF_FAILED(exchange(
        ofAll, [&](std::size_t i) { return graph.begins[i]; }, neighbours));
    own = {static_cast<std::uint32_t>(counts.size()), begins.data(), neighbours.data()};
    return {};
  }

  std::span<const std::uint32_t> operator[](std::size_t vertex) const {
    return own[static_cast<std::uint32_t>(vertex) - first];
  }

  static std::size_t JobsOf(std::size_t vertices) { return (vertices + kPlacesOfAJob - 1) / kPlacesOfAJob; }

 private:
  GraphView own{};
  std::uint32_t first = 0;
  std::vector<std::size_t> begins{0};
  std::vector<std::uint32_t> neighbours;
};

// Edges pull their ends together, all vertices push each other away, and each of them goes a step into the
// direction of the sum. Steps are as long for all, and become shorter when they lead nowhere. An edge has
// about the length 1.
Status Settle(const Team& team, const OwnEdges& edges, std::span<const double> weights,
              const LayoutOptions& options, std::int32_t mostRounds, std::span<Point> places) {
  constexpr double kPush = 0.2, kShorter = 0.9;
  constexpr int kPatience = 5;  // rounds that get better before steps grow again
  const std::size_t jobs = OwnEdges::JobsOf(places.size());
  const auto beginOf = [&](std::size_t job) { return std::min(job * kPlacesOfAJob, places.size()); };
  const double farAway =
      options.way == options.AllPairs ? std::numeric_limits<double>::infinity() : options.farAway;
  FarForces far(weights, farAway);
  const std::size_t first = beginOf(team.BeginOf(team.Rank(), jobs));
  std::vector<Point> next(beginOf(team.BeginOf(team.Rank() + 1, jobs)) - first);  // of this process
  std::vector<double> energies(jobs);
  double step = 1, before = std::numeric_limits<double>::infinity();
  int better = 0;
  for (std::int32_t round = 0; round < mostRounds && step > options.rest; ++round) {
    RETURN_IF_FAILED(far.Read(team.Workers(), places));
    RETURN_IF_FAILED(team.RunJobs(jobs, jobs, [&](std::size_t job) {
      energies[job] = 0;
      for (std::size_t i = beginOf(job); i < beginOf(job + 1); ++i) {
        const Point& place = places[i];
        Point force = far.On(place);
        for (double& part : force) part *= kPush;
        for (const std::uint32_t neighbour : edges[i]) {
          const Point& other = places[neighbour];
          const Point way{other[0] - place[0], other[1] - place[1], other[2] - place[2]};
          const double distance = std::sqrt(way[0] * way[0] + way[1] * way[1] + way[2] * way[2]);
          for (std::size_t k = 0; k < 3; ++k) force[k] += distance * way[k];
        }
        const double length = std::sqrt(force[0] * force[0] + force[1] * force[1] + force[2] * force[2]);
        energies[job] += length * length;
        const double part = length > 0 ? step / length : 0;
        for (std::size_t k = 0; k < 3; ++k) next[i - first][k] = place[k] + part * force[k];
      }
      return Status();
    }));
    std::ranges::copy(next, places.data() + first);
    team.Share(jobs, places, beginOf);
    team.Share(jobs, std::span(energies), std::identity());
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

// A coarser graph is laid out first, and its vertices give their places to those that they stand for. What
// `held` knows of edges is gone then: there are many graphs at once. The last one of a team has the graphs,
// the others what they need of them for a while.
Status PlaceBySprings(const Team& team, const GraphView& graph, GroupedGraph* held,
                      const LayoutOptions& options, std::span<Point> places) {
  constexpr std::uint32_t kSmall = 16;
  constexpr std::uint32_t kWorthOthers = 4096;  // with fewer places a round is over before they answer
  if (!team.IsAlone() && graph.size < kWorthOthers) {
    if (team.IsLast()) RETURN_IF_FAILED(PlaceBySprings(Team(team.Workers()), graph, held, options, places));
    return team.TellInPlace(places);
  }
  std::vector<double> weights(graph.size, 1);
  if (held) weights = held->members;
  std::vector<std::uint32_t> groups(graph.size);
  GroupedGraph coarse;
  if (team.IsLast() && graph.size > kSmall) {
    const std::uint32_t count = PairUp(graph, groups);
    if (count < graph.size) coarse = GroupVertices(graph, groups, count, held);
    coarse.neighbours.shrink_to_fit();
  }
  OwnEdges edges;
  RETURN_IF_FAILED(edges.Deal(team, graph));
  if (held) FreeRoom(held->edges);
  if (held && !team.IsAlone()) FreeRoom(held->neighbours);
  RETURN_IF_FAILED(team.TellInPlace(std::span(groups)));
  RETURN_IF_FAILED(team.Tell(coarse.members));
  if (const std::size_t count = coarse.members.size(); count > 0) {
    std::vector<Point> ofGroups(count);
    RETURN_IF_FAILED(PlaceBySprings(team, coarse.View(), &coarse, options, ofGroups));
    const double growth = std::sqrt(static_cast<double>(graph.size) / static_cast<double>(count));
    for (std::uint32_t i = 0; i < graph.size; ++i) {
      const Point nearby = ScatteredPoint(i, options.isFlat);
      for (std::size_t k = 0; k < 3; ++k) places[i][k] = growth * ofGroups[groups[i]][k] + nearby[k] / 2;
    }
  } else {
    for (std::uint32_t i = 0; i < graph.size; ++i) places[i] = ScatteredPoint(i, options.isFlat);
  }
  coarse = {};
  FreeRoom(groups);
  // Few vertices cost little, and many have found good places before.
  const std::uint32_t rounds = 20 + std::min(200'000 / graph.size, 280u);
  return Settle(team, edges, weights, options,
                std::clamp(options.mostRounds, 0, static_cast<std::int32_t>(rounds)), places);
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
                     std::span<Point> places) {
  std::ranges::fill(places, Point{});
  if (graph.size == 2) {
    places[1][0] = 1;
  } else if (graph.size > 2) {
    RETURN_IF_FAILED(options.way == options.Distances
                         ? PlaceByDistances(team.Workers(), graph, options, places)
                         : PlaceBySprings(team, graph, nullptr, options, places));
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
