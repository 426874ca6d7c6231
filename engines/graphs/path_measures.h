// Centrality measures based on shortest paths, by the algorithm of Brandes (Journal of Mathematical Sociology
// 25, 2001). Each pair of vertices counts once, and the ends of a path don't lie on it.
#pragma once

#include <span>

#include "engines/graphs/graph.h"
#include "scan/task_group.h"

namespace zolt {

struct PathMeasures {
  double reach = 0;   // number of other vertices that can be reached
  double stress = 0;  // number of shortest paths through the vertex
  // Inverse mean distance to the reachable vertices, times their proportion among all others.
  double closeness = 0;
  // Sum over all pairs of the proportion of their shortest paths that pass through the vertex.
  double betweenness = 0;
};

// `found` has an element for each vertex. All processes of the task group have the graph and get the result.
Status MeasurePaths(const TaskGroup& taskGroup, const GraphView& graph, std::span<PathMeasures> found);

}  // namespace zolt
