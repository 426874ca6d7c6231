// How central vertices are, by the shortest paths between all others of their part. Each pair counts once,
// and the ends of a path don't lie on it. Betweenness centrality and its relatives, by the algorithm of
// Brandes (Journal of Mathematical Sociology 25, 2001).
#pragma once

#include <span>

#include "engines/graphs/graph.h"
#include "scan/team.h"

namespace zolt {

struct PathMeasures {
  double reach = 0;      // how many other vertices can be reached
  double stress = 0;     // shortest paths through it
  double closeness = 0;  // one by the mean distance to these, times the share of all others that they are
  double betweenness =
      0;  // the shares of the shortest paths between two others that lead through it, added up
};

// `found` has one for each vertex. All of a team have the graph and get what is found.
Status MeasurePaths(const Team& team, const GraphView& graph, std::span<PathMeasures> found);

}  // namespace zolt
