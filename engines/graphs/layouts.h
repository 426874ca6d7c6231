// Force-directed graph layouts. Spring layouts start from coarser graphs (Hu, Mathematica Journal 10, 2005);
// distance layouts use stochastic gradient descent (Zheng, Pawar and Goodman, IEEE Transactions on
// Visualization and Computer Graphics 25, 2019).
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"
#include "scan/task_group.h"

namespace zolt {

using Point = std::array<double, 3>;  // the third number is 0 in the plane

struct LayoutOptions {
  enum Algorithm {
    Springs,    // attraction between neighbours, repulsion between all vertices
    AllPairs,   // the same with exact repulsion, without the approximation for distant vertices
    Distances,  // distances between points approximate path lengths; always in the plane
  };

  Algorithm algorithm = Springs;
  bool isFlat = true;
  Point extents{80, 80, 0};  // of the bounding box, which starts at 0
  std::int32_t mostRounds = 1000;
  double rest = 0.01;  // stops when steps are shorter than this fraction of an edge
  double farAway = 1;  // distant groups of vertices act as one from this multiple of their extent
};

// Returns finite, distinct points, which are always the same for the same graph. Only the last process of the
// task group needs the edges; it sends the others those of their vertices. All processes get the places.
Status LayOutGraph(const TaskGroup& taskGroup, const GraphView& graph, const LayoutOptions& options,
                   std::vector<Point>& places);

// Moves points by minimal amounts until all are distinct.
void SeparatePoints(std::span<Point> places);

}  // namespace zolt
