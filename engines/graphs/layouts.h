// Places for vertices, so that people see what belongs together: neighbours come near each other. These are
// force-directed layouts that begin with coarser graphs (Hu, Mathematica Journal 10, 2005), and distances by
// stochastic gradient descent (Zheng, Pawar and Goodman, IEEE Transactions on Visualization and Computer
// Graphics 25, 2019).
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"
#include "scan/team.h"

namespace zolt {

using Point = std::array<double, 3>;  // the last number is 0 in the plane

struct LayoutOptions {
  enum Way {
    Springs,    // pull neighbours together while all vertices push each other away
    AllPairs,   // the same, and no vertices far away are taken together
    Distances,  // places are as far from each other as it is along the edges, always in the plane
  };

  Way way = Springs;
  bool isFlat = true;
  Point extents{80, 80, 0};  // of the box, which begins at 0
  std::int32_t mostRounds = 1000;
  double rest = 0.01;  // rounds end when steps are shorter than this part of an edge
  double farAway = 1;  // vertices are taken together when they are so many times their extent away
};

// Finite, no two in one place, and always the same for the same graph. Only the last one of a team needs to
// have its edges: it gives the others those of the vertices whose places they find. All get the places.
Status PlaceVertices(const Team& team, const GraphView& graph, const LayoutOptions& options,
                     std::vector<Point>& places);

// Moves points by next to nothing until no two are the same.
void KeepApart(std::span<Point> places);

}  // namespace zolt
