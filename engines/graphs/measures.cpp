/*
 * Computes the requested measures of all vertices of one graph per group of rows, with the work
 * spread over threads and processes. Run first splits the graphs into hypergroups, whose numbering
 * everything later relies on, then lays them out, searches paths, colours them and finds
 * communities, and drops the edges last. Each part has one owner process, and only the owner
 * writes the part's values into arrays that start as zeros in every process; combining the arrays
 * then gives all processes the full result. Parts that are large for the grid are computed by all
 * processes together. Since these steps are collective, all processes must take the same branches
 * in the same order.
 */
#include "engines/graphs/measures.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "engines/graphs/path_measures.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "request/tables.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

using Labels = std::vector<std::uint32_t>;  // by vertex

// Relies on the order of the enumerators: Next(Measure::X, 2) is Z and Next(Measure::Reach, 3) is
// Betweenness. Related measures must therefore stay adjacent, also those of communities.
Measure Next(Measure measure, std::size_t steps) {
  return static_cast<Measure>(static_cast<std::size_t>(measure) + steps);
}

// The first measures for coordinates, path measures and polar coordinates.
struct Targets {
  Measure places, paths, polar;
};
constexpr Targets kOfHypergroups{Measure::X, Measure::Reach, Measure::Distance};
constexpr Targets kOfCommunities{Measure::CommunityX, Measure::CommunityReach, Measure::CommunityDistance};

// Computes the requested measures, hypergroup by hypergroup.
class GraphMeasurement {
 public:
  GraphMeasurement(Communicator& processes, ThreadPool& threads, const GraphQuery& itsRequests,
                   std::span<const std::uint32_t> vertices, GraphResults& its)
      : grid(processes), pool(threads), graphQuery(itsRequests), firstVertices(vertices), found(its) {}

  Status Run(std::vector<std::vector<GraphEdge>>& edges) {
    const bool needsEdges =
        graphQuery.centrality || graphQuery.communities || graphQuery.places || graphQuery.colors;
    // Without any of these measures the components alone are the result, so no edges are kept.
    StoredEdges stored = needsEdges ? StoredEdges::Distinct : StoredEdges::None;
    // Edge counts replace the distinct edges only if the community search uses them.
    if (graphQuery.communities && graphQuery.community.countsEdges) stored = StoredEdges::Counted;
    RETURN_IF_FAILED(FindHypergroups(grid, pool, edges, firstVertices.back(), hypergroups, stored));
    if (needsEdges) RETURN_IF_FAILED(DistributeEdges(hypergroups, graphQuery.centrality));
    // Must precede all measures that number or skip hypergroups, and ends the request early if no
    // graph has edges.
    RETURN_IF_FAILED(Agreed(grid, [&] { return NumberHypergroups(); }));
    RETURN_IF_FAILED(MeasureParts(hypergroups, kOfHypergroups, graphQuery.places, graphQuery.centrality,
                                  graphQuery.layout));
    if (graphQuery.colors) {
      Labels colors;
      const auto divide = [&](const TaskGroup& taskGroup, const GraphView& graph, auto labels) {
        // There can't be more colours than vertices: with the default of 4, a hypergroup of 3
        // vertices gets at most 3. Label passes no hypergroups of a single vertex.
        const auto most = std::clamp<std::int64_t>(graphQuery.mostColors, 1, graph.size);
        return taskGroup.Threads().Run(1, [&](PoolThread&) {  // for interruption checks
          return PartitionGraph(graph, static_cast<std::uint32_t>(most), graphQuery.border, labels);
        });
      };
      RETURN_IF_FAILED(Label(Measure::Color, colors, Scope::Process, divide));
      if (graphQuery.colorStructure) RETURN_IF_FAILED(ShareStructure(colors, found.colors));
    }
    if (graphQuery.communities) RETURN_IF_FAILED(MeasureCommunities());
    // Only now, since communities and quotient graphs still read the edges. The places must stay,
    // as ValueOf derives the index, hypergroup and place of a vertex from them.
    hypergroups.KeepPlacesOnly();
    return {};
  }

 private:
  // Shortest paths can lead anywhere, so each process that searches for them needs all edges of the part;
  // requesting edges at each step would be too slow. An edge end takes 4 bytes.
  Status DistributeEdges(GraphParts& parts, bool forPaths) {
    // A single large part is enough to send the edges everywhere. Without path measures the loop
    // ends at once and toAll stays false.
    bool toAll = false;
    for (std::size_t part = 0; forPaths && part < parts.Count(); ++part) toAll |= IsForAll(parts, part);
    return parts.DistributeEdges(grid, pool, toAll);
  }

  // The process that finds quotient graphs for all others.
  bool IsLast() const { return grid.Rank() == grid.Size() - 1; }

  bool IsMine(const GraphParts& parts, std::size_t part) const {
    return parts.OwnerOf(part, static_cast<std::size_t>(grid.Size())) ==
           static_cast<std::size_t>(grid.Rank());
  }
  // Whether a part is distributed over all processes.
  bool IsForAll(const GraphParts& parts, std::size_t part) const {
    // A part must also have more than an equal share of all vertices. With 4 processes and 10000
    // vertices, parts from 2501 vertices on are shared; with 1000 vertices an equal share is 250,
    // so this minimum of 512 decides. The result depends only on sizes that all processes know, so
    // they agree on it.
    constexpr std::uint32_t kWorthOthers = 512;  // vertices
    const std::size_t size = parts.Vertices(part).size();
    return grid.Size() > 1 && size >= kWorthOthers &&
           size * static_cast<std::size_t>(grid.Size()) > firstVertices.back();
  }
  // Calls `use` for the parts of this process, after `begin` has allocated the results.
  template <typename Begin, typename Use>
  Status ForMyParts(const GraphParts& parts, Begin begin, Use use, std::size_t large = kWorthAllThreads) {
    return Agreed(grid, [&] {
      // Runs in every process, even one that owns no part, because Combine needs arrays of the
      // same size everywhere.
      begin();
      const auto useMine = [&](ThreadPool& its, std::size_t part) {
        return IsMine(parts, part) ? use(its, part) : Status();
      };
      return ForEachPart(pool, parts, useMine, large);
    });
  }
  // The same, but all processes work together on large parts.
  template <typename Begin, typename Use>
  Status ForMyPartsAndLarge(const GraphParts& parts, Begin begin, Use use) {
    // First each process handles its own small parts and skips the large ones, even those it owns.
    // The large ones follow one by one, in the same order in all processes, as each needs all of
    // them at the same time.
    RETURN_IF_FAILED(ForMyParts(parts, begin, [&](ThreadPool& its, std::size_t part) {
      return IsForAll(parts, part) ? Status() : use(its, part);
    }));
    const TaskGroup all(pool, &grid);
    for (std::size_t part = 0; part < parts.Count(); ++part) {
      if (IsForAll(parts, part)) RETURN_IF_FAILED(all.Do([&] { return use(all, part); }));
    }
    return {};
  }
  // Combines values that are 0 except in the process that computed them.
  template <typename Value>
  void Combine(std::vector<Value>& values) {
    // Works on bytes, so that it serves labels as well as measures: 0 consists of zero bytes in
    // both types.
    if (grid.Size() > 1) CombineOverGrid(grid, std::as_writable_bytes(std::span(values)));
  }

  // Zeros are required, not just a default: Combine expects them wherever another process has the
  // value. Filling the array also makes Has report the measure as present.
  std::vector<double>& ResetValues(Measure measure) {
    std::vector<double>& values = found.values[measure];
    CheckCapacity(values, firstVertices.back());
    values.assign(firstVertices.back(), 0);
    return values;
  }

  // Assigns parts to groups in one pass, which needs parts in the order of their first vertices.
  // With firstVertices {0, 5, 8} and parts {0, 1, 2}, {3, 4} and {5, 6, 7}, groupOf becomes {0, 0,
  // 1}, firstParts {0, 2} and hypergroups {2, 1}. Apart from firstVertices, the vectors are
  // appended to, so they must be empty before.
  Status NumberHypergroups() {
    bool hasEdges = false;
    std::uint32_t part = 0;
    found.firstVertices.assign(firstVertices.begin(), firstVertices.end());
    for (std::uint32_t group = 0; group + 1 < firstVertices.size(); ++group) {
      bool isGraph = false;
      found.firstParts.push_back(part);
      for (; part < hypergroups.Count() && hypergroups.Vertices(part).front() < firstVertices[group + 1];
           ++part) {
        isGraph |= hypergroups.Vertices(part).size() > 1;
        found.groupOf.push_back(group);
      }
      // One edge between different vertices makes the whole group count, including its isolated
      // vertices as hypergroups of their own. A group of isolated vertices only gets 0, unless the
      // query keeps such groups.
      found.hypergroups.push_back(isGraph || graphQuery.keepsUnconnected ? part - found.firstParts.back()
                                                                         : 0);
      hasEdges |= isGraph;
    }
    // Keeping unconnected groups doesn't prevent this error if no group at all has an edge.
    return hasEdges ? Status() : QJ_E_GRAPH_WITHOUT_EDGES;
  }

  // What works on a large hypergroup: one thread or all threads of its owner, or all processes.
  enum class Scope : std::uint8_t { Thread, Process, Grid };

  // Finds a label for each vertex, hypergroup by hypergroup.
  template <typename Find>
  Status Label(Measure measure, Labels& labels, Scope scope, Find find) {
    // Callers pass empty labels, so that resizing fills them with the zeros that Combine needs.
    const auto begin = [&] { labels.resize(ResetValues(measure).size()); };
    const auto label = [&](const TaskGroup& taskGroup, std::size_t part) {
      const std::span<const std::uint32_t> vertices = hypergroups.Vertices(part);
      Labels here(vertices.size());
      // A single vertex keeps label 0 without a search.
      if (here.size() > 1) RETURN_IF_FAILED(find(taskGroup, hypergroups[part], std::span(here)));
      // On a large part every process has taken part in the search, but only the owner may write,
      // or Combine would meet several values that aren't 0.
      if (!IsMine(hypergroups, part)) return Status();
      for (std::size_t i = 0; i < here.size(); ++i) labels[vertices[i]] = here[i];
      return Status();
    };
    // No part reaches this limit, so none is treated as large.
    const std::size_t large =
        scope == Scope::Thread ? std::numeric_limits<std::size_t>::max() : kWorthAllThreads;
    RETURN_IF_FAILED(scope == Scope::Grid ? ForMyPartsAndLarge(hypergroups, begin, label)
                                          : ForMyParts(hypergroups, begin, label, large));
    Combine(labels);
    std::ranges::copy(labels, found.values[measure].begin());
    return {};
  }

  // Shifts the numbers of each hypergroup behind those of the one before: {0, 1, 1}, {0, 0} and
  // {0, 1} become {0, 1, 1}, {2, 2} and {3, 4}. Changes only the returned values; the labels still
  // start at 0 in each hypergroup, which FindStructure needs.
  void NumberAllCommunities() {
    std::vector<double>& numbers = found.values[Measure::Community];
    double next = 0;
    for (std::size_t part = 0; part < hypergroups.Count(); ++part) {
      // Fixed before the loop, because next already grows while the vertices of this part are
      // shifted.
      const double first = next;
      for (const std::uint32_t vertex : hypergroups.Vertices(part)) {
        numbers[vertex] += first;
        next = std::max(next, numbers[vertex] + 1);
      }
    }
  }

  Status MeasureCommunities() {
    Labels labels;
    const bool isOnOneThread = graphQuery.community.algorithm == CommunityOptions::Modularity;
    RETURN_IF_FAILED(Label(Measure::Community, labels, isOnOneThread ? Scope::Thread : Scope::Grid,
                           [&](const TaskGroup& taskGroup, const GraphView& graph, auto here) {
                             return FindCommunities(taskGroup, graph, graphQuery.community, here);
                           }));
    if (graphQuery.numbersAllCommunities) NumberAllCommunities();
    if (graphQuery.communityPlaces || graphQuery.communityCentrality) {
      GraphParts communities;
      // Each community becomes a part of its own, so that MeasureParts can treat communities just
      // like hypergroups.
      RETURN_IF_FAILED(Agreed(grid, [&] { return hypergroups.Split(pool, labels, IsLast(), communities); }));
      RETURN_IF_FAILED(DistributeEdges(communities, graphQuery.communityCentrality));
      LayoutOptions layout = graphQuery.layout;
      // Finish therefore adds the margin to these layouts and never stretches them to the fixed
      // extent.
      layout.algorithm = layout.Springs;
      RETURN_IF_FAILED(MeasureParts(communities, kOfCommunities, graphQuery.communityPlaces,
                                    graphQuery.communityCentrality, layout));
    }
    return graphQuery.communityStructure ? ShareStructure(labels, found.communities) : Status();
  }

  // Serves hypergroups and communities alike; targets tells which measures receive the results.
  Status MeasureParts(const GraphParts& parts, const Targets& targets, bool withPlaces, bool withPaths,
                      const LayoutOptions& layout) {
    if (!withPlaces && !withPaths) return {};
    const std::size_t dimensions = layout.isFlat ? 2 : 3;
    std::vector<Measure> wanted;
    const auto want = [&](Measure first, std::size_t count) {
      for (std::size_t i = 0; i < count; ++i) wanted.push_back(Next(first, i));
    };
    // In the plane the third measure isn't allocated, so Has returns false for it.
    if (withPlaces) want(targets.places, dimensions);
    if (withPaths) want(targets.paths, 4);
    // Polar coordinates are returned only if both places and path measures are requested.
    if (withPlaces && withPaths) want(targets.polar, dimensions);
    const auto begin = [&] {
      for (const Measure each : wanted) ResetValues(each);
    };
    const auto measure = [&](const TaskGroup& taskGroup, std::size_t part) {
      const GraphView graph = parts[part];
      const std::span<const std::uint32_t> vertices = parts.Vertices(part);
      const auto write = [&](Measure first, std::size_t count, auto valueOf) {
        // The other processes leave their zeros for Combine.
        if (!IsMine(parts, part)) return;
        for (std::size_t k = 0; k < count; ++k) {
          std::vector<double>& values = found.values[Next(first, k)];
          for (std::size_t i = 0; i < vertices.size(); ++i) values[vertices[i]] = valueOf(i, k);
        }
      };
      if (withPaths) {
        std::vector<PathMeasures> paths(graph.size);
        // Must run in all processes that share a large part, so ownership is checked only when
        // writing. The same holds for LayOutGraph below.
        RETURN_IF_FAILED(MeasurePaths(taskGroup, graph, paths));
        write(targets.paths, 4, [&](std::size_t i, std::size_t k) {
          const auto& [reach, stress, closeness, betweenness] = paths[i];
          // Has to list the values in the order of the enumerators from Reach to Betweenness,
          // since k is also the step from the first measure.
          return std::array{reach, stress, closeness, betweenness}[k];
        });
      }
      if (!withPlaces) return Status();
      std::vector<Point> places;
      RETURN_IF_FAILED(LayOutGraph(taskGroup, graph, layout, places));
      if (!IsMine(parts, part)) return Status();
      // Finish changes the places by margin, stretching and separation, but polar coordinates
      // start from the layout as it was computed.
      const std::vector<Point> original = withPaths ? places : std::vector<Point>();
      Finish(layout, places);
      write(targets.places, dimensions, [&](std::size_t i, std::size_t k) { return places[i][k]; });
      if (!withPaths) return Status();
      places = original;
      ToPolarCoordinates(graphQuery.angles, places);
      write(targets.polar, dimensions, [&](std::size_t i, std::size_t k) { return places[i][k]; });
      return Status();
    };
    RETURN_IF_FAILED(ForMyPartsAndLarge(parts, begin, measure));
    // Collective, so all processes go through the measures in the same order.
    for (const Measure each : wanted) Combine(found.values[each]);
    return {};
  }

  // Converts coordinates from the bounding box of the layout to the final ones.
  void Finish(const LayoutOptions& layout, std::span<Point> places) const {
    // These layouts already fill a box from 0 on, so a shift is enough: with a margin of 10,
    // coordinates from 0 to 80 become 10 to 90. Layouts by distances are stretched instead, or
    // stay as they are if no fixed extent is given.
    if (layout.algorithm != layout.Distances) {
      for (Point& place : places) {
        for (std::size_t k = 0; k < (layout.isFlat ? 2 : 3); ++k) place[k] += graphQuery.margin;
      }
    } else if (graphQuery.fixedExtent > 0) {
      for (std::size_t k = 0; k < 2; ++k) FitToExtent(k, places);
    }
    // Comes last because stretching and rounding can make points coincide.
    SeparatePoints(places);
  }
  // Stretches the layout along an axis to the fixed extent.
  void FitToExtent(std::size_t axis, std::span<Point> places) const {
    const auto at = [axis](const Point& place) { return place[axis]; };
    // Yields copies of the two points, so the loop below can overwrite the originals. Needs at
    // least one point.
    const auto [least, most] = std::ranges::minmax(places, {}, at);
    const double from = least[axis], span = most[axis] - from,
                 extent = graphQuery.fixedExtent - 2 * graphQuery.margin;
    for (Point& place : places) {
      // With a fixed extent of 100 and a margin of 10, 80 remain: on an axis from 2 to 6, 3
      // becomes 10 + 1/4 * 80 = 30. If all points have the same coordinate, they go to the middle,
      // 50, which avoids a division by 0.
      place[axis] = graphQuery.margin + (span > 0 ? (place[axis] - from) / span * extent : extent / 2);
    }
  }

  Status ShareStructure(const Labels& labels, GraphStructure& structure) {
    // The processes agree on the status before the broadcasts, so that none waits for a structure
    // that couldn't be computed.
    RETURN_IF_FAILED(Agreed(grid, [&] { return IsLast() ? FindStructure(labels, structure) : Status(); }));
    if (grid.Size() == 1) return {};
    BroadcastWhole(grid, grid.Size() - 1, structure.nodes);
    BroadcastWhole(grid, grid.Size() - 1, structure.edges);
    return {};
  }
  // Works in two steps: threads group and lay out the hypergroups independently, each into its own
  // element of parts, then a single loop appends the results. This keeps nodes and edges ordered
  // by group and hypergroup, whichever thread finishes first.
  Status FindStructure(const Labels& labels, GraphStructure& structure) {
    struct HypergroupLayout {
      GroupedGraph groups;
      std::vector<Point> places;
    };
    std::vector<HypergroupLayout> parts(hypergroups.Count());
    LayoutOptions layout = graphQuery.layout;
    layout.algorithm = layout.Springs;
    const auto find = [&](ThreadPool& its, std::size_t number) {
      const std::span<const std::uint32_t> vertices = hypergroups.Vertices(number);
      Labels here;
      for (const std::uint32_t vertex : vertices) here.push_back(labels[vertex]);
      HypergroupLayout& part = parts[number];
      // The number of groups follows from the highest label, so labels must count from 0 within
      // each hypergroup.
      part.groups = GroupVertices(hypergroups[number], here, std::ranges::max(here) + 1);
      RETURN_IF_FAILED(LayOutGraph(its, part.groups.View(), layout, part.places));
      Finish(layout, part.places);
      return Status();
    };
    RETURN_IF_FAILED(ForEachPart(pool, hypergroups, find));
    std::uint32_t group = 0, hypergroup = 0;
    for (std::size_t number = 0; number < parts.size(); ++number, ++hypergroup) {
      // Hypergroups are numbered from 0 in each group: groupOf {0, 0, 1} gives 0, 1 and 0.
      if (found.groupOf[number] != group) hypergroup = 0;
      group = found.groupOf[number];
      // Groups that count as unconnected have no nodes in the structure, matching their count of
      // 0.
      if (found.hypergroups[group] == 0) continue;
      const auto& [groups, places] = parts[number];
      const GraphView view = groups.View();
      for (std::uint32_t node = 0; node < view.size; ++node) {
        structure.nodes.push_back(
            {group, hypergroup, node, groups.members[node], groups.inner[node], places[node]});
        for (std::size_t i = view.begins[node]; i < view.begins[node + 1]; ++i) {
          const std::uint32_t other = groups.neighbours[i];
          // Each edge is listed at both of its ends; this takes it once, with the lower number as
          // source, and leaves out loops.
          if (other < node) {
            structure.edges.push_back(
                {group, hypergroup, other, node, groups.edges[i], places[other], places[node]});
          }
        }
      }
    }
    return {};
  }

  Communicator& grid;
  ThreadPool& pool;
  const GraphQuery& graphQuery;
  // The last element is the number of all vertices, which is the size of each array of values.
  const std::span<const std::uint32_t> firstVertices;
  GraphResults& found;
  // Another name for the parts in the result, so they outlive this object. Must be declared after
  // found, from which it is initialized.
  GraphParts& hypergroups = found.parts;
};

}  // namespace

// The measures up to Place aren't stored but derived from the position of the vertex in its part,
// so the order of the first enumerators matters here and in Has.
double GraphResults::ValueOf(Measure measure, std::uint32_t vertex) const {
  if (measure > Measure::Place) return values[measure][vertex];
  const auto [part, place] = parts.PlaceOf(vertex);
  const std::uint32_t group = groupOf[part];
  if (measure == Measure::Index) return vertex - firstVertices[group];
  if (measure == Measure::Place) return place;
  // Numbers count from 0 within the group: part 2 is hypergroup 0 of a group whose first part is
  // 2.
  return hypergroups[group] > 0 ? part - firstParts[group] : kMissing;
}

Status MeasureGraph(Communicator& grid, ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                    std::span<const std::uint32_t> firstVertices, const GraphQuery& graphQuery,
                    GraphResults& found) {
  return GraphMeasurement(grid, pool, graphQuery, firstVertices, found).Run(edges);
}

Status MeasureRows(RequestContext& ccx, const GraphQuery& graphQuery, GraphRows& rows, GraphResults& found) {
  // Between passes this thread also allocates much memory, but only in steps on which all processes agree.
  const MemoryLimit limit = TablesOf(ccx).Limit();
  // Refers to limit, which must therefore be declared first and live longer.
  const Interruption requested(
      [&limit](std::size_t bytes) { return limit.CheckTemporaryMemory(static_cast<double>(bytes)); });
  RETURN_IF_FAILED(rows.Read(ccx));
  // Without grouping columns all rows form a single graph.
  std::vector<double> vertices(rows.columns.groups ? rows.columns.groups->Size() : 1);  // by group
  // Each process counts just the vertices it knows; the sum over the grid then gives the same
  // totals everywhere.
  for (std::uint32_t i = 0; i < rows.Known(); ++i) ++vertices[rows.GroupOf(rows.FirstKnown() + i)];
  AddOverGrid(ccx.Grid(), vertices);
  std::vector<std::uint32_t> firstVertices{0};
  for (const double count : vertices) {
    // Running totals: groups of 3 and 2 vertices give {0, 3, 5}, with the end as last element.
    firstVertices.push_back(firstVertices.back() + static_cast<std::uint32_t>(count));
  }
  std::vector<std::vector<GraphEdge>> edges;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return rows.FindEdges(edges); }));
  const Status status = MeasureGraph(ccx.Grid(), ccx.Threads(), edges, firstVertices, graphQuery, found);
  // Happens even if measuring failed, as the status is only reconciled afterwards.
  ReleaseIfManyFreed(rows.Vertices());  // before large tables are created
  return ReconcileStatus(ccx, status);
}

}  // namespace zolt
