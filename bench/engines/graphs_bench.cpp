// Graph algorithms: connected components, centrality, layout and partitioning.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

#include "bench/reproducible_random.h"
#include "engines/graphs/measures.h"
#include "engines/graphs/path_measures.h"

namespace zolt {
namespace {

// Times graph algorithms on generated graphs and reports a measure of quality beside the time,
// such as the stress of a layout or the modularity of communities. Most benchmarks make edges from
// row numbers, have FindHypergroups turn them into connected parts, and repeat one algorithm on
// the first part. Others time the search for the parts itself, or MeasureGraph, which takes the
// edges directly. The first argument of a benchmark is the number of threads; a second one selects
// the algorithm, the number of parts or the shape of the graph.
std::uint32_t PickVertex(std::uint64_t row, std::uint64_t column, std::uint64_t choices) {
  return static_cast<std::uint32_t>(Pick(row, column, choices));
}

// A thread pool with the number of threads that the benchmark names as its first argument.
struct Pool {
  // The order of the members matters: the cache of threads uses the host, and the workers use the
  // cache. Members are created from top to bottom and destroyed in reverse, so each outlives what
  // depends on it.
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  ThreadCache threads{*host};
  ThreadPool workers;

  explicit Pool(benchmark::State& state) : workers(threads, static_cast<std::size_t>(state.range(0))) {}
};

// Distributes the edges over 64 lists in contiguous runs of nearly equal length. For 100,000
// edges, rows 0 to 1,562 go to list 0 and row 1,563 starts list 1. With fewer than 64 edges some
// lists stay empty.
template <typename EdgeOf>
std::vector<std::vector<GraphEdge>> MakeEdges(std::size_t count, EdgeOf edgeOf) {
  std::vector<std::vector<GraphEdge>> edges(64);
  for (std::size_t row = 0; row < count; ++row) {
    const auto [from, to] = edgeOf(row);
    edges[row * edges.size() / count].push_back({to, from, {}});
  }
  return edges;
}

// Ten million rows with two of a million vertices each, in eight components.
constexpr std::size_t kRowLength = 32, kRows = 10'000'000, kVertices = 1'000'000, kParts = 8;
// The ends differ by a multiple of 8, and because a million is divisible by 8, the remainder
// survives the wrap: 999,999 + 8 becomes 7, and both have the remainder 7. No edge therefore joins
// two of the eight classes. With 20 edge ends per vertex on average, each class is almost certain
// to be connected.
std::pair<std::uint32_t, std::uint32_t> EndsOf(std::size_t row) {
  const std::uint32_t start = PickVertex(row, 0, kVertices);
  return {start, (start + kParts * PickVertex(row, 1, kVertices / kParts)) % kVertices};
}

void ConnectedPartsOfRows(benchmark::State& state) {
  // The library may call this function several times, for each argument and to find the number of
  // iterations. The static variable makes the 320 MB of rows only once.
  static const std::unique_ptr<TableFile> file = [] {
    auto made = std::make_unique<TableFile>(kRowLength, MemoryLimit{0, 0});
    constexpr std::size_t kAtOnce = 100'000;
    for (std::size_t row = 0; row < kRows; row += kAtOnce) {
      RowMemory rows(kAtOnce * kRowLength);
      for (std::size_t i = 0; i < kAtOnce; ++i) {
        char text[kRowLength + 1];
        const auto [from, to] = EndsOf(row + i);
        // Each half is "vertex", six digits and four spaces, 16 characters, so the two texts begin
        // at offsets 0 and 16 as the columns below expect. Vertex numbers stay below a million and
        // never need a seventh digit. The buffer has one more byte for the terminator, which is
        // not copied.
        std::snprintf(text, sizeof text, "vertex%06u    vertex%06u    ", from, to);
        std::memcpy(rows.data() + i * kRowLength, text, kRowLength);
      }
      (void)made->AddBlockToFile(std::move(rows), kAtOnce * kRowLength);
    }
    return made;
  }();
  Pool pool(state);
  const auto end = [](std::int64_t offset) {
    return VertexColumn{{.place = {.isText = true, .offset = offset, .length = 12}, .width = 12}};
  };
  for (auto _ : state) {
    GraphRows rows(pool.workers, {.columns = {end(0), end(16)}, .areEnds = true});
    GraphParts parts;
    std::vector<std::vector<GraphEdge>> edges;
    // The steps depend on each other, and || stops at the first failure, so edges are sought only
    // in rows that were read and parts only in edges that were found.
    if (rows.Read(pool.grid->World(), RowSource{file.get()}).Failed() || rows.FindEdges(edges).Failed() ||
        FindHypergroups(pool.grid->World(), pool.workers, edges, rows.Vertices(), parts).Failed()) {
      return state.SkipWithError("not read");
    }
    state.counters["parts"] = static_cast<double>(parts.Count());
  }
}
BENCHMARK(ConnectedPartsOfRows)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

void ConnectedParts(benchmark::State& state) {
  Pool pool(state);
  const auto all = MakeEdges(kRows, EndsOf);
  for (auto _ : state) {
    // Each iteration gets a fresh copy, so that it starts from the same edges whatever the call
    // does to them. Copying is part of the measured time.
    auto edges = all;
    GraphParts parts;
    (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kVertices, parts);
    state.counters["parts"] = static_cast<double>(parts.Count());
  }
}
BENCHMARK(ConnectedParts)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

void Betweenness(benchmark::State& state) {
  constexpr std::uint32_t kSize = 5'000;
  Pool pool(state);
  auto edges = MakeEdges(25'000, [](std::size_t row) {
    return std::pair(PickVertex(row, 0, kSize), PickVertex(row, 1, kSize));
  });
  GraphParts parts;
  (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kSize, parts);
  // One entry per vertex of the part, which may have fewer vertices than kSize because vertices
  // without a connection to it are left out.
  std::vector<PathMeasures> found(parts[0].size);
  for (auto _ : state) (void)MeasurePaths(pool.workers, parts[0], found);
  state.counters["most"] = std::ranges::max(found, {}, &PathMeasures::betweenness).betweenness;
}
BENCHMARK(Betweenness)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// Most edges are within one of a hundred groups.
void Layout(benchmark::State& state) {
  constexpr std::uint32_t kSize = 10'000, kGroups = 100, kEdges = 30'000;
  const auto ends = [](std::size_t row) {
    const std::uint32_t a = PickVertex(row, 0, kSize), b = PickVertex(row, 1, kSize);
    // Replaces the last two digits of b by those of a in nine of ten rows: a = 1,234 and b = 5,678
    // give 5,634. A group is thus the hundred vertices with the same remainder, and every tenth
    // row joins arbitrary ones.
    return std::pair(a, row % 10 ? b / kGroups * kGroups + a % kGroups : b);
  };
  Pool pool(state);
  auto edges = MakeEdges(kEdges, ends);
  GraphParts parts;
  (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kSize, parts);
  const GraphView graph = parts[0];
  LayoutOptions options;
  options.algorithm = static_cast<LayoutOptions::Algorithm>(state.range(1));
  std::vector<Point> places(graph.size);
  for (auto _ : state) (void)LayOutGraph(pool.workers, graph, options, places);
  const auto distance = [&](std::uint32_t a, std::uint32_t b) {
    return std::hypot(places[a][0] - places[b][0], places[a][1] - places[b][1]);
  };
  double near = 0, far = 0;
  for (std::uint32_t a = 0; a < graph.size; ++a) {
    for (const std::uint32_t b : graph[a]) {
      near += distance(a, b);
      // Compares each edge with the distance to an arbitrary vertex. Both sums have the same
      // number of terms, so their ratio is that of the mean distances: 0.1 means that neighbours
      // are ten times closer than arbitrary vertices.
      far += distance(a, PickVertex(b, a, graph.size));
    }
  }
  state.counters["edges"] = near / far;
}
BENCHMARK(Layout)
    ->Args({1, 0})
    ->Args({8, 0})
    ->Args({8, 1})
    ->Args({8, 2})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Normalized stress of a layout at the optimal scale, estimated from some vertices: how much Euclidean
// distances differ from graph distances.
double StressOf(const GraphView& graph, const std::vector<Point>& places) {
  constexpr std::uint32_t kSources = 20;
  double scaled = 0, squares = 0, count = 0;
  for (std::uint32_t source = 0; source < kSources; ++source) {
    const std::uint32_t first = PickVertex(source, 7, graph.size);
    std::vector<std::uint32_t> steps(graph.size), order{first};
    // Breadth-first search in which `order` is also the queue. It grows during the loop, hence the
    // index instead of an iterator. Zero steps mean "not reached", and since the source has zero
    // too, it needs its own test.
    for (std::size_t i = 0; i < order.size(); ++i) {
      for (const std::uint32_t other : graph[order[i]]) {
        if (other == first || steps[other] > 0) continue;
        steps[other] = steps[order[i]] + 1;
        order.push_back(other);
      }
    }
    for (std::uint32_t i = 0; i < graph.size; ++i) {
      // Skips the source, whose distance would be a division by zero, and any vertex that was not
      // reached.
      if (steps[i] == 0) continue;
      const double ratio =
          std::hypot(places[i][0] - places[first][0], places[i][1] - places[first][1]) / steps[i];
      scaled += ratio;
      squares += ratio * ratio;
      ++count;
    }
  }
  // Scaling all places by s gives the sum of (s * ratio - 1)^2, which is smallest at s = scaled /
  // squares. This is that minimum per pair. Ratios of 1 and 3 give 1 - 16 / 10 / 2 = 0.2; equal
  // ratios give 0, a perfect layout.
  return 1 - scaled * scaled / squares / count;
}

constexpr std::uint32_t kPlaced = 100'000;  // number of vertices

// Common part of the layout benchmarks below. Only the layout is timed; the search for parts comes
// before the loop, and the stress is computed from the last layout.
void LayOut(benchmark::State& state, std::vector<std::vector<GraphEdge>> edges) {
  Pool pool(state);
  GraphParts parts;
  (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kPlaced, parts);
  LayoutOptions options;
  options.algorithm = static_cast<LayoutOptions::Algorithm>(state.range(1));
  std::vector<Point> places;
  for (auto _ : state) (void)LayOutGraph(pool.workers, parts[0], options, places);
  state.counters["stress"] = StressOf(parts[0], places);
}
void LayoutOfTree(benchmark::State& state) {
  // Joins each vertex i + 1 to one of the vertices 0 to i. Every vertex thus leads back to vertex
  // 0, which makes one connected tree without cycles.
  LayOut(state, MakeEdges(kPlaced - 1, [](std::size_t row) {
           const auto i = static_cast<std::uint32_t>(row);
           return std::pair(i + 1, PickVertex(row, 0, i + 1));
         }));
}
// A lattice of 400 by 250 vertices, which has a layout with hardly any stress.
void LayoutOfLattice(benchmark::State& state) {
  LayOut(state, MakeEdges(2 * kPlaced, [](std::size_t row) {
           constexpr std::uint32_t kWidth = 400;
           const auto i = static_cast<std::uint32_t>(row / 2);
           // Odd rows lead to the right neighbour and even rows to the one below. At the border an
           // edge from the vertex to itself takes the place of the missing neighbour, which keeps
           // two rows per vertex: row 799 belongs to vertex 399, the last of its line, and gives
           // (399, 399).
           const bool hasNext = row % 2 ? i % kWidth + 1 < kWidth : i + kWidth < kPlaced;
           return std::pair(i, hasNext ? i + (row % 2 ? 1 : kWidth) : i);
         }));
}
// A small-world graph: a ring with edges to near neighbours and a few random edges.
void LayoutOfSmallWorld(benchmark::State& state) {
  LayOut(state, MakeEdges(4 * kPlaced, [](std::size_t row) {
           const auto i = static_cast<std::uint32_t>(row / 4);
           // Every fourth row makes an edge of the ring, which keeps the graph connected. The
           // others reach at most 49 vertices ahead, except for multiples of 2,001: of the 200
           // below 400,000, 50 belong to the ring and 150 may lead anywhere.
           const std::uint32_t far = row % 4 == 0 ? 1 : PickVertex(row, 1, row % 2001 == 0 ? kPlaced : 50);
           return std::pair(i, (i + far) % kPlaced);
         }));
}
BENCHMARK(LayoutOfLattice)
    ->Args({8, LayoutOptions::Distances})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();
BENCHMARK(LayoutOfSmallWorld)
    ->Args({8, LayoutOptions::Distances})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();
BENCHMARK(LayoutOfTree)
    ->Args({8, LayoutOptions::Springs})
    ->Args({8, LayoutOptions::Distances})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

// A lattice of 300 by 300 vertices. A straight cut through the middle would cut 300 edges.
void Division(benchmark::State& state) {
  constexpr std::uint32_t kWidth = 300, kSize = kWidth * kWidth;
  Pool pool(state);
  auto edges = MakeEdges(2 * kSize, [](std::size_t row) {
    const auto i = static_cast<std::uint32_t>(row / 2);
    const bool hasNext = row % 2 ? i % kWidth + 1 < kWidth : i + kWidth < kSize;
    return std::pair(i, hasNext ? i + (row % 2 ? 1 : kWidth) : i);
  });
  GraphParts parts;
  (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kSize, parts);
  const GraphView graph = parts[0];
  // Has room for kSize vertices because the lattice is connected, so the first part contains them
  // all.
  std::vector<std::uint32_t> found(kSize);
  for (auto _ : state) {
    (void)PartitionGraph(graph, static_cast<std::uint32_t>(state.range(1)), Border::None, found);
  }
  double cut = 0;
  for (std::uint32_t a = 0; a < kSize; ++a) {
    // The comparison with < instead of != counts an edge once although it is listed at both of its
    // ends.
    for (const std::uint32_t b : graph[a]) cut += found[a] < found[b];
  }
  state.counters["cut"] = cut;
}
BENCHMARK(Division)->Args({1, 2})->Args({1, 16})->Args({1, 200})->Unit(benchmark::kMillisecond);

// Most edges are within groups of 300 vertices.
void Communities(benchmark::State& state) {
  constexpr std::uint32_t kSize = 300'000, kMembers = 300, kEdges = 1'500'000;
  Pool pool(state);
  auto edges = MakeEdges(kEdges, [](std::size_t row) {
    const std::uint32_t a = PickVertex(row, 0, kSize);
    // Three of ten edges lead anywhere, the others stay in the block of a: 1,234 gets a partner
    // from 1,200 to 1,499. The blocks themselves would have a modularity of about 0.7, a yardstick
    // for the counter below.
    return std::pair(a, PickVertex(row, 1, 10) < 3 ? PickVertex(row, 2, kSize)
                                                   : a / kMembers * kMembers + PickVertex(row, 2, kMembers));
  });
  GraphParts parts;
  (void)FindHypergroups(pool.grid->World(), pool.workers, edges, kSize, parts);
  const GraphView graph = parts[0];
  std::vector<std::uint32_t> found(graph.size);
  const CommunityOptions options{.algorithm = static_cast<std::int32_t>(state.range(1))};
  for (auto _ : state) (void)FindCommunities(pool.workers, graph, options, found);
  std::vector<double> ends(graph.size);
  double within = 0, expected = 0;
  const auto all = static_cast<double>(graph.Ends());
  for (std::uint32_t a = 0; a < graph.size; ++a) {
    ends[found[a]] += static_cast<double>(graph[a].size());
    for (const std::uint32_t b : graph[a]) within += found[a] == found[b];
  }
  // Modularity is the share of edges within communities minus the share expected if the same edge
  // ends were joined at random. Two equal communities without edges between them give 1 - (0.25 +
  // 0.25) = 0.5.
  for (const double each : ends) expected += each / all * each / all;
  state.counters["modularity"] = within / all - expected;
}
BENCHMARK(Communities)
    ->Args({8, CommunityOptions::ByColor})
    ->Args({8, CommunityOptions::Modularity})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Hypergroups of 2500 vertices without clear communities, which take longest.
void CommunitiesOfHypergroups(benchmark::State& state) {
  constexpr std::uint32_t kSize = 500'000, kMembers = 2500, kEdges = 1'500'000;
  Pool pool(state);
  const auto all = MakeEdges(kEdges, [](std::size_t row) {
    const std::uint32_t a = PickVertex(row, 0, kSize);
    // Both ends lie in the same block of 2,500, so there are at least 200 hypergroups. Partners
    // are drawn from the whole block, which leaves no denser groups inside it.
    return std::pair(a, a / kMembers * kMembers + PickVertex(row, 1, kMembers));
  });
  const std::uint32_t vertices[] = {0, kSize};
  const GraphQuery requests{.communities = true};
  for (auto _ : state) {
    auto edges = all;
    GraphResults found;
    (void)MeasureGraph(pool.grid->World(), pool.workers, edges, vertices, requests, found);
    benchmark::DoNotOptimize(found.hypergroups);
  }
}
BENCHMARK(CommunitiesOfHypergroups)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// A hypergroup of a million vertices, or half a million hypergroups of two.
void AllMeasures(benchmark::State& state) {
  constexpr std::uint32_t kSize = 1'000'000;
  const bool areMany = state.range(1);
  Pool pool(state);
  const auto all = MakeEdges(areMany ? kSize / 2 : kSize - 1, [=](std::size_t row) {
    const auto i = static_cast<std::uint32_t>(row);
    // Both shapes have a million vertices, so the times show the cost of many small hypergroups
    // against one large one. Row 5 gives the pair (10, 11) in the first case; in the second,
    // vertex 6 is joined to one of the vertices 0 to 5, which makes a tree.
    return areMany ? std::pair(2 * i, 2 * i + 1) : std::pair(i + 1, PickVertex(row, 0, i + 1));
  });
  const std::uint32_t vertices[] = {0, kSize};
  GraphQuery requests{.places = true, .communities = true, .colors = true};
  for (auto _ : state) {
    auto edges = all;
    GraphResults found;
    (void)MeasureGraph(pool.grid->World(), pool.workers, edges, vertices, requests, found);
    benchmark::DoNotOptimize(found.hypergroups);
  }
}
BENCHMARK(AllMeasures)->Args({8, 0})->Args({8, 1})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
