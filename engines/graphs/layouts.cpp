#include "engines/graphs/layouts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "engines/graphs/barnes_hut.h"
#include "engines/graphs/distributed_graph.h"
#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "runtime/util/free_memory.h"

namespace zolt {
namespace {

// Returns a pseudorandom number from -1 to 1, always the same for the same argument.
double Scatter(std::uint64_t number) {
  return std::ldexp(static_cast<double>(smix64(number + kGoldenRatio) >> 11), -52) - 1;
}
Point ScatteredPoint(std::uint64_t number, bool isFlat) {
  return {Scatter(3 * number), Scatter(3 * number + 1), isFlat ? 0 : Scatter(3 * number + 2)};
}

template <std::size_t kDimensions>
using Places = std::vector<std::array<double, kDimensions>>;

template <std::size_t kDimensions>
double LengthOf(const std::array<double, kDimensions>& difference) {
  double square = difference[0] * difference[0];
  for (std::size_t k = 1; k < kDimensions; ++k) square += difference[k] * difference[k];
  return std::sqrt(square);
}

// Moves a vertex by `step` in the direction of its total force: edges attract, all vertices repel. `next`
// contains the repulsive force and returns the new place. Returns the squared force.
template <std::size_t kDimensions>
double Step(const GraphView& graph, const Places<kDimensions>& places, std::size_t vertex, double step,
            std::array<double, kDimensions>& next) {
  constexpr double kPush = 0.2;
  const auto& place = places[vertex];
  auto force = next;
  for (double& part : force) part *= kPush;
  for (const std::uint32_t neighbour : graph[static_cast<std::uint32_t>(vertex)]) {
    auto difference = places[neighbour];
    for (std::size_t k = 0; k < kDimensions; ++k) difference[k] -= place[k];
    const double distance = LengthOf(difference);
    for (std::size_t k = 0; k < kDimensions; ++k) force[k] += distance * difference[k];
  }
  const double length = LengthOf(force), part = length > 0 ? step / length : 0;
  for (std::size_t k = 0; k < kDimensions; ++k) next[k] = place[k] + part * force[k];
  return length * length;
}

// Iterates until the layout is stable. All vertices move by the same step, which shrinks when the energy
// doesn't decrease. Edges have a length of about 1.
template <std::size_t kDimensions>
Status RelaxForces(const TaskGroup& taskGroup, const DistributedGraph& distributed,
                   const LayoutOptions& options, Places<kDimensions>& places) {
  constexpr double kShorter = 0.9;
  constexpr int kPatience = 5;  // improving rounds before the step grows again
  constexpr std::size_t kBlock = DistributedGraph::kBlock;
  // Small graphs are cheap, and large ones start near their final layout.
  const auto enough = static_cast<std::int32_t>(20 + std::min(200'000 / distributed.graph.size, 280u));
  const double farAway =
      options.algorithm == options.AllPairs ? std::numeric_limits<double>::infinity() : options.farAway;
  BarnesHutForces<kDimensions> far(distributed.weights, farAway);
  std::vector<std::size_t> blocks;  // first block of each process
  for (const std::size_t first : distributed.firsts) blocks.push_back((first + kBlock - 1) / kBlock);
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  const std::size_t first = distributed.firsts[rank], jobs = blocks[rank + 1] - blocks[rank];
  Places<kDimensions> next(distributed.firsts[rank + 1] - first);  // of this process
  std::vector<double> energies(blocks.back());
  double step = 1, before = std::numeric_limits<double>::infinity();
  int better = 0;
  for (std::int32_t round = 0; round < std::min(options.mostRounds, enough) && step > options.rest; ++round) {
    RETURN_IF_FAILED(far.Read(taskGroup, places));
    RETURN_IF_FAILED(far.Find(taskGroup.Threads(), first, next));
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), jobs, jobs, [&](std::size_t job) {
      double energy = 0;
      for (std::size_t i = job * kBlock; i < std::min((job + 1) * kBlock, next.size()); ++i) {
        energy += Step(distributed.graph, places, first + i, step, next[i]);
      }
      energies[blocks[rank] + job] = energy;
      return Status();
    }));
    std::ranges::copy(next, places.data() + first);
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.ShareRange(std::span(places), distributed.firsts);
    taskGroup.ShareRange(std::span(energies), blocks);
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

// Multilevel layout: lays out a coarser graph first, whose vertices give their places to those they
// represent.
template <std::size_t kDimensions>
Status PlaceByCoarser(const TaskGroup& taskGroup, DistributedGraph distributed, const LayoutOptions& options,
                      Places<kDimensions>& places) {
  constexpr std::uint32_t kSmall = 16;
  if (!taskGroup.IsAlone() && distributed.IsOnlyOnLast()) {
    distributed.AssignAllToLast();
    if (taskGroup.IsLast())
      RETURN_IF_FAILED(PlaceByCoarser(taskGroup.Threads(), std::move(distributed), options, places));
    return taskGroup.Broadcast(places);
  }
  const std::uint32_t size = distributed.graph.size;
  std::vector<std::uint32_t> groups;
  Places<kDimensions> ofGroups;
  if (size > kSmall) {
    DistributedGraph coarse;
    RETURN_IF_FAILED(distributed.Coarsen(taskGroup, groups, coarse));
    if (coarse.graph.size < size)
      RETURN_IF_FAILED(PlaceByCoarser(taskGroup, std::move(coarse), options, ofGroups));
  }
  CheckCapacity(places, size);
  places.resize(size);
  const double growth = ofGroups.empty() ? 0 : std::sqrt(size / static_cast<double>(ofGroups.size()));
  for (std::uint32_t i = 0; i < size; ++i) {
    const Point nearby = ScatteredPoint(i, options.isFlat);
    for (std::size_t k = 0; k < kDimensions; ++k) {
      places[i][k] = ofGroups.empty() ? nearby[k] : growth * ofGroups[groups[i]][k] + nearby[k] / 2;
    }
  }
  FreeMemory(groups);
  FreeMemory(ofGroups);
  return RelaxForces(taskGroup, distributed, options, places);
}

template <std::size_t kDimensions>
std::vector<Point> AsPoints(const Places<kDimensions>& places) {
  std::vector<Point> points;
  CheckCapacity(points, places.size());
  points.resize(places.size());
  for (std::size_t i = 0; i < places.size(); ++i) std::ranges::copy(places[i], points[i].begin());
  return points;
}

// Each process stores several numbers per vertex, a third fewer in the plane.
template <std::size_t kDimensions>
Status PlaceBySprings(const TaskGroup& taskGroup, const GraphView& graph, const LayoutOptions& options,
                      std::vector<Point>& points) {
  DistributedGraph distributed;
  RETURN_IF_FAILED(distributed.Distribute(taskGroup, graph));
  Places<kDimensions> places;
  RETURN_IF_FAILED(PlaceByCoarser(taskGroup, std::move(distributed), options, places));
  points = AsPoints(places);
  return {};
}

// Breadth-first search: finds the distances of all vertices from `first`.
void FindDistances(const GraphView& graph, std::uint32_t first, std::span<std::uint32_t> steps) {
  constexpr std::uint32_t kFar = 0xFFFFFFFF;
  constexpr std::size_t kAhead = 8;
  std::ranges::fill(steps, kFar);
  std::vector<std::uint32_t> order{first};
  steps[first] = 0;
  for (std::size_t i = 0; i < order.size(); ++i) {
    if (i + 2 * kAhead < order.size()) {  // vertices are scattered in memory
      __builtin_prefetch(&graph.begins[order[i + 2 * kAhead]]);
      __builtin_prefetch(graph[order[i + kAhead]].data());
    }
    for (const std::uint32_t neighbour : graph[order[i]]) {
      if (steps[neighbour] != kFar) continue;
      steps[neighbour] = steps[order[i]] + 1;
      order.push_back(neighbour);
    }
  }
}

// Pivot vertices: in large graphs distances are only computed to some vertices.
class Pivots {
 public:
  explicit Pivots(std::size_t itsVertices)
      : vertices(itsVertices), count(std::min({vertices, kMost, kMostSteps / vertices + 10})) {}

  std::size_t Count() const { return count; }
  std::uint32_t VertexOf(std::size_t pivot) const {
    return static_cast<std::uint32_t>(pivot * vertices / count);
  }
  // Returns an order that changes from round to round.
  std::size_t InTurn(std::size_t turn, std::size_t round) const { return (turn * 7919 + round) % count; }
  // Computes the distances of all vertices from `many` pivots, starting with `first`.
  Status FindSteps(ThreadPool& pool, const GraphView& graph, std::size_t first, std::size_t many,
                   std::vector<std::uint32_t>& steps) const {
    CheckCapacity(steps, many * vertices);
    steps.resize(many * vertices);
    return RunJobs(pool, many, many, [&](std::size_t i) {
      FindDistances(graph, VertexOf(first + i), std::span(steps).subspan(i * vertices, vertices));
      return Status();
    });
  }

 private:
  static constexpr std::size_t kMost = 500;
  static constexpr std::size_t kMostSteps = 3'000'000;  // stored, and read in each round

  const std::size_t vertices, count;
};

// Annealing schedule: how far vertices may move in each round, decreasing exponentially.
std::vector<double> AnnealingSchedule(const LayoutOptions& options, double farthest) {
  constexpr int kMostRounds = 30;
  const int rounds = std::clamp(options.mostRounds, 1, kMostRounds);
  const double cooling = rounds > 1 ? std::log(farthest * farthest / 0.1) / (rounds - 1) : 0;
  std::vector<double> heats;
  for (int round = 0; round < rounds; ++round)
    heats.push_back(farthest * farthest * std::exp(-cooling * round));
  return heats;
}

Places<2> ScatteredPlaces(std::uint32_t count, double extent) {
  Places<2> places;
  CheckCapacity(places, count);
  places.resize(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const Point place = ScatteredPoint(i, true);
    places[i] = {extent * place[0] / 2, extent * place[1] / 2};
  }
  return places;
}

// Returns the move that brings a place closer to the wanted distance from the other one, assuming that both
// move.
inline std::array<double, 2> MoveOf(const std::array<double, 2>& one, const std::array<double, 2>& other,
                                    double wanted, double temperature) {
  const double x = one[0] - other[0], y = one[1] - other[1], distance = std::sqrt(x * x + y * y);
  const double part = std::min(temperature / (wanted * wanted), 1.0) * (wanted - distance) / distance / 2;
  const bool moves = distance > 0 && wanted > 0;
  return {moves ? part * x : 0, moves ? part * y : 0};
}

// Stochastic gradient descent on pairs of vertices, moving both. If all vertices are pivots, their distances
// are sufficient, and the graph needs no edges.
Status MovePairs(ThreadPool& pool, const GraphView& graph, std::span<const std::uint32_t> steps,
                 const LayoutOptions& options, Places<2>& places) {
  const Pivots pivots(graph.size);
  const double farthest = std::ranges::max(steps);
  places = ScatteredPlaces(graph.size, farthest);
  return pool.Run(1, [&](PoolThread&) {
    Effort effort;
    std::size_t round = 0;
    for (const double temperature : AnnealingSchedule(options, farthest)) {
      const auto adjust = [&](std::uint32_t a, std::uint32_t b, double wanted) {
        const auto [x, y] = MoveOf(places[a], places[b], wanted, temperature);
        places[a][0] += x, places[a][1] += y;
        places[b][0] -= x, places[b][1] -= y;
      };
      for (std::size_t turn = 0; turn < pivots.Count(); ++turn) {
        const std::size_t pivot = pivots.InTurn(turn, round);
        const std::uint32_t vertex = pivots.VertexOf(pivot);
        effort.Spend(graph.size);
        for (std::uint32_t i = 0; i < graph.size; ++i) adjust(vertex, i, steps[pivot * graph.size + i]);
      }
      for (std::uint32_t i = 0; pivots.Count() < graph.size && i < graph.size; ++i) {
        for (const std::uint32_t neighbour : graph[i]) adjust(i, neighbour, 1);
      }
      ++round;
    }
    return Status();
  });
}

// Path lengths from each pivot in turn.
struct DistributedDistances {
  std::vector<std::uint32_t> toOwn;     // to the vertices of this process
  std::vector<std::uint32_t> toPivots;  // to the pivots

  // The last process of the task group computes them, since paths can lead anywhere, and distributes them.
  Status Find(const TaskGroup& taskGroup, const GraphView& graph, const Pivots& pivots,
              std::span<const std::size_t> firsts) {
    const std::size_t rank = static_cast<std::size_t>(taskGroup.Rank()),
                      own = firsts[rank + 1] - firsts[rank];
    const std::size_t count = pivots.Count(), atOnce = taskGroup.Threads().Size();
    CheckCapacity(toOwn, count * own);
    toOwn.resize(count * own);
    std::vector<std::uint32_t> some;
    std::vector<Communicator::Bytes> out(firsts.size() - 1);
    std::vector<Communicator::Room> in(out.size());
    for (std::size_t pivot = 0; pivot < count; ++pivot) {
      if (taskGroup.IsLast()) {
        if (pivot % atOnce == 0) {
          RETURN_IF_FAILED(
              pivots.FindSteps(taskGroup.Threads(), graph, pivot, std::min(atOnce, count - pivot), some));
        }
        const auto its = std::span(some).subspan(pivot % atOnce * graph.size);
        for (std::size_t i = 0; i < count; ++i) toPivots.push_back(its[pivots.VertexOf(i)]);
        for (std::size_t i = 0; i < out.size(); ++i)
          out[i] = std::as_bytes(its.subspan(firsts[i], firsts[i + 1] - firsts[i]));
      }
      in.back() = std::as_writable_bytes(std::span(toOwn).subspan(pivot * own, own));
      if (taskGroup.IsAlone()) std::ranges::copy(out.back(), in.back().begin());
      if (!taskGroup.IsAlone()) RETURN_IF_FAILED(taskGroup.Exchange(out, in));
    }
    return taskGroup.Broadcast(toPivots);
  }
};

// Parallel variant for large graphs: places the pivots first and fixes them. Each vertex then moves relative
// to the pivots and to the places of its neighbours in the previous round, so all vertices can move at once.
Status MoveAllAtOnce(const TaskGroup& taskGroup, const GraphView& graph, const LayoutOptions& options,
                     Places<2>& places) {
  constexpr std::size_t kBlock = DistributedGraph::kBlock;
  DistributedGraph distributed;
  RETURN_IF_FAILED(distributed.Distribute(taskGroup, graph));
  const Pivots pivots(graph.size);
  DistributedDistances steps;
  RETURN_IF_FAILED(steps.Find(taskGroup, graph, pivots, distributed.firsts));
  Places<2> ofPivots;
  const GraphView between{static_cast<std::uint32_t>(pivots.Count()), nullptr, nullptr};
  RETURN_IF_FAILED(MovePairs(taskGroup.Threads(), between, steps.toPivots, {}, ofPivots));
  const double farthest = std::ranges::max(steps.toPivots);
  places = ScatteredPlaces(graph.size, farthest);
  const std::size_t rank = static_cast<std::size_t>(taskGroup.Rank()), first = distributed.firsts[rank];
  Places<2> next(places.data() + first, places.data() + distributed.firsts[rank + 1]);
  const std::size_t jobs = (next.size() + kBlock - 1) / kBlock;
  std::size_t round = 0;
  for (const double temperature : AnnealingSchedule(options, farthest)) {
    const auto move = [temperature](std::array<double, 2>& place, std::array<double, 2> other,
                                    double wanted) {
      const auto [x, y] = MoveOf(place, other, wanted, temperature);
      place[0] += x, place[1] += y;
    };
    const auto moveBlock = [&](std::size_t job) {
      const std::size_t begin = job * kBlock, end = std::min(begin + kBlock, next.size());
      for (std::size_t i = begin; i < end; ++i) {
        for (const std::uint32_t other : distributed.graph[static_cast<std::uint32_t>(first + i)]) {
          move(next[i], places[other], 1);
        }
      }
      for (std::size_t turn = 0; turn < pivots.Count(); ++turn) {
        const std::size_t pivot = pivots.InTurn(turn, round);
        const std::array<double, 2> other = ofPivots[pivot];
        for (std::size_t i = begin; i < end; ++i) move(next[i], other, steps.toOwn[pivot * next.size() + i]);
      }
      return Status();
    };
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), jobs, jobs, moveBlock));
    std::ranges::copy(next, places.data() + first);
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.ShareRange(std::span(places), distributed.firsts);
    ++round;
  }
  // Leaves of the same vertex have equal distances to everything and would coincide.
  for (std::uint32_t i = 0; i < graph.size; ++i) {
    const Point nearby = ScatteredPoint(graph.size + std::uint64_t{i}, true);
    for (std::size_t k = 0; k < 2; ++k) places[i][k] += nearby[k] / 4;
  }
  return {};
}

// Stress layout: distances between points approximate path lengths.
Status PlaceByDistances(const TaskGroup& taskGroup, const GraphView& graph, const LayoutOptions& options,
                        std::vector<Point>& points) {
  constexpr std::uint32_t kMany = 20'000;  // vertices
  Places<2> places;
  if (graph.size >= kMany) {
    RETURN_IF_FAILED(MoveAllAtOnce(taskGroup, graph, options, places));
  } else {
    if (taskGroup.IsLast()) {
      const Pivots pivots(graph.size);
      std::vector<std::uint32_t> steps;
      RETURN_IF_FAILED(pivots.FindSteps(taskGroup.Threads(), graph, 0, pivots.Count(), steps));
      RETURN_IF_FAILED(MovePairs(taskGroup.Threads(), graph, steps, options, places));
    }
    RETURN_IF_FAILED(taskGroup.Broadcast(places));
  }
  points = AsPoints(places);
  return {};
}

// Scales the points to fit into the box, centred and with their proportions.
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

Status LayOutGraph(const TaskGroup& taskGroup, const GraphView& graph, const LayoutOptions& options,
                   std::vector<Point>& places) {
  places.clear();
  if (graph.size <= 2) {
    places.resize(graph.size);
    if (graph.size == 2) places[1][0] = 1;
  } else if (options.algorithm == options.Distances) {
    RETURN_IF_FAILED(PlaceByDistances(taskGroup, graph, options, places));
  } else {
    RETURN_IF_FAILED(
        (options.isFlat ? PlaceBySprings<2> : PlaceBySprings<3>)(taskGroup, graph, options, places));
  }
  const bool isRaised = options.algorithm != options.Distances;
  FitInto({options.extents[0], options.extents[1], isRaised ? options.extents[2] : 0}, places);
  return {};
}

void SeparatePoints(std::span<Point> places) {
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
