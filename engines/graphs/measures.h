// Measures of vertices and of groups of vertices: centrality, layout, components, communities and colours.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engines/graphs/communities.h"
#include "engines/graphs/graph_rows.h"
#include "engines/graphs/layouts.h"
#include "engines/graphs/partitioning.h"
#include "engines/graphs/polar_coordinates.h"
#include "request/request.h"

namespace zolt {

// Measures in the order in which tables list them.
enum class Measure : std::uint8_t {
  Index,       // within its graph
  Hypergroup,  // missing if the vertex's graph has no edges
  Place,       // within the hypergroup
  X,
  Y,
  Z,
  Color,
  Community,
  Reach,
  Stress,
  Closeness,
  Betweenness,
  Distance,  // polar coordinates relative to the centroid
  Bearing,
  Height,
  // The same measures within the vertex's community.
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

// The values of each measure by vertex. Empty if a measure isn't requested or can be derived from the
// hypergroups.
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

// The requested measures, and how to compute them.
struct GraphQuery {
  bool places = false, centrality = false, communities = false;
  bool communityPlaces = false, communityCentrality = false;
  // The colour of a vertex is its part in a partitioning of the hypergroup.
  bool colors = false;
  Border border = Border::None;
  std::int64_t mostColors = 4;
  // Also return the quotient graphs of colours or communities.
  bool colorStructure = false, communityStructure = false;
  // For our own client:
  bool keepsUnconnected = false;       // groups of rows without edges have hypergroups, of a vertex each
  bool numbersAllCommunities = false;  // consecutively, instead of from 0 on in each hypergroup

  LayoutOptions layout{};
  double margin = 10;      // around the bounding box of a layout
  double fixedExtent = 0;  // side of a square that the layout is stretched to; 0: its bounding box
  AngleOptions angles{};
  CommunityOptions community{};
};

// A colour or community of a hypergroup, as a node of the quotient graph.
struct StructureNode {
  std::uint32_t group, hypergroup, number;
  double vertices, edges;
  Point place;
};
// An edge of the quotient graph, which stands for all edges between two groups.
struct StructureEdge {
  std::uint32_t group, hypergroup, source, target;
  double edges;
  Point sourcePlace, targetPlace;
};
struct GraphStructure {
  std::vector<StructureNode> nodes;
  std::vector<StructureEdge> edges;
};

// The measures of all vertices.
struct GraphResults {
  VertexValues values;
  std::vector<std::uint32_t> hypergroups;  // number of components in each group of rows; 0 if it has no edges
  GraphStructure colors, communities;      // ordered by group and hypergroup

  bool Has(Measure measure) const { return measure <= Measure::Place || !values[measure].empty(); }
  double ValueOf(Measure measure, std::uint32_t vertex) const;
  // Prefetches a value that will soon be read.
  void Prefetch(Measure measure, std::uint32_t vertex) const {
    measure <= Measure::Place ? __builtin_prefetch(&parts.PlaceOf(vertex))
                              : __builtin_prefetch(&values[measure][vertex]);
  }

  // The hypergroups of all groups, the group of each hypergroup, and the first vertex and hypergroup of each
  // group.
  GraphParts parts;
  std::vector<std::uint32_t> groupOf, firstVertices, firstParts;
};

// `firstVertices` has the first vertex of each group of rows, then the end. Each process passes some of the
// edges; all take part in the work and get the result. Fails with QJ_E_GRAPH_WITHOUT_EDGES if there are only
// loops. Collective.
Status MeasureGraph(Communicator& grid, ThreadPool& pool, std::vector<std::vector<GraphEdge>>& edges,
                    std::span<const std::uint32_t> firstVertices, const GraphQuery& graphQuery,
                    GraphResults& found);

// The same for the graph that the rows of a request define.
Status MeasureRows(RequestContext& ccx, const GraphQuery& graphQuery, GraphRows& rows, GraphResults& found);

}  // namespace zolt
