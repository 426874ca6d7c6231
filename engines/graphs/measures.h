// What a graph tells of each of its vertices, and of the groups into which they fall.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engines/graphs/centroid.h"
#include "engines/graphs/communities.h"
#include "engines/graphs/division.h"
#include "engines/graphs/layouts.h"
#include "engines/graphs/rows.h"
#include "request/request.h"

namespace zolt {

// In the order in which tables have them.
enum class Measure : std::uint8_t {
  Index,       // in its graph
  Hypergroup,  // missing for a vertex of a graph without edges
  Place,       // in the hypergroup
  X,
  Y,
  Z,
  Color,
  Community,
  Reach,
  Stress,
  Closeness,
  Betweenness,
  Distance,  // from the middle of the places
  Bearing,
  Height,
  // The same within its community.
  CommunityX,
  CommunityY,
  CommunityZ,
  CommunityReach,
  CommunityStress,
  CommunityCloseness,
  CommunityBetweenness,
  CommunityDistance,
  CommunityBearing,
  CommunityHeight,
  Count
};

// Of each vertex; empty for what nobody wants to know, and for what hypergroups tell.
class VertexValues {
 public:
  std::vector<double>& operator[](Measure measure) { return values[static_cast<std::size_t>(measure)]; }
  const std::vector<double>& operator[](Measure measure) const {
    return values[static_cast<std::size_t>(measure)];
  }
  auto begin() { return values.begin(); }
  auto end() { return values.end(); }

 private:
  std::array<std::vector<double>, static_cast<std::size_t>(Measure::Count)> values;
};

struct GraphWishes {
  bool places = false, centrality = false, communities = false;
  bool communityPlaces = false, communityCentrality = false;
  // Colors are the parts into which a hypergroup is divided.
  bool colors = false;
  Border border = Border::None;
  std::int64_t mostColors = 4;
  // The graphs that colors or communities make.
  bool colorStructure = false, communityStructure = false;

  LayoutOptions layout{};
  double margin = 10;      // around the box of a layout
  double fixedExtent = 0;  // a square that the layout is stretched to, instead of the box; 0: none
  AngleOptions angles{};
  CommunityOptions community{};
};

// A group of vertices of a hypergroup, and how many edges lead from one to another.
struct StructureNode {
  std::uint32_t group, hypergroup, number;
  double vertices, edges;
  Point place;
};
struct StructureEdge {
  std::uint32_t group, hypergroup, source, target;
  double edges;
  Point sourcePlace, targetPlace;
};
struct GraphStructure {
  std::vector<StructureNode> nodes;
  std::vector<StructureEdge> edges;
};

struct GraphFindings {
  VertexValues values;
  std::vector<std::uint32_t> hypergroups;  // how many each group of rows has; none where there are no edges
  GraphStructure colors, communities;      // in the order of the groups and hypergroups

  bool Has(Measure measure) const { return measure <= Measure::Place || !values[measure].empty(); }
  double ValueOf(Measure measure, std::uint32_t vertex) const;
  // For who is about to ask for that.
  void Fetch(Measure measure, std::uint32_t vertex) const {
    measure <= Measure::Place ? __builtin_prefetch(&parts.PlaceOf(vertex))
                              : __builtin_prefetch(&values[measure][vertex]);
  }

  // Of all groups: their hypergroups, the group of each, and the first vertex and hypergroup of a group.
  GraphParts parts;
  std::vector<std::uint32_t> groupOf, firstVertices, firstParts;
};

// `firstVertices` tells where each group of rows has its vertices, and the end. Each process brings some of
// the edges, all work on the hypergroups and get what is found. Fails with QJ_E_GRAPH_WITHOUT_EDGES when
// there are only loops. Collective.
Status MeasureGraph(Communicator& grid, WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                    std::span<const std::uint32_t> firstVertices, const GraphWishes& wishes,
                    GraphFindings& found);

// The same for the graph that the rows of a request make.
Status MeasureRows(RequestContext& ccx, const GraphWishes& wishes, GraphRows& rows, GraphFindings& found);

}  // namespace zolt
