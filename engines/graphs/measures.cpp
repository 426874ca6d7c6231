#include "engines/graphs/measures.h"

#include <algorithm>
#include <numeric>

#include "engines/graphs/path_measures.h"
#include "host/api/missing.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

using Labels = std::vector<std::uint32_t>;  // by vertex

Measure Next(Measure measure, std::size_t steps) {
  return static_cast<Measure>(static_cast<std::size_t>(measure) + steps);
}

// Where the places of vertices, their paths and what is seen from the middle go.
struct Targets {
  Measure places, paths, seen;
};
constexpr Targets kOfHypergroups{Measure::X, Measure::Reach, Measure::Distance};
constexpr Targets kOfCommunities{Measure::CommunityX, Measure::CommunityReach, Measure::CommunityDistance};

class Measuring {
 public:
  Measuring(WorkerPool& workers, const GraphWishes& itsWishes, std::span<const std::uint32_t> vertices,
            GraphFindings& its)
      : pool(workers), wishes(itsWishes), firstVertices(vertices), found(its) {}

  Status Run(std::vector<std::vector<GraphEdge>>& edges) {
    RETURN_IF_FAILED(FindHypergroups(pool, edges, firstVertices.back(), hypergroups));
    RETURN_IF_FAILED(NumberHypergroups());
    RETURN_IF_FAILED(
        MeasureParts(hypergroups, kOfHypergroups, wishes.places, wishes.centrality, wishes.layout));
    if (wishes.colors) {
      Labels colors;
      const auto divide = [&](WorkerPool&, const GraphView& graph, auto labels) {
        const auto most = std::clamp<std::int64_t>(wishes.mostColors, 1, graph.size);
        DivideGraph(graph, static_cast<std::uint32_t>(most), wishes.border, labels);
        return Status();
      };
      RETURN_IF_FAILED(Label(Measure::Color, colors, divide));
      if (wishes.colorStructure) RETURN_IF_FAILED(FindStructure(colors, found.colors));
    }
    return wishes.communities ? MeasureCommunities() : Status();
  }

 private:
  std::vector<double>& Fresh(Measure measure) {
    std::vector<double>& values = found.values[measure];
    AskForRoom(values, firstVertices.back());
    values.assign(firstVertices.back(), 0);
    return values;
  }

  Status NumberHypergroups() {
    std::vector<double>&index = Fresh(Measure::Index), &number = Fresh(Measure::Hypergroup),
    &place = Fresh(Measure::Place);
    bool hasEdges = false;
    std::uint32_t part = 0;
    for (std::uint32_t group = 0; group + 1 < firstVertices.size(); ++group) {
      const std::uint32_t begin = firstVertices[group], end = firstVertices[group + 1], first = part;
      bool isGraph = false;
      for (; part < hypergroups.Count() && hypergroups.Vertices(part).front() < end; ++part) {
        isGraph |= hypergroups[part].size > 1;
        groupOf.push_back(group);
      }
      for (std::uint32_t vertex = begin; vertex < end; ++vertex) {
        index[vertex] = vertex - begin;
        number[vertex] = isGraph ? hypergroups.PartOf(vertex) - first : kMissing;
        place[vertex] = hypergroups.PlaceOf(vertex);
      }
      found.hypergroups.push_back(isGraph ? part - first : 0);
      hasEdges |= isGraph;
    }
    return hasEdges ? Status() : QJ_E_GRAPH_WITHOUT_EDGES;
  }

  // A number for each vertex, found for each hypergroup alone.
  template <typename Find>
  Status Label(Measure measure, Labels& labels, Find find) {
    std::vector<double>& values = Fresh(measure);
    labels.resize(values.size());
    return ForEachPart(pool, hypergroups, [&](WorkerPool& its, std::size_t part) {
      const std::span<const std::uint32_t> vertices = hypergroups.Vertices(part);
      Labels here(vertices.size());
      if (here.size() > 1) RETURN_IF_FAILED(find(its, hypergroups[part], std::span(here)));
      for (std::size_t i = 0; i < here.size(); ++i) values[vertices[i]] = labels[vertices[i]] = here[i];
      return Status();
    });
  }

  Status MeasureCommunities() {
    Labels labels;
    RETURN_IF_FAILED(
        Label(Measure::Community, labels, [&](WorkerPool& its, const GraphView& graph, auto here) {
          return FindCommunities(its, graph, wishes.community, here);
        }));
    if (wishes.communityPlaces || wishes.communityCentrality) {
      GraphParts communities;
      RETURN_IF_FAILED(hypergroups.Split(pool, labels, communities));
      LayoutOptions layout = wishes.layout;
      layout.way = layout.Springs;
      RETURN_IF_FAILED(MeasureParts(communities, kOfCommunities, wishes.communityPlaces,
                                    wishes.communityCentrality, layout));
    }
    return wishes.communityStructure ? FindStructure(labels, found.communities) : Status();
  }

  Status MeasureParts(const GraphParts& parts, const Targets& targets, bool withPlaces, bool withPaths,
                      const LayoutOptions& layout) {
    const std::size_t dimensions = layout.isFlat ? 2 : 3;
    for (std::size_t i = 0; withPlaces && i < dimensions; ++i) Fresh(Next(targets.places, i));
    for (std::size_t i = 0; withPaths && i < 4; ++i) Fresh(Next(targets.paths, i));
    for (std::size_t i = 0; withPlaces && withPaths && i < dimensions; ++i) Fresh(Next(targets.seen, i));
    if (!withPlaces && !withPaths) return {};
    return ForEachPart(pool, parts, [&](WorkerPool& its, std::size_t part) {
      const GraphView graph = parts[part];
      const std::span<const std::uint32_t> vertices = parts.Vertices(part);
      const auto write = [&](Measure first, std::size_t count, auto valueOf) {
        for (std::size_t k = 0; k < count; ++k) {
          std::vector<double>& values = found.values[Next(first, k)];
          for (std::size_t i = 0; i < vertices.size(); ++i) values[vertices[i]] = valueOf(i, k);
        }
      };
      if (withPaths) {
        std::vector<PathMeasures> paths(graph.size);
        RETURN_IF_FAILED(MeasurePaths(its, graph, paths));
        write(targets.paths, 4, [&](std::size_t i, std::size_t k) {
          const auto& [reach, stress, closeness, betweenness] = paths[i];
          return std::array{reach, stress, closeness, betweenness}[k];
        });
      }
      if (!withPlaces) return Status();
      std::vector<Point> places(graph.size);
      RETURN_IF_FAILED(PlaceVertices(its, graph, layout, places));
      const std::vector<Point> asTheyWere = places;
      Finish(layout, places);
      write(targets.places, dimensions, [&](std::size_t i, std::size_t k) { return places[i][k]; });
      if (!withPaths) return Status();
      places = asTheyWere;
      SeeFromMiddle(wishes.angles, places);
      write(targets.seen, dimensions, [&](std::size_t i, std::size_t k) { return places[i][k]; });
      return Status();
    });
  }

  // From the box of a layout to the places that people see.
  void Finish(const LayoutOptions& layout, std::span<Point> places) const {
    if (layout.way != layout.Distances) {
      for (Point& place : places) {
        for (std::size_t k = 0; k < (layout.isFlat ? 2 : 3); ++k) place[k] += wishes.margin;
      }
    } else if (wishes.fixedExtent > 0) {
      for (std::size_t k = 0; k < 2; ++k) Stretch(k, places);
    }
    KeepApart(places);
  }
  void Stretch(std::size_t axis, std::span<Point> places) const {
    const auto at = [axis](const Point& place) { return place[axis]; };
    const auto [least, most] = std::ranges::minmax(places, {}, at);
    const double from = least[axis], span = most[axis] - from,
                 extent = wishes.fixedExtent - 2 * wishes.margin;
    for (Point& place : places) {
      place[axis] = wishes.margin + (span > 0 ? (place[axis] - from) / span * extent : extent / 2);
    }
  }

  Status FindStructure(const Labels& labels, GraphStructure& structure) {
    struct Part {
      GroupedGraph groups;
      std::vector<Point> places;
    };
    std::vector<Part> parts(hypergroups.Count());
    LayoutOptions layout = wishes.layout;
    layout.way = layout.Springs;
    const auto find = [&](WorkerPool& its, std::size_t number) {
      const std::span<const std::uint32_t> vertices = hypergroups.Vertices(number);
      Labels here;
      for (const std::uint32_t vertex : vertices) here.push_back(labels[vertex]);
      Part& part = parts[number];
      part.groups = GroupVertices(hypergroups[number], here, std::ranges::max(here) + 1);
      part.places.resize(part.groups.members.size());
      RETURN_IF_FAILED(PlaceVertices(its, part.groups.View(), layout, part.places));
      Finish(layout, part.places);
      return Status();
    };
    RETURN_IF_FAILED(ForEachPart(pool, hypergroups, find));
    std::uint32_t group = 0, hypergroup = 0;
    for (std::size_t number = 0; number < parts.size(); ++number, ++hypergroup) {
      if (groupOf[number] != group) hypergroup = 0;
      group = groupOf[number];
      if (found.hypergroups[group] == 0) continue;
      const auto& [groups, places] = parts[number];
      const GraphView view = groups.View();
      for (std::uint32_t node = 0; node < view.size; ++node) {
        structure.nodes.push_back(
            {group, hypergroup, node, groups.members[node], groups.inner[node], places[node]});
        for (std::size_t i = view.begins[node]; i < view.begins[node + 1]; ++i) {
          const std::uint32_t other = groups.neighbours[i];
          if (other < node) {
            structure.edges.push_back(
                {group, hypergroup, other, node, groups.edges[i], places[other], places[node]});
          }
        }
      }
    }
    return {};
  }

  WorkerPool& pool;
  const GraphWishes& wishes;
  const std::span<const std::uint32_t> firstVertices;
  GraphFindings& found;
  GraphParts hypergroups;
  Labels groupOf;  // of rows, by hypergroup
};

}  // namespace

Status MeasureGraph(WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                    std::span<const std::uint32_t> firstVertices, const GraphWishes& wishes,
                    GraphFindings& found) {
  return Measuring(pool, wishes, firstVertices, found).Run(edges);
}

Status MeasureRows(RequestContext& ccx, const GraphWishes& wishes, GraphRows& rows, GraphFindings& found) {
  RETURN_IF_FAILED(rows.Read(ccx));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const std::size_t groups = rows.columns.groups ? rows.columns.groups->Size() : 1;
    std::vector<std::uint32_t> firstVertices(groups + 1);
    for (std::uint32_t vertex = 0; vertex < rows.Vertices(); ++vertex)
      ++firstVertices[rows.GroupOf(vertex) + 1];
    std::partial_sum(firstVertices.begin(), firstVertices.end(), firstVertices.begin());
    return MeasureGraph(ccx.Workers(), rows.edges, firstVertices, wishes, found);
  }));
  Communicator& grid = ccx.Grid();
  const int last = grid.Size() - 1;
  if (last == 0) return {};
  for (std::vector<double>& values : found.values) BroadcastWhole(grid, last, values);
  BroadcastWhole(grid, last, found.hypergroups);
  for (GraphStructure* const structure : {&found.colors, &found.communities}) {
    BroadcastWhole(grid, last, structure->nodes);
    BroadcastWhole(grid, last, structure->edges);
  }
  return {};
}

}  // namespace zolt
